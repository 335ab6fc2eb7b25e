import type { WAMessage } from '../../../Types/message'
import { extractAddressingContext } from '../../../Utils/decode-wa-message'
import { isSameUser } from '../../../Utils/message-keys'
import type { BinaryNode } from '../../../WABinary/types'
import { acknowledge } from '../acks'
import type { ReceivingState } from '../state'
import { onAccountSync, onMediaRetry, onPicture, onServerSync } from './account'
import { onPrivacyToken } from './contact-tokens'
import { onDevices } from './devices'
import { onGroupChange } from './groups'
import { onEncrypt } from './keys'
import { onMex } from './mex'
import { onNewsletter } from './newsletters'
import { onPairingCode } from './pairing-code'
import type { NotificationHandler, Stub } from './stub'

const HANDLERS = new Map<string | undefined, NotificationHandler>([
  ['account_sync', onAccountSync],
  ['devices', onDevices],
  ['encrypt', onEncrypt],
  ['link_code_companion_reg', onPairingCode],
  ['mediaretry', onMediaRetry],
  ['mex', onMex],
  ['newsletter', onNewsletter],
  ['picture', onPicture],
  ['privacy_token', onPrivacyToken],
  ['server_sync', onServerSync],
  ['w:gp2', onGroupChange],
])

/** What the service tells beside messages, one notification at a time. Some of it leaves a trace in a chat. */
export async function handleNotification(receiving: ReceivingState, node: BinaryNode): Promise<void> {
  const { inner } = receiving
  try {
    await inner.notificationMutex.mutex(async () => {
      const stub = await HANDLERS.get(node.attrs.type)?.(receiving, node)
      if (stub) await inner.upsertMessage(stubMessage(node, stub, inner.authState.creds.me?.id), 'append')
    })
  } finally {
    await acknowledge(receiving, node)
  }
}

function stubMessage(node: BinaryNode, { key, ...stub }: Stub, meId: string | undefined): WAMessage {
  const { id, from, participant, participant_username: participantUsername, t } = node.attrs
  const { senderAlt: participantAlt, addressingMode } = extractAddressingContext(node)
  const fromMe = isSameUser(participant || from, meId)
  return {
    key: { remoteJid: from, fromMe, id, participant, participantAlt, participantUsername, addressingMode, ...key },
    participant,
    messageTimestamp: Number(t) || 0,
    ...stub,
  }
}
