import type { Me } from '../../Types/auth'
import type { WAMessageContent } from '../../Types/message'
import { StatusError } from '../../Types/status-error'
import { encodeNewsletterMessage, writeRandomPadMax16 } from '../../Utils/message-plaintext'
import type { BinaryNode } from '../../WABinary/types'
import { isOwnUser } from './outgoing'
import type { SendingState } from './state'

export interface ParticipantNodes {
  /** A "to" element for each device that the message was encrypted for. */
  nodes: BinaryNode[]
  shouldIncludeDeviceIdentity: boolean
}

/**
 * Encrypts a message for each of these devices. The account's own ones get `dsmMessage` instead, if there is one. Fails
 * only when there is nobody left who could read it.
 */
export async function createParticipantNodes(
  sending: SendingState,
  recipientJids: string[],
  message: WAMessageContent,
  extraAttrs: BinaryNode['attrs'] = {},
  dsmMessage?: WAMessageContent,
): Promise<ParticipantNodes> {
  const participants = await encryptForEach(sending, recipientJids, message, extraAttrs, dsmMessage)
  if (recipientJids.length && !participants.nodes.length) throw new StatusError('All encryptions failed')
  return participants
}

/** The same, content with encrypting for nobody. */
export async function encryptForEach(
  sending: SendingState,
  recipientJids: string[],
  message: WAMessageContent,
  extraAttrs: BinaryNode['attrs'],
  dsmMessage?: WAMessageContent,
): Promise<ParticipantNodes> {
  const { inner, config } = sending
  if (!recipientJids.length) return { nodes: [], shouldIncludeDeviceIdentity: false }
  const patched = await config.patchMessageBeforeSending(message, recipientJids)
  const copies = Array.isArray(patched)
    ? patched
    : [...new Set(recipientJids)].map(recipientJid => ({ recipientJid, message: patched }))

  const encode = encodingOnce()
  const encrypted = await Promise.all(
    copies.map(async ({ recipientJid: jid, message }) => {
      try {
        const own = dsmMessage && isOwnUser(inner.authState.creds.me as Me, jid)
        const data = writeRandomPadMax16(encode(own ? dsmMessage : message))
        const { type, ciphertext } = await inner.signalRepository.encryptMessage({ jid, data })
        return { jid, type, ciphertext }
      } catch (err) {
        config.logger.error({ jid, err }, 'Failed to encrypt for recipient')
        return undefined
      }
    }),
  )
  const sealed = encrypted.filter(copy => copy !== undefined)
  return {
    nodes: sealed.map(({ jid, type, ciphertext }) => ({
      tag: 'to',
      attrs: { jid },
      content: [encNode(type, ciphertext, extraAttrs)],
    })),
    shouldIncludeDeviceIdentity: sealed.some(({ type }) => type === 'pkmsg'),
  }
}

export const encNode = (type: string, ciphertext: Uint8Array, attrs: BinaryNode['attrs'] = {}): BinaryNode => ({
  tag: 'enc',
  attrs: { v: '2', type, ...attrs },
  content: ciphertext,
})

/** Most devices get the same message; it is encoded once. */
function encodingOnce() {
  const encoded = new Map<WAMessageContent, Uint8Array>()
  return (message: WAMessageContent): Uint8Array => {
    const known = encoded.get(message) ?? encodeNewsletterMessage(message)
    encoded.set(message, known)
    return known
  }
}
