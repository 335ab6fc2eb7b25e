import { setImmediate as yieldToEventLoop } from 'node:timers/promises'
import { proto, splitRecords } from '../../../ZIZidur'
import type { Logger } from '../../Types/logger'

/** Decoding blocks the event loop, so it yields after this many milliseconds. */
const YIELD_INTERVAL_MS = 10

/** The numbers of the protobuf fields that hold nearly all of a history. */
const CONVERSATIONS_IN_HISTORY = 2
const MESSAGES_IN_CONVERSATION = 2

/** Decodes a history chunk message by message. A malformed message or conversation is skipped. */
export async function decodeHistory(bytes: Uint8Array, logger?: Logger): Promise<proto.HistorySync> {
  let nextYield = performance.now() + YIELD_INTERVAL_MS
  let broken = 0

  async function decodeEach<T>(records: Uint8Array[], decode: (record: Uint8Array) => T | Promise<T>): Promise<T[]> {
    const decoded: T[] = []
    for (const record of records) {
      try {
        const result = decode(record)
        decoded.push(result instanceof Promise ? await result : result)
      } catch {
        broken++
      }
      if (performance.now() < nextYield) continue
      await yieldToEventLoop()
      nextYield = performance.now() + YIELD_INTERVAL_MS
    }
    return decoded
  }

  const { records, rest } = splitRecords(bytes, CONVERSATIONS_IN_HISTORY)
  const history = proto.HistorySync.decode(rest)
  history.conversations = await decodeEach(records, async record => {
    const { records, rest } = splitRecords(record, MESSAGES_IN_CONVERSATION)
    const conversation = proto.Conversation.decode(rest)
    conversation.messages = await decodeEach(records, message => proto.HistorySyncMsg.decode(message))
    return conversation
  })
  if (broken) logger?.warn({ broken }, 'passed over broken records in the history')
  return history
}
