import type { MessageContent } from '../../Types/message'
import { StatusError } from '../../Types/status-error'
import { inBatches } from '../../Utils/common/waiting'
import { isStoreError } from '../../Utils/keys/key-store'
import { encodeMessage, writeRandomPadMax16 } from '../../Utils/records/message-plaintext'
import type { BinaryNode } from '../../WABinary/types'
import { isOwnUser, isPhone } from './outgoing'
import { prepareSessions } from './sessions'
import type { SendingState } from './state'

export interface ParticipantNodes {
  /** A "to" element for each device that the message was encrypted for. */
  nodes: BinaryNode[]
  shouldIncludeDeviceIdentity: boolean
  /** Why a phone was left out, if the key store failed for it. */
  storeError?: unknown
}

/**
 * Encrypts a message for each of these devices; our own get `dsmMessage` instead, if there is one. Devices that fail
 * are skipped, and it rejects if all do.
 */
export async function createParticipantNodes(
  sending: SendingState,
  recipientJids: string[],
  message: MessageContent,
  extraAttrs: BinaryNode['attrs'] = {},
  dsmMessage?: MessageContent,
): Promise<ParticipantNodes> {
  const participants = await encryptForEach(sending, recipientJids, message, extraAttrs, dsmMessage)
  if (recipientJids.length && !participants.nodes.length) throw new StatusError('All encryptions failed')
  return participants
}

/** Like `createParticipantNodes`, but returns no nodes instead of rejecting when every encryption fails. */
export async function encryptForEach(
  sending: SendingState,
  recipientJids: string[],
  message: MessageContent,
  extraAttrs: BinaryNode['attrs'],
  dsmMessage?: MessageContent,
): Promise<ParticipantNodes> {
  const { inner, config } = sending
  if (!recipientJids.length) return { nodes: [], shouldIncludeDeviceIdentity: false }
  const patched = await config.patchMessageBeforeSending(message, recipientJids)
  const copies = new Map(
    Array.isArray(patched)
      ? patched.map(copy => [copy.recipientJid, copy.message])
      : recipientJids.map(jid => [jid, patched]),
  )
  const jids = [...copies.keys()]
  const encode = memoizedEncoder()
  const encrypt = async (jid: string) => {
    const isOwn = dsmMessage && isOwnUser(inner.authState.creds.me!, jid)
    if (isOwn) config.logger.debug({ jid }, 'Using DSM for own device')
    const data = writeRandomPadMax16(encode(isOwn ? dsmMessage : copies.get(jid)!))
    return { jid, ...(await inner.signalRepository.encryptMessage({ jid, data })) }
  }

  // Optimistic: a session nearly always exists, and checking first would cost more than the occasional failure
  const firstTries = await inBatches(jids, jid => encrypt(jid).catch(() => undefined))
  const failed = jids.filter((_, at) => !firstTries[at])
  const sessionError = failed.length ? await prepareSessions(sending, failed) : undefined
  let storeError: unknown
  const retries = await inBatches(failed, jid =>
    encrypt(jid).catch(err => {
      config.logger.error({ jid, err }, 'Failed to encrypt for recipient')
      if (isPhone(jid)) storeError ??= isStoreError(err) ? err : sessionError
    }),
  )

  const encrypted = firstTries.map(copy => copy ?? retries.shift()).filter(copy => copy !== undefined)
  return {
    nodes: encrypted.map(({ jid, type, ciphertext }) => ({
      tag: 'to',
      attrs: { jid },
      content: [encNode(type, ciphertext, extraAttrs)],
    })),
    shouldIncludeDeviceIdentity: encrypted.some(({ type }) => type === 'pkmsg'),
    storeError,
  }
}

export const encNode = (type: string, ciphertext: Uint8Array, attrs: BinaryNode['attrs'] = {}): BinaryNode => ({
  tag: 'enc',
  attrs: { v: '2', type, ...attrs },
  content: ciphertext,
})

/** Memoises encoding, since most devices get the same message. */
function memoizedEncoder() {
  const encoded = new Map<MessageContent, Uint8Array>()
  return (message: MessageContent): Uint8Array => {
    const known = encoded.get(message) ?? encodeMessage(message)
    encoded.set(message, known)
    return known
  }
}
