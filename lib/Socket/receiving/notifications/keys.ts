import { MIN_PREKEY_COUNT } from '../../../Defaults/constants'
import { handleIdentityChange } from '../../../Utils/identity-change-handler'
import { binaryNodeToString, getBinaryNodeChild } from '../../../WABinary/generic-utils'
import { USER_SERVER_JID } from '../../../WABinary/jid-utils'
import type { BinaryNode } from '../../../WABinary/types'
import type { ReceivingState } from '../state'
import { reissueToken } from './contact-tokens'

/** The service runs out of this device's one-time pre-keys, or a contact has a new identity. */
export async function onEncrypt(receiving: ReceivingState, node: BinaryNode): Promise<undefined> {
  const { inner, config, identityAssertDebounce: debounceCache } = receiving
  if (node.attrs.from === USER_SERVER_JID) {
    const count = Number(getBinaryNodeChild(node, 'count')?.attrs.value)
    config.logger.debug({ count }, 'recv pre-key count')
    if (count < MIN_PREKEY_COUNT) await inner.uploadPreKeys()
    return
  }
  const { me } = inner.authState.creds
  const { action } = await handleIdentityChange(node, {
    meId: me?.id,
    meLid: me?.lid,
    validateSession: inner.signalRepository.validateSession,
    assertSessions: inner.assertSessions,
    debounceCache,
    logger: config.logger,
    onBeforeSessionRefresh: jid => reissueToken(receiving, jid),
  })
  if (action === 'no_identity_node')
    config.logger.info({ node: binaryNodeToString(node) }, 'unknown encrypt notification')
}
