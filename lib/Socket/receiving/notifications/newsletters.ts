import { proto } from '../../../../ZIZidur'
import { trimUndefined } from '../../../Utils/common/generics'
import {
  getAllBinaryNodeChildren,
  getBinaryNodeChild,
  getBinaryNodeChildBuffer,
  getBinaryNodeChildString,
} from '../../../WABinary/generic-utils'
import type { BinaryNode } from '../../../WABinary/types'
import { emit } from '../../emit'
import { outlineOf } from '../stanza-outline'
import type { ReceivingState } from '../state'

export async function handleNewsletterNotification(receiving: ReceivingState, node: BinaryNode): Promise<undefined> {
  for (const child of getAllBinaryNodeChildren(node)) await onNewsletterChild(receiving, node.attrs, child)
}

async function onNewsletterChild(
  receiving: ReceivingState,
  { from: id = '', participant: author = '' }: BinaryNode['attrs'],
  child: BinaryNode,
): Promise<void> {
  const { inner, config } = receiving
  const { message_id: server_id = '', jid = '', action = '', role = '' } = child.attrs
  config.logger.debug({ from: id, child: child.tag }, 'got newsletter notification')
  switch (child.tag) {
    case 'reaction': {
      const reaction = { code: getBinaryNodeChildString(child, 'reaction'), count: 1 }
      return emit(inner, 'newsletter.reaction', { id, server_id, reaction })
    }
    case 'view':
      return emit(inner, 'newsletter.view', { id, server_id, count: numberIn(child) })
    case 'participant':
      return emit(inner, 'newsletter-participants.update', { id, author, user: jid, action, new_role: role })
    case 'update': {
      const settings = getBinaryNodeChild(child, 'settings')
      const text = (tag: string) => getBinaryNodeChildString(settings, tag) || undefined
      const update = trimUndefined({ name: text('name'), description: text('description') })
      return settings && emit(inner, 'newsletter-settings.update', { id, update })
    }
    case 'message':
      return onPosted(receiving, id, child)
    default:
      config.logger.warn({ child: outlineOf(child) }, 'Unknown newsletter notification child')
  }
}

const numberIn = ({ content }: BinaryNode) =>
  Number.parseInt(Buffer.from((content ?? '') as string).toString(), 10) || 0

/** Newsletters are public, so posts arrive in plaintext. */
async function onPosted({ inner, config }: ReceivingState, remoteJid: string, posted: BinaryNode): Promise<void> {
  const plaintext = getBinaryNodeChildBuffer(posted, 'plaintext')
  if (!plaintext) return
  const { message_id, server_id, t } = posted.attrs
  const key = { remoteJid, id: message_id || server_id, fromMe: false }
  try {
    const message = proto.Message.decode(plaintext)
    await inner.upsertMessage({ key, message, messageTimestamp: Number(t) || 0 }, 'append')
    config.logger.debug({ key }, 'Processed plaintext newsletter message')
  } catch (error) {
    config.logger.error({ error, key }, 'Failed to decode plaintext newsletter message')
  }
}
