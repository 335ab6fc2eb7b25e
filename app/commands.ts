import type { SafeChannel } from './channel'
import { failureText } from './failure'
import type { Invitations } from './invitations'
import type { Log, LogEntry } from './log'
import type { Orders } from './orders'
import type { Session } from './session'

type Payload = Record<string, unknown>

/** Registers the web application's commands. They run concurrently, so replies may come in any order. */
export const registerCommands = (
  channel: SafeChannel,
  {
    log,
    entries,
    session,
    invitations,
    orders,
  }: { log: Log; entries: () => LogEntry[]; session: Session; invitations: Invitations; orders: Orders },
): void => {
  const answer = async (reply: string, work: Promise<Payload>, requestId: object) => {
    const outcome = await work.catch((error): Payload => ({ ok: false, error: failureText(error) }))
    const isDelivered = await channel.send(reply, { ...outcome, ...requestId })
    if (outcome.ok) orders.close(outcome.messageId as string, isDelivered)
  }

  /** Wraps a handler: replies with its result or error, and echoes the command's `requestId`. */
  const answering =
    (reply: string, work: (payload: Payload | undefined) => Promise<Payload>) =>
    (...values: unknown[]) => {
      const payload = (values[0] ?? undefined) as Payload | undefined
      const requestId = payload?.requestId === undefined ? {} : { requestId: payload.requestId }
      // Not awaited here, or each order would hold its payload, with the base64 text of a picture, until the reply
      answer(reply, work(payload), requestId)
    }

  channel.on('start', async (...values) => {
    const payload = startPayload(values)
    log('info', `channel start received with data=${JSON.stringify(payload)}`)
    channel.send('start-result', { ...(await session.startSession(payload ?? {})) })
  })
  channel.on('stop', async payload => {
    channel.send('stop-result', await session.stopSession(Boolean((payload as Payload | undefined)?.logout)))
  })
  channel.on('sendText', answering('send-result', invitations.sendText))
  channel.on('sendImage', answering('send-result', invitations.sendImage))
  channel.on('setImage', answering('setImage-result', invitations.setImage))
  channel.on('clearImage', invitations.clearImage)
  channel.on('checkOnWA', answering('check-result', invitations.checkOnWA))
  channel.on('status', () => {
    channel.send('status-result', { status: session.currentStatus, phoneNumber: session.connectedNumber ?? null })
  })
  channel.on('getRecentLogs', () => channel.send('recent-logs', { logs: entries() }))
}

/** The shell may deliver the payload of "start" bare or wrapped in an array. */
const startPayload = (values: unknown[]): Payload | undefined => {
  const payload = values.length === 1 ? values[0] : values
  return (Array.isArray(payload) && payload.length === 1 ? payload[0] : payload) as Payload | undefined
}
