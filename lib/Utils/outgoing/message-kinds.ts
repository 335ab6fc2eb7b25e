import { randomBytes } from 'node:crypto'
import { proto } from '../../../ZIZidur'
import { URL_REGEX, WA_DEFAULT_EPHEMERAL } from '../../Defaults/constants'
import { settings } from '../../Defaults/settings'
import type { Logger } from '../../Types/logger'
import type { WAMessage } from '../../Types/message'
import type {
  AnyMessageContent,
  EventContent,
  MessageFromContentOptions,
  PollContent,
  UrlInfo,
} from '../../Types/message-content'
import { StatusError } from '../../Types/status-error'
import { hasNonNullishProperty } from '../common/generics'
import { unixTimestampSeconds } from '../common/numbers'
import { assertColor } from '../media/colors'
import { readUpTo } from '../media/http-download'
import { getHttpStream } from '../media/media-source'
import { prepareWAMessageMedia } from '../media/prepare-media-message'
import { getContentType, normalizeMessageContent } from '../records/message-records'
import { contextOwner } from './message-context'

const DAY_SECONDS = 24 * 60 * 60

type MessageBuilder<T> = (
  value: NonNullable<T>,
  content: AnyMessageContent,
  options: MessageFromContentOptions,
) => proto.Message | Promise<proto.Message>

const { Type: ProtocolType } = proto.Message.ProtocolMessage
const { Type: PinType } = proto.Message.PinInChatMessage

const badInput = (text: string) => new StatusError(text, { statusCode: 400 })

/** The message builder for each content key. If a content has several keys, the first one here wins. */
const builders: { [Kind in keyof AnyMessageContent]?: MessageBuilder<AnyMessageContent[Kind]> } = {
  text: textMessage,
  contacts(card) {
    const [contact, ...others] = card.contacts
    // "atleast" is misspelt, but callers may match on the text
    if (!contact) throw badInput('require atleast 1 contact')
    return others.length ? { contactsArrayMessage: { ...card } } : { contactMessage: { ...contact } }
  },
  location: location => ({ locationMessage: { ...location } }),
  react: reaction => ({
    reactionMessage: { ...reaction, senderTimestampMs: reaction.senderTimestampMs || Date.now() },
  }),
  delete: key => ({ protocolMessage: { key, type: ProtocolType.REVOKE } }),
  forward: (message, { force }) => generateForwardMessageContent(message, force),
  disappearingMessagesInChat: time =>
    prepareDisappearingMessageSettingContent(time === true ? WA_DEFAULT_EPHEMERAL : Number(time)),
  groupInvite: async ({ text, jid, subject, ...code }, _, options) => ({
    groupInviteMessage: {
      ...code,
      caption: text,
      groupJid: jid,
      groupName: subject,
      jpegThumbnail: await groupPicture(jid, options),
    },
  }),
  pin: (key, { type = PinType.PIN_FOR_ALL, time }) => ({
    pinInChatMessage: { key, type: type as proto.Message.PinInChatMessage.Type, senderTimestampMs: Date.now() },
    messageContextInfo: { messageAddOnDurationInSecs: type === PinType.PIN_FOR_ALL ? time || DAY_SECONDS : 0 },
  }),
  buttonReply({ displayText, id, index }, { type }) {
    if (type === 'template') {
      return { templateButtonReplyMessage: { selectedDisplayText: displayText, selectedId: id, selectedIndex: index } }
    }
    if (type !== 'plain') throw badInput('Invalid button reply type')
    const { DISPLAY_TEXT } = proto.Message.ButtonsResponseMessage.Type
    return { buttonsResponseMessage: { selectedButtonId: id, selectedDisplayText: displayText, type: DISPLAY_TEXT } }
  },
  /** Only the video is passed on: a video note has no caption. */
  ptv: (_, { video }, options) => prepareWAMessageMedia({ video, ptv: true }, options),
  async product({ productImage, ...product }, { businessOwnerJid, catalog, body, footer, contextInfo }, options) {
    const { imageMessage } = await prepareWAMessageMedia({ image: productImage }, options)
    const snapshot = { ...product, productImage: imageMessage }
    return { productMessage: { product: snapshot, businessOwnerJid, catalog, body, footer, contextInfo } }
  },
  listReply: reply => ({ listResponseMessage: { ...reply } }),
  event: eventMessage,
  poll: pollMessage,
  album: album => ({ albumMessage: { ...album } }),
  sharePhoneNumber: () => ({ protocolMessage: { type: ProtocolType.SHARE_PHONE_NUMBER } }),
  requestPhoneNumber: () => ({ requestPhoneNumberMessage: {} }),
  limitSharing: isLimited => ({
    protocolMessage: {
      type: ProtocolType.LIMIT_SHARING,
      limitSharing: {
        sharingLimited: isLimited === true,
        trigger: proto.LimitSharing.TriggerType.CHAT_SETTING,
        limitSharingSettingTimestamp: Date.now(),
        initiatedByMe: true,
      },
    },
  }),
}

/** Builds the bare message for a content, before view-once, edit, mentions and quote are applied. */
export async function buildMessage(
  content: AnyMessageContent,
  options: MessageFromContentOptions,
): Promise<proto.Message> {
  const { ptv, ...others } = content
  const fields = ptv ? content : others
  for (const [kind, build] of Object.entries(builders)) {
    if (hasNonNullishProperty(fields, kind)) return build(fields[kind] as never, content, options)
  }
  return prepareWAMessageMedia(content, options)
}

/** Text is always sent as `extendedTextMessage`, which can carry `contextInfo`. */
async function textMessage(
  text: string,
  { linkPreview }: AnyMessageContent,
  { getUrlInfo, logger, backgroundColor, font }: MessageFromContentOptions,
): Promise<proto.Message> {
  const preview =
    linkPreview === undefined ? await generateLinkPreviewIfRequired(text, getUrlInfo, logger) : linkPreview
  return {
    extendedTextMessage: {
      text,
      ...(preview && previewFields(preview)),
      ...(backgroundColor && { backgroundArgb: assertColor(backgroundColor) }),
      ...(font && { font }),
    },
  }
}

function previewFields(preview: UrlInfo): proto.Message.ExtendedTextMessage {
  const { title, description, jpegThumbnail, highQualityThumbnail: image } = preview
  return {
    matchedText: preview['matched-text'],
    title,
    description,
    jpegThumbnail,
    previewType: proto.Message.ExtendedTextMessage.PreviewType.NONE,
    ...(image && {
      thumbnailDirectPath: image.directPath,
      mediaKey: image.mediaKey,
      mediaKeyTimestamp: image.mediaKeyTimestamp,
      thumbnailWidth: image.width,
      thumbnailHeight: image.height,
      thumbnailSha256: image.fileSha256,
      thumbnailEncSha256: image.fileEncSha256,
    }),
  }
}

export const extractUrlFromText = (text: string): string | undefined => text.match(URL_REGEX)?.[0]

/**
 * The part of a URL that phones underline as a link: without trailing punctuation, emoji, direction marks and unmatched
 * closing brackets. Escaped, because app/build.ts embeds this code as a string, and one character above U+00FF makes V8
 * store all of it with two bytes for each character.
 */
const UNDERLINED_LINK = /^.*(?<=[\w/=&#%+$@\-\u00c0-\u05f2\u0620-\u1fff\u3040-\ud7ff\uf900-\ufdff]|\([^()]*\))/

/** Never rejects: if the preview fails, the text is sent without one. */
export async function generateLinkPreviewIfRequired(
  text: string,
  getUrlInfo: MessageFromContentOptions['getUrlInfo'],
  logger?: Logger,
): Promise<UrlInfo | undefined> {
  const url = extractUrlFromText(text)?.match(UNDERLINED_LINK)?.[0]
  if (!url) return undefined
  try {
    return await getUrlInfo?.(url)
  } catch (error) {
    // The error may contain the URL, which is message text and must not be logged
    const trace = error instanceof Error ? error.stack?.replaceAll(url, '\u2026') : undefined
    logger?.warn({ trace }, 'url generation failed')
    return undefined
  }
}

const MAX_PICTURE_BYTES = 256 * 1024

/** The group's thumbnail; `undefined` if it has none, it is too large, or its download fails. */
async function groupPicture(
  jid: string,
  { getProfilePicUrl, options }: MessageFromContentOptions,
): Promise<Uint8Array | undefined> {
  const url = await getProfilePicUrl?.(jid, 'preview')
  if (!url) return undefined
  try {
    const stream = await getHttpStream(url, { dispatcher: options?.dispatcher, signal: options?.signal })
    const picture = await readUpTo(stream, MAX_PICTURE_BYTES + 1)
    return picture.length > MAX_PICTURE_BYTES ? undefined : picture
  } catch {
    return undefined
  }
}

async function eventMessage(
  { call, startDate, endDate, isCancelled = false, isScheduleCall = false, messageSecret, ...event }: EventContent,
  _: AnyMessageContent,
  { getCallLink }: MessageFromContentOptions,
): Promise<proto.Message> {
  const startTime = unixTimestampSeconds(startDate)
  const endTime = endDate && unixTimestampSeconds(endDate)
  // An invalid date would be sent as 1 January 1970
  if (Number.isNaN(startTime) || Number.isNaN(endTime)) throw badInput('Invalid event date')
  const token = call && getCallLink && (await getCallLink(call, { startTime }))
  // Guests would be invited to a call that they can't join
  if (call && getCallLink && !token) throw new StatusError('The service gave no link for the call')
  return {
    eventMessage: {
      ...event,
      startTime,
      endTime,
      isCanceled: isCancelled,
      isScheduleCall,
      ...(token && { joinLink: `https://${settings.callHost}/${call === 'audio' ? 'voice' : 'video'}/${token}` }),
    },
    messageContextInfo: { messageSecret: messageSecret ?? randomBytes(32) },
  }
}

/** Phones recognise single-choice and community polls by the field that holds them. */
function pollMessage({
  name,
  values,
  selectableCount,
  toAnnouncementGroup,
  messageSecret,
}: PollContent): proto.Message {
  if (!Array.isArray(values)) throw badInput('Invalid poll values')
  const selectableOptionsCount = selectableCount || 0
  if (selectableOptionsCount < 0 || selectableOptionsCount > values.length) {
    throw badInput(`poll.selectableCount in poll should be >= 0 and <= ${values.length}`)
  }
  const poll = { name, selectableOptionsCount, options: values.map(optionName => ({ optionName })) }
  const kind = toAnnouncementGroup
    ? 'pollCreationMessageV2'
    : selectableOptionsCount === 1
      ? 'pollCreationMessageV3'
      : 'pollCreationMessage'
  return { [kind]: poll, messageContextInfo: { messageSecret: messageSecret ?? randomBytes(32) } }
}

/** A copy of a message's content for forwarding, without its quote and mentions. */
export function generateForwardMessageContent({ message, key }: WAMessage, forceForward = false): proto.Message {
  const original = normalizeMessageContent(message)
  if (!getContentType(original)) throw badInput('no content in message')

  const copy = proto.Message.decode(proto.Message.encode(original!).finish())
  // Forwarding the sender key would let others decrypt the author's messages in the original group
  delete copy.senderKeyDistributionMessage
  if (copy.conversation != null) {
    copy.extendedTextMessage = { text: copy.conversation }
    delete copy.conversation
  }
  const content = contextOwner(copy)
  const forwardingScore = (content?.contextInfo?.forwardingScore ?? 0) + (key.fromMe && !forceForward ? 0 : 1)
  if (content) content.contextInfo = forwardingScore > 0 ? { forwardingScore, isForwarded: true } : {}
  return copy
}

export const prepareDisappearingMessageSettingContent = (ephemeralExpiration = 0): proto.Message =>
  proto.Message.fromObject({
    ephemeralMessage: {
      message: { protocolMessage: { type: ProtocolType.EPHEMERAL_SETTING, ephemeralExpiration } },
    },
  })
