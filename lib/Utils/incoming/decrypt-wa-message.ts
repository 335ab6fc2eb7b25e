import { proto } from '../../../ZIZidur'
import type { Logger } from '../../Types/logger'
import type { MessageContent, WAMessage } from '../../Types/message'
import type { SignalRepository, StepBudget } from '../../Types/signal'
import { getAllBinaryNodeChildren, getBinaryNodeChild } from '../../WABinary/generic-utils'
import { isAnyLidUser, isJidNewsletter, isLidUser, isPnUser } from '../../WABinary/jid-utils'
import type { BinaryNode } from '../../WABinary/types'
import { isStoreError } from '../keys/key-store'
import { makeStepBudget } from '../keys/step-budget'
import { unpadRandomMax16 } from '../records/message-plaintext'
import { getContentType } from '../records/message-records'
import { type DecodedMessage, decodeMessageNode } from './decode-wa-message'
import { isKeyUsed, isSessionRecordError, NO_MESSAGE_FOUND_ERROR_TEXT } from './stanza-errors'

export interface ReceivedMessage extends DecodedMessage {
  /** "peer" for a protocol message from our own phone, which belongs to no chat. */
  category: string | undefined
  /**
   * Decrypts into `fullMessage`. A failure leaves a CIPHERTEXT stub with the reason. Rejects only if the key store fails:
   * the message's key is still unused then, and the message can be decrypted later.
   */
  decrypt(): Promise<void>
}

/**
 * Parses the envelope at once; the content is decrypted by `decrypt`. `storeAhead` gets our own phone's content before its
 * key is used up: the phone sends some only once.
 */
export function decryptMessageNode(
  stanza: BinaryNode,
  meId: string,
  meLid: string,
  repository: SignalRepository,
  logger: Logger,
  storeAhead?: (content: MessageContent) => Promise<void>,
): ReceivedMessage {
  const decoded = decodeMessageNode(stanza, meId, meLid)
  const isFromPhone = stanza.attrs.category === 'peer' && decoded.fullMessage.key.fromMe
  // Learnt once, since it may query the service, and decryption may be repeated
  let address: Promise<string> | undefined
  const decrypt = async () => {
    address ??= learnAddress(stanza, decoded.author, repository, logger)
    await decryptContent(stanza, decoded, await address, repository, logger, isFromPhone ? storeAhead : undefined)
  }
  return { ...decoded, category: stanza.attrs.category, decrypt }
}

/** The JID under which a sender's sessions are stored: the LID if there is one. May query the service. */
export async function getDecryptionJid(sender: string, { lidMapping }: SignalRepository): Promise<string> {
  if (isAnyLidUser(sender)) return sender
  return (await lidMapping.getLIDForPN(sender)) ?? sender
}

/** Stores the sender's LID from the stanza if no mapping is known yet, and migrates the sessions to it. */
export async function storeMappingFromEnvelope(
  stanza: BinaryNode,
  sender: string,
  { lidMapping, migrateSession }: SignalRepository,
  decryptionJid: string,
  logger: Logger,
): Promise<void> {
  const lid = lidOfSender(stanza)
  if (!lid || !isPnUser(sender) || decryptionJid !== sender) return
  try {
    await lidMapping.storeLIDPNMappings([{ lid, pn: sender }])
    await migrateSession(sender, lid)
    logger.debug({ sender, lid }, 'Stored LID mapping from envelope')
  } catch (error) {
    logger.warn({ sender, lid, error }, 'Failed to store LID mapping')
  }
}

/** Not `peer_recipient_lid`: a message that we sent may carry only that, and it is the recipient's. */
function lidOfSender({ attrs }: BinaryNode): string | undefined {
  const lid = attrs.participant_lid || attrs.sender_lid
  return isLidUser(lid) ? lid : undefined
}

/**
 * Returns the JID to decrypt with, and stores a LID mapping that the stanza carries. Without one the service is not
 * queried: the repository finds the session by PN or LID.
 */
async function learnAddress(
  stanza: BinaryNode,
  author: string,
  repository: SignalRepository,
  logger: Logger,
): Promise<string> {
  if (!lidOfSender(stanza)) return author
  const jid = await getDecryptionJid(author, repository).catch(() => author)
  await storeMappingFromEnvelope(stanza, author, repository, jid, logger)
  return jid
}

async function decryptContent(
  stanza: BinaryNode,
  { fullMessage, author, sender }: DecodedMessage,
  jid: string,
  repository: SignalRepository,
  logger: Logger,
  storeAhead?: (content: MessageContent) => Promise<void>,
): Promise<void> {
  const { key } = fullMessage
  const children = getAllBinaryNodeChildren(stanza)
  readVerifiedName(fullMessage, getBinaryNodeChild(stanza, 'verified_name')?.content, logger)
  for (const { tag, attrs } of children) {
    if (tag === 'unavailable' && attrs.type === 'view_once') key.isViewOnce = true
    if (tag === 'enc' && attrs.count) fullMessage.retryCount = Number(attrs.count)
  }

  const budget = makeStepBudget()
  const failures: string[] = []
  for (const child of selectParts(children, sender)) {
    try {
      const from = { jid, author, sender }
      await storeAhead?.(await decryptPart(child, from, repository, makeStepBudget(), true))
      const part = await decryptPart(child, from, repository, budget)
      await learnSenderKey(part, fullMessage, author, repository, logger)
      fullMessage.message = fullMessage.message ? Object.assign(fullMessage.message, part) : part
    } catch (error) {
      const about = { key, type: child.attrs.type, sender, author, isSessionRecordError: isSessionRecordError(error) }
      logger.error({ ...about, error }, 'failed to decrypt message')
      // The other parts stay as they are, to be decrypted with this one
      if (isStoreError(error) && !getContentType(fullMessage.message)) throw error
      failures.push(error instanceof Error ? error.message : `${error}`)
    }
  }

  // If one part had content, the failures of the others don't matter
  if (getContentType(fullMessage.message)) return
  const isEmpty = !fullMessage.message && !key.isViewOnce
  const failure = failures.find(text => !isKeyUsed(text)) ?? failures[0] ?? (isEmpty && NO_MESSAGE_FOUND_ERROR_TEXT)
  if (!failure) return
  fullMessage.messageStubType = proto.WebMessageInfo.StubType.CIPHERTEXT
  fullMessage.messageStubParameters = [failure]
}

const MAX_PARTS = 3

/**
 * A legitimate stanza has one part, or two: a sender key and the group message. Each part can cost a decryption, a row
 * write and a log line, so only the first few are read, and only one skmsg, whose row is the costliest to rewrite.
 */
function selectParts(children: BinaryNode[], sender: string): BinaryNode[] {
  const parts = children.filter(child => holdsMessage(child, sender)).slice(0, MAX_PARTS)
  const groupMessage = parts.findIndex(({ attrs }) => attrs.type === 'skmsg')
  return parts.filter(({ attrs }, at) => attrs.type !== 'skmsg' || at === groupMessage)
}

/** Plaintext is accepted only from newsletters: in a chat anyone on the path could have forged it. */
const holdsMessage = ({ tag, content }: BinaryNode, sender: string) =>
  content instanceof Uint8Array && (tag === 'enc' || (tag === 'plaintext' && isJidNewsletter(sender)))

async function decryptPart(
  { tag, attrs, content }: BinaryNode,
  { jid, author, sender }: { jid: string; author: string; sender: string },
  repository: SignalRepository,
  budget: StepBudget,
  isPreview?: boolean,
): Promise<MessageContent> {
  const ciphertext = content as Uint8Array
  const decrypt = async () => {
    switch (attrs.type) {
      case 'skmsg':
        return repository.decryptGroupMessage({ group: sender, authorJid: author, msg: ciphertext, budget })
      case 'pkmsg':
      case 'msg':
        return repository.decryptMessage({ jid, type: attrs.type, ciphertext, budget, isPreview })
      default:
        throw new Error(`Unknown e2e type: ${attrs.type}`)
    }
  }
  const message = proto.Message.decode(tag === 'plaintext' ? ciphertext : unpadRandomMax16(await decrypt()))
  return message.deviceSentMessage?.message ?? message
}

/** Processes only the first sender key distribution message of a stanza: each can leave a row that is never deleted. */
async function learnSenderKey(
  { senderKeyDistributionMessage: item }: MessageContent,
  { key, message: earlierParts }: WAMessage,
  authorJid: string,
  repository: SignalRepository,
  logger: Logger,
): Promise<void> {
  if (!item || earlierParts?.senderKeyDistributionMessage) return
  try {
    await repository.processSenderKeyDistributionMessage({ item, authorJid })
  } catch (error) {
    logger.error({ key, error }, 'failed to process sender key distribution message')
  }
}

function readVerifiedName(message: WAMessage, content: BinaryNode['content'], logger: Logger): void {
  if (!(content instanceof Uint8Array)) return
  try {
    const { details } = proto.VerifiedNameCertificate.decode(content)
    message.verifiedBizName = details && proto.VerifiedNameCertificate.Details.decode(details).verifiedName
  } catch (error) {
    logger.warn({ key: message.key, error }, 'failed to read the name certificate of a business')
  }
}
