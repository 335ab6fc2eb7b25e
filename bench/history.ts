import { randomBytes } from 'node:crypto'
import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'
import { deflateSync, inflateSync } from 'node:zlib'
import { processMessage } from '../lib/Utils/processing/process-message'
import { scriptedContext } from '../lib/Utils/processing/test-context'
import { makeEventBuffer } from '../lib/Utils/records/event-buffer'
import { proto } from '../ZIZidur'
import { longestStall, type Measurement, timeRatio } from './measure'

const TURNS = 15

setFlagsFromString('--expose-gc')
/** Gives each sample the same heap: a run that happens to escape garbage collection takes half the time. */
const collectGarbage: () => void = runInNewContext('gc')

/** Processing a history chunk of 10,000 messages, against only inflating and decoding it. Nothing is stored. */
export default async function measureHistory(): Promise<Measurement[]> {
  const measurements: Measurement[] = []
  for (const [name, chats] of [
    ['100 chats', 100],
    ['one chat', 1],
  ] as const) {
    const chunk = deflateSync(proto.HistorySync.encode(makeHistory(chats, 10_000 / chats)).finish())
    const ratio = await timeRatio(
      () => receive(chunk),
      () => proto.HistorySync.decode(inflateSync(chunk)),
      TURNS,
      collectGarbage,
    )
    measurements.push({ name: `10,000 messages in ${name}`, value: ratio, limit: 3 })
    measurements.push(await longestStall(() => receive(chunk)))
  }
  return measurements
}

async function receive(initialHistBootstrapInlinePayload: Uint8Array): Promise<void> {
  const { context } = scriptedContext()
  const ev = makeEventBuffer(context.logger)
  let messages = 0
  ev.on('messaging-history.set', history => (messages += history.messages.length))
  ev.buffer()
  const message = {
    protocolMessage: {
      type: proto.Message.ProtocolMessage.Type.HISTORY_SYNC_NOTIFICATION,
      historySyncNotification: { initialHistBootstrapInlinePayload },
    },
  }
  await processMessage(
    { key: { remoteJid: '100@s.whatsapp.net', fromMe: true, id: 'history' }, message },
    { ...context, ev },
  )
  ev.flush()
  if (messages !== 10_000) throw new Error(`${messages} messages have arrived`)
}

function makeHistory(chats: number, messagesEach: number): proto.HistorySync {
  const { RECENT } = proto.HistorySync.HistorySyncType
  const conversations = Array.from({ length: chats }, (_, chat): proto.Conversation => {
    const id = `49170${1_000_000 + chat}@s.whatsapp.net`
    const messages = Array.from({ length: messagesEach }, (_, index) => ({ message: makeMessage(id, index) }))
    return { id, name: `Guest ${chat}`, lidJid: `7${1_000_000 + chat}@lid`, messages }
  })
  return { syncType: RECENT, conversations }
}

/** Every tenth is a picture with its thumbnail. */
const makeMessage = (remoteJid: string, index: number): proto.WebMessageInfo => ({
  key: { remoteJid, fromMe: index % 2 === 0, id: `3EB0${randomBytes(9).toString('hex')}` },
  messageTimestamp: 1_700_000_000 + index,
  status: proto.WebMessageInfo.Status.READ,
  message:
    index % 10 === 0
      ? {
          imageMessage: {
            mimetype: 'image/jpeg',
            directPath: '/v/t62.7118-24/31415926_535897932_n.enc?ccb=11-4&oh=01_Q5AaIE&oe=66F0A1B2',
            mediaKey: randomBytes(32),
            fileSha256: randomBytes(32),
            jpegThumbnail: randomBytes(1000),
          },
        }
      : {
          extendedTextMessage: { text: `Message number ${index} of this chat`, contextInfo: { expiration: 86_400 } },
          messageContextInfo: { messageSecret: randomBytes(32) },
        },
})
