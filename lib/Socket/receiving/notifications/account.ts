import { WAMessageStubType } from '../../../Types/message'
import { isCollectionName } from '../../../Utils/chat-utils/collection-names'
import { decodeMediaRetryNode } from '../../../Utils/media/media-retry'
import { getAllBinaryNodeChildren, getBinaryNodeChild, getBinaryNodeChildren } from '../../../WABinary/generic-utils'
import { isJidGroup, jidNormalizedUser } from '../../../WABinary/jid-utils'
import type { BinaryNode } from '../../../WABinary/types'
import { emit } from '../../emit'
import type { ReceivingState } from '../state'
import type { Stub } from './stub'

/** A user's or group's profile picture was set or removed. */
export function onPicture({ inner }: ReceivingState, node: BinaryNode): Stub | undefined {
  const set = getBinaryNodeChild(node, 'set')?.attrs
  const { hash, author } = set ?? getBinaryNodeChild(node, 'delete')?.attrs ?? {}
  const jid = jidNormalizedUser(node.attrs.from)
  emit(inner, 'contacts.update', [{ id: jid || hash || '', imgUrl: set ? 'changed' : 'removed' }])
  if (!isJidGroup(jid)) return undefined
  return {
    messageStubType: WAMessageStubType.GROUP_CHANGE_ICON,
    messageStubParameters: set && [set.id ?? ''],
    participant: author,
    key: { participant: set?.author },
  }
}

/** Another device of the account has changed a setting. */
export function onAccountSync({ inner, config }: ReceivingState, node: BinaryNode): undefined {
  const [change] = getAllBinaryNodeChildren(node)
  if (change?.tag === 'disappearing_mode') {
    const defaultDisappearingMode = {
      ephemeralExpiration: Number(change.attrs.duration) || 0,
      ephemeralSettingTimestamp: Number(change.attrs.t) || 0,
    }
    config.logger.info(
      { newDuration: defaultDisappearingMode.ephemeralExpiration },
      'updated account disappearing mode',
    )
    const { accountSettings } = inner.authState.creds
    emit(inner, 'creds.update', { accountSettings: { ...accountSettings, defaultDisappearingMode } })
  }
  if (change?.tag === 'blocklist') {
    for (const { attrs } of getBinaryNodeChildren(change, 'item')) {
      const type = attrs.action === 'block' ? 'add' : 'remove'
      if (attrs.jid) emit(inner, 'blocklist.update', { blocklist: [attrs.jid], type })
    }
  }
}

/** Another device has changed an app-state collection. */
export async function onServerSync({ inner }: ReceivingState, node: BinaryNode): Promise<undefined> {
  const name = getBinaryNodeChild(node, 'collection')?.attrs.name
  if (isCollectionName(name)) await inner.resyncAppState([name], false)
}

/** The phone's reply to a media re-upload request, emitted still encrypted for the requester to decrypt. */
export function onMediaRetry({ inner }: ReceivingState, node: BinaryNode): undefined {
  if (getBinaryNodeChild(node, 'rmr')) emit(inner, 'messages.media-update', [decodeMediaRetryNode(node)])
}
