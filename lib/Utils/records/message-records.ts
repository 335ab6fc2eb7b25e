import { proto } from '../../../ZIZidur'
import type { WAMessage, WAMessageKey } from '../../Types/message'
import { getAuthorJids } from '../common/generics'

/** Message helpers shared by the event buffer and the socket layers. Imports no layer, so that all can import it. */

/** Wrappers around the real content, in the order in which they are looked for. */
const WRAPPERS = [
  'ephemeralMessage',
  'viewOnceMessage',
  'documentWithCaptionMessage',
  'viewOnceMessageV2',
  'viewOnceMessageV2Extension',
  'editedMessage',
  'associatedChildMessage',
  'groupStatusMessage',
  'groupStatusMessageV2',
] as const satisfies (keyof proto.Message)[]
const MAX_WRAPPERS = 5

type Content = proto.Message | null | undefined

/** Unwraps the content. The depth is bounded, since a sender could nest wrappers without end. */
export function normalizeMessageContent(content: Content): proto.Message | undefined {
  let inner = content
  for (let depth = 0; inner && depth < MAX_WRAPPERS; depth++) {
    const wrapper = WRAPPERS.find(name => inner?.[name])
    if (!wrapper) break
    inner = inner[wrapper]?.message
  }
  return inner ?? undefined
}

/**
 * The name of the field that holds the content; a sender key or context info is not content. Of several, it is the one
 * with the lowest field number.
 */
export function getContentType(content: Content): keyof proto.Message | undefined {
  const kinds = (Object.keys(content ?? {}) as (keyof proto.Message)[]).filter(
    name =>
      (name === 'conversation' || name.includes('Message')) &&
      name !== 'senderKeyDistributionMessage' &&
      content?.[name] != null,
  )
  if (kinds.length < 2) return kinds[0]
  // `toObject` returns the fields in field-number order
  const ordered = proto.Message.toObject(Object.fromEntries(kinds.map(name => [name, {}])))
  return Object.keys(ordered)[0] as keyof proto.Message | undefined
}

/** The content without its wrappers, and without a business's buttons or template. */
export function extractMessageContent(content: Content): proto.Message | undefined {
  const inner = normalizeMessageContent(content)
  const { buttonsMessage, templateMessage } = inner ?? {}
  const hydrated = templateMessage?.hydratedFourRowTemplate ?? templateMessage?.hydratedTemplate
  if (buttonsMessage) return withoutButtons(buttonsMessage, buttonsMessage.contentText)
  if (hydrated) return withoutButtons(hydrated, hydrated.hydratedContentText)
  if (templateMessage?.fourRowTemplate) return withoutButtons(templateMessage.fourRowTemplate, '')
  return inner
}

const HEADERS = ['imageMessage', 'documentMessage', 'videoMessage', 'locationMessage'] as const

function withoutButtons(
  record: Pick<proto.Message, (typeof HEADERS)[number]>,
  text: string | null | undefined,
): proto.Message {
  const header = HEADERS.find(kind => record[kind])
  return header ? { [header]: record[header] } : { conversation: text }
}

/** True for a message that shows in the chat: not a protocol message, a reaction or a poll vote. */
export function isRealMessage({ message }: Pick<WAMessage, 'message'>): boolean {
  const content = normalizeMessageContent(message)
  const isControl = content?.protocolMessage || content?.reactionMessage || content?.pollUpdateMessage
  return getContentType(content) !== undefined && !isControl
}

export const shouldIncrementChatUnread = ({ key, messageStubType }: Pick<WAMessage, 'key' | 'messageStubType'>) =>
  !key.fromMe && !messageStubType

/** The entries whose author is not the author of `key`. A person's PN and LID count as one. */
function entriesOfOthers<T>(
  entries: T[] | null | undefined,
  key: WAMessageKey | null | undefined,
  keyOf: (entry: T) => WAMessageKey | null | undefined,
): T[] {
  const author = getAuthorJids(key)
  return (entries ?? []).filter(entry => !getAuthorJids(keyOf(entry)).some(jid => author.includes(jid)))
}

/** Keeps one reaction per author, the newest last. A withdrawn one stays as an entry with empty text. */
export function updateMessageWithReaction(record: Pick<WAMessage, 'reactions'>, reaction: proto.Reaction): void {
  const others = entriesOfOthers(record.reactions, reaction.key, ({ key }) => key)
  record.reactions = [...others, Object.assign(reaction, { text: reaction.text || '' })]
}

/** Keeps one vote per author, the newest last. An empty vote withdraws the earlier one. */
export function updateMessageWithPollUpdate(record: Pick<WAMessage, 'pollUpdates'>, update: proto.PollUpdate): void {
  const others = entriesOfOthers(record.pollUpdates, update.pollUpdateMessageKey, entry => entry.pollUpdateMessageKey)
  record.pollUpdates = update.vote?.selectedOptions?.length ? [...others, update] : others
}

/** Keeps one response per author, the newest last. */
export function updateMessageWithEventResponse(
  record: Pick<WAMessage, 'eventResponses'>,
  response: proto.EventResponse,
): void {
  const { eventResponseMessageKey } = response
  const others = entriesOfOthers(record.eventResponses, eventResponseMessageKey, entry => entry.eventResponseMessageKey)
  record.eventResponses = [...others, response]
}

/** Keeps one receipt per user; later ones are merged into it. */
export function updateMessageWithReceipt(record: Pick<WAMessage, 'userReceipt'>, receipt: proto.UserReceipt): void {
  record.userReceipt ??= []
  const held = record.userReceipt.find(({ userJid }) => userJid === receipt.userJid)
  if (held) Object.assign(held, receipt)
  else record.userReceipt.push(receipt)
}

export interface MessageKeyGroup {
  jid: string
  participant: string | undefined
  messageIds: string[]
}

/** Groups received messages by chat and sender, since one receipt can cover many messages of one sender. */
export function aggregateMessageKeysNotFromMe(keys: WAMessageKey[]): MessageKeyGroup[] {
  const groups = new Map<string, MessageKeyGroup>()
  for (const { fromMe, remoteJid, participant, id } of keys) {
    if (fromMe || !remoteJid || !id) continue
    const name = `${remoteJid}:${participant || ''}`
    const group = groups.get(name) ?? { jid: remoteJid, participant: participant || undefined, messageIds: [] }
    group.messageIds.push(id)
    groups.set(name, group)
  }
  return [...groups.values()]
}
