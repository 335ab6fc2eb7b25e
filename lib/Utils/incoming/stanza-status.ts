import { proto } from '../../../ZIZidur'
import type { CallStatus } from '../../Types/call'
import type { BinaryNode } from '../../WABinary/types'

const { Status } = proto.WebMessageInfo

/** A plain delivery receipt has no type. */
const STATUS_MAP = new Map<string | undefined, proto.WebMessageInfo.Status>([
  [undefined, Status.DELIVERY_ACK],
  ['sender', Status.SERVER_ACK],
  ['played', Status.PLAYED],
  ['read', Status.READ],
  ['read-self', Status.READ],
])

/** The message status that a receipt type sets, or `undefined` if it sets none. */
export const getStatusFromReceiptType = (type: string | undefined): proto.WebMessageInfo.Status | undefined =>
  STATUS_MAP.get(type)

/** The call status, from the first child of a call stanza. */
export function getCallStatusFromNode({ tag, attrs }: Pick<BinaryNode, 'tag' | 'attrs'>): CallStatus {
  switch (tag) {
    case 'offer':
    case 'offer_notice':
      return 'offer'
    case 'terminate':
      return attrs.reason === 'timeout' ? 'timeout' : 'terminate'
    case 'preaccept':
    case 'transport':
    case 'relaylatency':
    case 'reject':
    case 'accept':
      return tag
    default:
      return 'ringing'
  }
}
