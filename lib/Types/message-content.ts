import type { Readable } from 'node:stream'
import type { proto } from '../../ZIZidur'
import type { MediaType, UploadType } from '../Defaults/media'
import type { CacheStore } from './config'
import type { MediaRequestOptions } from './http'
import type { Logger } from './logger'
import type { WAMessage, WAMessageKey } from './message'

/** A file to send: its bytes, a stream of them, or where it lies: a local path, a web address or a "data:" URL. */
export type WAMediaUpload = Uint8Array | { stream: Readable } | { url: URL | string }

/** What tells of a file on a media host: media messages, app-state blobs and history notifications have it. */
export interface DownloadableMedia {
  mediaKey?: Uint8Array | string | null
  directPath?: string | null
  url?: string | null
}

export interface MediaDownloadOptions {
  /** The first byte wanted. */
  startByte?: number
  /** Where the wanted bytes end; the byte at this place is not among them. */
  endByte?: number
  /** Names the media host when the file is known by its direct path. */
  host?: string
  options?: MediaRequestOptions
}

/** Where files may be uploaded, with what credential, and for how long. */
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
  fbid?: number
  ts?: number
}

/** Uploads a local file, which stays where it is. The hash names the file as it is uploaded, encrypted or not. */
export type MediaUploadFunction = (
  filePath: string,
  options: { fileEncSha256B64: string; mediaType: UploadType; timeoutMs?: number },
) => Promise<MediaUploadResult>

/** The preview of a web page that goes with a text. */
export interface UrlInfo {
  'canonical-url': string
  'matched-text': string
  title: string
  description?: string
  originalThumbnailUrl?: string
  jpegThumbnail?: Uint8Array
  /** The page's picture as an upload of its own. */
  highQualityThumbnail?: proto.Message.ImageMessage
}

/** What a sender may say of a file. Each goes into the message's field of the same name, where its kind has one. */
export interface MediaDescription {
  caption?: string
  mimetype?: string
  fileName?: string
  /** Bytes or base64 text; null asks for a message without a thumbnail. */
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
 * What a message is to say: one member that names its kind, and members that modify it. Of several kinds the first in
 * this order counts; files come last.
 */
export interface AnyMessageContent extends MediaDescription {
  text?: string
  contacts?: { displayName?: string; contacts: proto.Message.ContactMessage[] }
  location?: proto.Message.LocationMessage
  react?: proto.Message.ReactionMessage
  delete?: WAMessageKey
  forward?: WAMessage
  /** Seconds, or whether messages disappear after the usual time. */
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

  /** The preview to send with a text; null asks for none. Without it one is made. */
  linkPreview?: UrlInfo | null
  /** Counts a forward even when the message is one's own. */
  force?: boolean
  /** A pin's `PinInChatMessage.Type`, or how a button was offered. */
  type?: number | 'template' | 'plain'
  /** Seconds that a pin lasts. */
  time?: number
  viewOnce?: boolean
  mentions?: string[]
  mentionAll?: boolean
  /** The message that this one replaces. */
  edit?: WAMessageKey
  contextInfo?: proto.ContextInfo
  /** The album that this one belongs to. */
  albumParentKey?: WAMessageKey
  /** With a product. */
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

/** What making a file's message needs of its surroundings. */
export interface MediaGenerationOptions {
  upload: MediaUploadFunction
  /** Where the message goes. Newsletters take files unencrypted. */
  jid?: string
  logger?: Logger
  /** Remembers the uploads of files that are named by their URL. */
  mediaCache?: Pick<CacheStore, 'get' | 'set'>
  /** Encrypts the file as another kind than the one it is sent as. */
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
