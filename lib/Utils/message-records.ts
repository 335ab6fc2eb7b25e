import type { proto } from '../../ZIZidur'
import type { WAMessage } from '../Types/message'
import { getKeyAuthor } from './generics'

/** What the event buffer and the message layers both ask of a message. Imports no layer, so that all of them can. */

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
const MOST_WRAPPERS = 5

type Content = proto.Message | null | undefined

/** The content without its wrappers. A sender could nest them without end, so it opens a few and no more. */
export function normalizeMessageContent(content: Content): proto.Message | undefined {
  let inner = content
  for (let depth = 0; inner && depth < MOST_WRAPPERS; depth++) {
    const wrapper = WRAPPERS.find(name => inner?.[name])
    if (!wrapper) break
    inner = inner[wrapper]?.message
  }
  return inner ?? undefined
}

/** The member that holds what the user sees; a bare sender key or context is no content. */
export function getContentType(content: Content): keyof proto.Message | undefined {
  return (Object.keys(content ?? {}) as (keyof proto.Message)[]).find(
    name =>
      (name === 'conversation' || name.includes('Message')) &&
      name !== 'senderKeyDistributionMessage' &&
      content?.[name] != null,
  )
}

/** Does the message count as something said in the chat? */
export function isRealMessage({ message }: Pick<WAMessage, 'message'>): boolean {
  const content = normalizeMessageContent(message)
  const isControl = content?.protocolMessage || content?.reactionMessage || content?.pollUpdateMessage
  return getContentType(content) !== undefined && !isControl
}

export const shouldIncrementChatUnread = ({ key, messageStubType }: Pick<WAMessage, 'key' | 'messageStubType'>) =>
  !key.fromMe && !messageStubType

/** Keeps one reaction an author, the newest last. A withdrawn one stays as an entry with empty text. */
export function updateMessageWithReaction(record: Pick<WAMessage, 'reactions'>, reaction: proto.Reaction): void {
  const author = getKeyAuthor(reaction.key)
  const others = (record.reactions ?? []).filter(({ key }) => getKeyAuthor(key) !== author)
  record.reactions = [...others, Object.assign(reaction, { text: reaction.text || '' })]
}

/** Keeps one receipt a user, which gains what later ones add. */
export function updateMessageWithReceipt(record: Pick<WAMessage, 'userReceipt'>, receipt: proto.UserReceipt): void {
  record.userReceipt ??= []
  const held = record.userReceipt.find(({ userJid }) => userJid === receipt.userJid)
  if (held) Object.assign(held, receipt)
  else record.userReceipt.push(receipt)
}
