/*
 * Tests that a bound wait resolves on an accepted payload and rejects on a closed connection, a
 * timeout or a destroyed emitter. `setUp` binds the wait to a plain Node emitter, and its
 * `listeners` counts the subscribers of both events, so zero after a wait has settled shows that
 * it cleaned up.
 */
import { EventEmitter } from 'node:events'
import { pino } from 'pino'
import { expect, test } from 'vitest'
import type { WAMessageKey } from '../../Types/message'
import { makeEventBuffer } from '../records/event-buffer'
import { bindWaitForEvent } from './connection-events'

const updateOf = (id: string) => [{ key: { id } as WAMessageKey }]
function setUp() {
  const ev = new EventEmitter()
  const wait = bindWaitForEvent(ev, 'messages.media-update')
  const listeners = () => ev.listenerCount('connection.update') + ev.listenerCount('messages.media-update')
  return { ev, wait, listeners }
}

test('a wait ends with the first payload that its check accepts, even after a check has thrown', async () => {
  const { ev, wait, listeners } = setUp()
  const seen: string[] = []
  const done = wait(async ([update]) => {
    const { id } = update!.key as { id: string }
    seen.push(id)
    if (id === 'broken') throw new Error('broken')
    return id === 'mine'
  })
  // `emit` does not await the checks, so all three payloads arrive before the wait can resolve and
  // unsubscribe.
  for (const id of ['other', 'broken', 'mine']) ev.emit('messages.media-update', updateOf(id))

  await done
  expect(seen).toEqual(['other', 'broken', 'mine'])
  expect(listeners()).toBe(0)
})

test.each([
  ['its error', { error: new Error('lost') }, { message: 'lost' }],
  ['428 when it has none', undefined, { message: 'Connection Closed', output: { statusCode: 428 } }],
])('a wait fails when the connection closes, with %s', async (_, lastDisconnect, expected) => {
  const { ev, wait, listeners } = setUp()
  const done = wait(async () => true)
  // An update other than 'close' must not settle the wait.
  ev.emit('connection.update', { connection: 'open' })
  ev.emit('connection.update', { connection: 'close', lastDisconnect })

  await expect(done).rejects.toMatchObject(expected)
  expect(listeners()).toBe(0)
})

test('a wait fails after its time limit, and at once on a destroyed emitter', async () => {
  const { wait, listeners } = setUp()
  await expect(wait(async () => true, 5)).rejects.toThrow('Timed Out')
  expect(listeners()).toBe(0)

  // A plain Node emitter has no `destroyed` signal, so this case needs a real event buffer.
  const ev = makeEventBuffer(pino({ level: 'silent' }))
  ev.destroy()
  await expect(bindWaitForEvent(ev, 'connection.update')(async () => true)).rejects.toThrow('Connection Closed')
})
