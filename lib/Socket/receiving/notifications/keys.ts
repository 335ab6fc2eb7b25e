/*
 * Keeps encryption keys usable after a notification from the server or a contact. The sender
 * decides the path: the server's own address leads to a pre-key count and perhaps an upload, any
 * other address to the shared identity-change handler. Both paths return undefined, so no stub
 * message is upserted.
 */
import { MIN_PREKEY_COUNT } from '../../../Defaults/constants'
import { handleIdentityChange } from '../../../Utils/keys/identity-change-handler'
import { getBinaryNodeChild } from '../../../WABinary/generic-utils'
import { USER_SERVER_JID } from '../../../WABinary/jid-utils'
import type { BinaryNode } from '../../../WABinary/types'
import { outlineOf } from '../stanza-outline'
import type { ReceivingState } from '../state'
import { reissueTcTokenAfterIdentityChange } from './received-tokens'

/** From the server: its count of our one-time pre-keys. From a contact: an identity key change. */
export async function handleEncryptNotification(receiving: ReceivingState, node: BinaryNode): Promise<undefined> {
  const { inner, config, identityAssertDebounce: debounceCache } = receiving
  if (node.attrs.from === USER_SERVER_JID) {
    const countNode = getBinaryNodeChild(node, 'count')
    if (!countNode) return
    // A missing or malformed value becomes NaN, which is not less than the minimum, so nothing is
    // uploaded.
    const count = Number(countNode.attrs.value)
    const shouldUploadMorePreKeys = count < MIN_PREKEY_COUNT
    config.logger.debug({ count, shouldUploadMorePreKeys }, 'recv pre-key count')
    if (shouldUploadMorePreKeys) await inner.uploadPreKeys()
    return
  }
  const { me } = inner.authState.creds
  // The debounce cache belongs to the receiving state and outlives this call, which lets repeated
  // changes from one contact be recognized.
  const { action } = await handleIdentityChange(node, {
    meId: me?.id,
    meLid: me?.lid,
    validateSession: inner.signalRepository.validateSession,
    assertSessions: inner.assertSessions,
    debounceCache,
    logger: config.logger,
    // Passed as a callback because only the identity-change handler knows whether and when it will
    // refresh the session.
    onBeforeSessionRefresh: jid => reissueTcTokenAfterIdentityChange(receiving, jid),
  })
  if (action === 'no_identity_node') config.logger.info({ node: outlineOf(node) }, 'unknown encrypt notification')
}
