import type { Readable } from 'node:stream'
import type { proto } from '../../ZIZidur'
import type { MediaType, UploadType } from '../Defaults/media'
import type { CacheStore } from './config'
import type { MediaRequestOptions } from './http'
import type { Logger } from './logger'
import type { WAMessage, WAMessageKey } from './message'

/** A file to send: bytes, a stream, or a location (local path, HTTP(S) URL or "data:" URL). */
export type WAMediaUpload = Uint8Array | { stream: Readable } | { url: URL | string }

/** Locates and decrypts a file on a media host. Media messages, app-state blobs and history notifications fit it. */
export interface DownloadableMedia {
  mediaKey?: Uint8Array | string | null
  directPath?: string | null
  url?: string | null
}

export interface MediaDownloadOptions {
  /** Start of the byte range, inclusive. */
  startByte?: number
  /** End of the byte range, exclusive. */
  endByte?: number
  /** The media host against which `directPath` is resolved. */
  host?: string
  options?: MediaRequestOptions
}

/** The upload hosts, with their auth token and its TTL. */
export interface MediaConn {
  auth: string
  /** Seconds. */
  ttl: number
  hosts: { hostname: string; maxContentLengthBytes?: number }[]
  fetchDate: Date
}

export interface MediaUploadResult {
  mediaUrl?: string
  directPath?: string
  meta_hmac?: string
  /** Text if it has too many digits for a number. */
  fbid?: number | string
  ts?: number
}

/** Uploads a local file without deleting it. The hash is of the bytes as uploaded, encrypted or not. */
export type MediaUploadFunction = (
  filePath: string,
  options: {
    fileEncSha256B64: string
    mediaType: UploadType
    timeoutMs?: number
    /** When the file was ordered, by `performance.now()`, if it has waited in a queue of the caller's. */
    orderedAt?: number
    /** Called when the link has room for the file. It may do without the upload. */
    inTurn?: (upload: () => Promise<MediaUploadResult>) => Promise<MediaUploadResult>
  },
) => Promise<MediaUploadResult>

/** A link preview. */
export interface UrlInfo {
  'canonical-url': string
  'matched-text': string
  title: string
  description?: string
  originalThumbnailUrl?: string
  jpegThumbnail?: Uint8Array
  /** The page's image, uploaded as media. */
  highQualityThumbnail?: proto.Message.ImageMessage
}

/** Media metadata. Each is copied to the message field of the same name, if that message type has one. */
export interface MediaDescription {
  caption?: string
  /** If omitted, the default of the media's kind, whatever the file is. */
  mimetype?: string
  fileName?: string
  /** Bytes or base64; `null` sends no thumbnail. */
  jpegThumbnail?: Uint8Array | string | null
  width?: number
  height?: number
  seconds?: number
  /** A voice note. */
  ptt?: boolean
  waveform?: Uint8Array
  gifPlayback?: boolean
  isAnimated?: boolean
}

/**
 * Message content: one field that selects the message type, plus modifiers. If several types are set, the first in this
 * order wins; media comes last.
 */
export interface AnyMessageContent extends MediaDescription {
  text?: string
  contacts?: { displayName?: string; contacts: proto.Message.ContactMessage[] }
  location?: proto.Message.LocationMessage
  react?: proto.Message.ReactionMessage
  delete?: WAMessageKey
  forward?: WAMessage
  /** Seconds, `true` for the default duration, or `false` for off. */
  disappearingMessagesInChat?: boolean | number
  groupInvite?: { inviteCode: string; inviteExpiration: number; text: string; jid: string; subject: string }
  pin?: WAMessageKey
  buttonReply?: { displayText: string; id: string; index: number }
  /** Sends the video as a video note. */
  ptv?: boolean
  product?: Omit<proto.Message.ProductMessage.ProductSnapshot, 'productImage'> & { productImage: WAMediaUpload }
  listReply?: proto.Message.ListResponseMessage
  event?: EventContent
  poll?: PollContent
  album?: { expectedImageCount?: number; expectedVideoCount?: number }
  sharePhoneNumber?: boolean
  requestPhoneNumber?: boolean
  limitSharing?: boolean
  image?: WAMediaUpload
  video?: WAMediaUpload
  document?: WAMediaUpload
  audio?: WAMediaUpload
  sticker?: WAMediaUpload

  /** The link preview for a text. `null` sends none; if omitted, one is generated. */
  linkPreview?: UrlInfo | null
  /** Marks the message as forwarded even if it is our own. */
  force?: boolean
  /** A pin's `PinInChatMessage.Type`, or the kind of button that `buttonReply` answers. */
  type?: number | 'template' | 'plain'
  /** Seconds that a pin lasts. */
  time?: number
  viewOnce?: boolean
  /** Whole JIDs. The text must contain "@" and the number of each. */
  mentions?: string[]
  mentionAll?: boolean
  /** The message that this one replaces. */
  edit?: WAMessageKey
  contextInfo?: proto.ContextInfo
  /** The album that this one belongs to. */
  albumParentKey?: WAMessageKey
  /** This field and those below apply to `product`. */
  businessOwnerJid?: string
  body?: string
  footer?: string
  catalog?: proto.Message.ProductMessage.CatalogSnapshot
}

export interface EventContent {
  name: string
  description?: string
  startDate: Date
  endDate?: Date
  call?: 'audio' | 'video'
  location?: proto.Message.LocationMessage
  isCancelled?: boolean
  extraGuestsAllowed?: boolean
  isScheduleCall?: boolean
  messageSecret?: Uint8Array
}

export interface PollContent {
  name: string
  values: string[]
  /** How many options one voter may choose; 0 means any number. */
  selectableCount?: number
  toAnnouncementGroup?: boolean
  messageSecret?: Uint8Array
}

/** Dependencies and options for building a media message. */
export interface MediaGenerationOptions {
  upload: MediaUploadFunction
  /** The destination. Media for newsletters is uploaded unencrypted. */
  jid?: string
  logger?: Logger
  /** Caches the uploads of media passed by URL. Entries must expire before the media hosts delete the files. */
  mediaCache?: Pick<CacheStore, 'get' | 'set'>
  /**
   * The SHA-256 of media that is passed as bytes. With it, these uploads are cached too, except videos and media for
   * newsletters.
   */
  fileSha256B64?: string
  /** Encrypts the file as a different media type than it is sent as. */
  mediaTypeOverride?: MediaType
  mediaUploadTimeoutMs?: number
  /** The background of a text or voice note: an ARGB number, or hexadecimal digits. */
  backgroundColor?: number | string
  options?: MediaRequestOptions
}

export interface MessageFromContentOptions extends MediaGenerationOptions {
  userJid: string
  messageId?: string
  timestamp?: Date
  quoted?: WAMessage
  /** Seconds. */
  ephemeralExpiration?: number
  font?: proto.Message.ExtendedTextMessage.FontType
  getUrlInfo?: (text: string) => Promise<UrlInfo | undefined>
  getProfilePicUrl?: (jid: string, type: 'preview' | 'image') => Promise<string | undefined>
  getCallLink?: (type: 'audio' | 'video', event: { startTime: number }) => Promise<string | undefined>
}
