import { proto } from '../../../ZIZidur'
import type { CallEvent } from '../../Types/call'
import { type WAMessage, WAMessageStubType } from '../../Types/message'
import { StatusError } from '../../Types/status-error'
import { unixTimestampSeconds } from '../../Utils/common/numbers'
import { getCallStatusFromNode } from '../../Utils/incoming/stanza-status'
import { assertMeId } from '../../Utils/keys/auth-utils'
import { getAllBinaryNodeChildren, getBinaryNodeChild } from '../../WABinary/generic-utils'
import type { BinaryNode } from '../../WABinary/types'
import { emit } from '../emit'
import { queryAnswered } from '../query-answered'
import type { MessagesSocket } from '../sending'
import { acknowledge } from './acks'
import { isOverlongId } from './stanza-limits'
import { outlineOf } from './stanza-outline'
import type { ReceivingState } from './state'

/** Emits "call" and acks. The engine does not take part in calls. */
export async function handleCall(receiving: ReceivingState, node: BinaryNode): Promise<void> {
  try {
    emit(receiving.inner, 'call', [await withOffer(receiving, readCall(node))])
  } catch (error) {
    receiving.config.logger.error({ error, node: outlineOf(node) }, 'error in handling call')
  }
  await acknowledge(receiving, node)
}

function readCall(node: BinaryNode): CallEvent {
  const [info] = getAllBinaryNodeChildren(node)
  const id = info?.attrs['call-id']
  if (!info || !id) throw new StatusError('Missing call info in call node')
  if (isOverlongId(id)) throw new StatusError('Overlong call id')

  const { attrs } = info
  const status = getCallStatusFromNode(info)
  const latencyMs = Number(attrs.latency ?? attrs.latency_ms ?? attrs['latency-ms'])
  return {
    chatId: node.attrs.from ?? '',
    from: (attrs.from || attrs['call-creator']) ?? '',
    callerPn: attrs.caller_pn,
    id,
    date: new Date(Number(node.attrs.t) * 1000),
    offline: !!node.attrs.offline,
    status,
    ...(status === 'relaylatency' && Number.isFinite(latencyMs) && { latencyMs }),
    ...(status === 'offer' && {
      isVideo: !!getBinaryNodeChild(info, 'video'),
      isGroup: attrs.type === 'group' || !!attrs['group-jid'],
      groupJid: attrs['group-jid'],
    }),
  }
}

const FINAL_STATUSES: ReadonlySet<string> = new Set(['reject', 'accept', 'timeout', 'terminate'])

/** Fills in from the cached offer what later stanzas lack: the kind of call, and sometimes the caller's PN. */
async function withOffer({ callOfferCache }: ReceivingState, call: CallEvent): Promise<CallEvent> {
  if (call.status === 'offer') {
    await callOfferCache.set(call.id, call)
    return call
  }
  const offer = await callOfferCache.get<CallEvent>(call.id)
  if (FINAL_STATUSES.has(call.status)) await callOfferCache.del(call.id)
  if (!offer) return call
  const { isVideo, isGroup, callerPn } = offer
  return { ...call, isVideo, isGroup, callerPn: call.callerPn ?? callerPn }
}

/** Upserts missed calls and group call offers as messages in their chat. */
export function listenForCalls({ inner }: ReceivingState): void {
  inner.ev.on('call', ([call]) => {
    if (call) upsertCallMessage(inner, call).catch(error => inner.onUnexpectedError(error, 'storing a call'))
  })
}

async function upsertCallMessage({ upsertMessage }: MessagesSocket, call: CallEvent): Promise<void> {
  const content = call.status === 'timeout' ? { messageStubType: missedCall(call) } : groupCall(call)
  if (!content) return
  const message = proto.WebMessageInfo.fromObject({
    key: { remoteJid: call.chatId, id: call.id, fromMe: false },
    messageTimestamp: unixTimestampSeconds(call.date),
    ...content,
  }) as WAMessage
  await upsertMessage(message, call.offline ? 'append' : 'notify')
}

function missedCall({ isGroup, isVideo }: CallEvent): WAMessageStubType {
  if (isGroup) return WAMessageStubType[isVideo ? 'CALL_MISSED_GROUP_VIDEO' : 'CALL_MISSED_GROUP_VOICE']
  return WAMessageStubType[isVideo ? 'CALL_MISSED_VIDEO' : 'CALL_MISSED_VOICE']
}

const groupCall = ({ status, isGroup, id }: CallEvent) =>
  status === 'offer' && isGroup ? { message: { call: { callKey: Buffer.from(id) } } } : undefined

export const rejectCall = ({ inner }: ReceivingState, callId: string, callFrom: string): Promise<BinaryNode> =>
  queryAnswered(inner, {
    tag: 'call',
    attrs: { from: assertMeId(inner.authState.creds), to: callFrom },
    content: [{ tag: 'reject', attrs: { 'call-id': callId, 'call-creator': callFrom, count: '0' } }],
  })
