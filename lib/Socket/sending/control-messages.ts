import { proto } from '../../../ZIZidur'
import { StatusError } from '../../Types/status-error'
import { unixTimestampSeconds } from '../../Utils/common/numbers'
import { jidNormalizedUser } from '../../WABinary/jid-utils'
import { relayMessage } from './relay'
import type { SendingState } from './state'

// Protocol messages, which request or change something and don't show in a chat.

const { Type } = proto.Message.ProtocolMessage

/** Sends a peer data operation request to our phone and returns its id. The response arrives as a message. */
export async function sendPeerDataOperationMessage(
  sending: SendingState,
  request: proto.Message.PeerDataOperationRequestMessage,
): Promise<string> {
  const { me } = sending.inner.authState.creds
  if (!me?.id) throw new StatusError('Not authenticated')
  const protocolMessage = {
    peerDataOperationRequestMessage: request,
    type: Type.PEER_DATA_OPERATION_REQUEST_MESSAGE,
  }
  return relayMessage(
    sending,
    jidNormalizedUser(me.id),
    { protocolMessage },
    {
      additionalAttributes: { category: 'peer', push_priority: 'high_force' },
      additionalNodes: [{ tag: 'meta', attrs: { appdata: 'default' } }],
    },
  )
}

const MAX_LABEL_LENGTH = 30

/** Sets the label shown beside our name in a group. */
export function updateMemberLabel(sending: SendingState, jid: string, label: string): Promise<string> {
  const memberLabel = {
    // Don't cut a surrogate pair in half
    label: label.slice(0, MAX_LABEL_LENGTH).replace(/[\uD800-\uDBFF]$/, ''),
    labelTimestamp: unixTimestampSeconds(),
  }
  return relayMessage(
    sending,
    jid,
    { protocolMessage: { type: Type.GROUP_MEMBER_LABEL_CHANGE, memberLabel } },
    { additionalNodes: [{ tag: 'meta', attrs: { tag_reason: 'user_update', appdata: 'member_tag' } }] },
  )
}
