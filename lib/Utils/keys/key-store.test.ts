import { executionAsyncResource } from 'node:async_hooks'
import { setTimeout as sleep } from 'node:timers/promises'
import { pino } from 'pino'
import { afterEach, describe, expect, test, vi } from 'vitest'
import { seededRandom } from '../../../dev/random'
import type { SignalDataSet, SignalKeyStore } from '../../Types/auth'
import { addTransactionCapability, makeCacheableSignalKeyStore } from './key-store'

const random = seededRandom()

const logger = pino({ level: 'silent' })
const options = { maxCommitRetries: 10 }

/** An in-memory store keyed by "type id"; `beforeWrite` may delay a write or make it fail. */
function memoryStore(beforeWrite: (data: SignalDataSet, write: (share: number) => void) => unknown = () => {}) {
  const rows = new Map<string, unknown>()
  const reads: string[] = []
  const write = (data: SignalDataSet, share = 1) => {
    for (const [type, entries] of Object.entries(data)) {
      for (const [id, value] of Object.entries(entries)) {
        if (share < 1 && random.fraction() > share) continue
        if (value === null) rows.delete(`${type} ${id}`)
        else rows.set(`${type} ${id}`, value)
      }
    }
  }
  const store: SignalKeyStore = {
    async get(type, ids) {
      reads.push(...ids.map(id => `${type} ${id}`))
      await sleep(0)
      return Object.fromEntries(ids.map(id => [id, (rows.get(`${type} ${id}`) as never) ?? null]))
    },
    async set(data) {
      await beforeWrite(data, share => write(data, share))
      write(data)
    },
  }
  return { rows, reads, store }
}

test('random interleavings of transactions, failures and row locks lose no write and never deadlock', async () => {
  // Commits fail now and then, with a part of their entries written
  const { rows, store } = memoryStore(async (data, write) => {
    await sleep(random.fraction() * 2)
    if (data.session || random.fraction() > 0.2) return
    write(0.5)
    throw new Error('disk busy')
  })
  // Two sockets on one store; a transaction key may equal a type's name
  const sockets = [0, 1].map(() => addTransactionCapability(store, logger, { maxCommitRetries: 50 }))
  const keys = ['device-list', 'tctoken', 'group', 'session']
  const expected = new Map<string, number>()
  const count = (name: string) => expected.set(name, (expected.get(name) ?? 0) + 1)
  const { pick } = random

  const work = async () => {
    const socket = pick(sockets)
    const key = pick(keys)
    const owner = sockets.indexOf(socket)
    const changed: string[] = []
    const fails = random.fraction() < 0.1

    const increment = async (type: 'device-list' | 'tctoken') => {
      const id = `${owner} ${key} ${pick([1, 2, 3])}`
      const held = (await socket.get(type, [id]))[id] as unknown as number | undefined
      await socket.set({ [type]: { [id]: (held ?? 0) + 1 } })
      changed.push(`${type} ${id}`)
    }
    const ratchet = (id: string) =>
      socket.withRowLock('session', id, async () => {
        const held = (await socket.get('session', [id]))[id] as unknown as number | null
        await socket.set({ session: { [id]: ((held ?? 0) + 1) as never } })
        count(`session ${id}`)
      })

    await socket
      .transaction(async () => {
        await increment('device-list')
        await ratchet(pick(['a', 'b']))
        await socket.transaction(() => increment('tctoken'), pick(keys))
        await sleep(random.fraction() * 2)
        await increment('device-list')
        if (fails) throw new Error('no')
      }, key)
      .catch(error => expect(error.message).toBe('no'))
    if (!fails) changed.forEach(count)
  }
  await Promise.all(Array.from({ length: 400 }, work))

  expect(rows).toEqual(expected)
})

describe('a transaction', () => {
  test('sees its own writes and reads each entry once; others see them after the commit', async () => {
    const { rows, reads, store } = memoryStore()
    const keys = addTransactionCapability(store, logger, options)
    rows.set('device-list old', ['1'])

    await keys.transaction(async () => {
      expect(await keys.get('device-list', ['old', '__proto__', 'constructor'])).toEqual({ old: ['1'] })
      await keys.set({ 'device-list': { old: null, ['__proto__']: ['2'] } })
      const seen = await keys.get('device-list', ['old', '__proto__', 'constructor'])
      expect(Object.entries(seen)).toEqual([['__proto__', ['2']]])
      expect(rows).toEqual(new Map([['device-list old', ['1']]]))
    }, 'key')

    expect(reads).toHaveLength(3)
    expect(rows).toEqual(new Map([['device-list __proto__', ['2']]]))
  })

  test('keeps a write made while the store was reading the same entry', async () => {
    const { store } = memoryStore()
    const keys = addTransactionCapability(store, logger, options)
    vi.spyOn(store, 'get').mockImplementation(async () => {
      await keys.set({ 'device-list': { x: ['new'] } })
      return { x: ['old'] as never }
    })
    await keys.transaction(async () => {
      expect(await keys.get('device-list', ['x'])).toEqual({ x: ['new'] })
    }, 'key')
  })

  test.each(['session', 'sender-key'] as const)(
    'writes a %s through at once, reads it uncached, and keeps it after a rollback',
    async type => {
      const { rows, store } = memoryStore()
      const keys = addTransactionCapability(store, logger, options)
      const failing = keys.transaction(async () => {
        await keys.get(type, ['x'])
        await keys.set({ [type]: { x: Buffer.of(1) }, 'device-list': { x: ['1'] } })
        expect([...rows.keys()]).toEqual([`${type} x`])
        rows.set(`${type} x`, Buffer.of(2))
        expect(await keys.get(type, ['x'])).toEqual({ x: Buffer.of(2) })
        throw new Error('rolled back')
      }, 'key')
      await expect(failing).rejects.toThrow('rolled back')
      expect([...rows.keys()]).toEqual([`${type} x`])
    },
  )

  test('keeps the writes of a task that outlives it, even while the commit is being retried', async () => {
    let failures = 1
    const { rows, store } = memoryStore(() => {
      if (failures-- > 0) throw new Error('disk busy')
    })
    const keys = addTransactionCapability(store, logger, { maxCommitRetries: 2, delayBetweenTriesMs: 5 })
    let late: Promise<void> | undefined
    let detached: Promise<void> | undefined
    await keys.transaction(async () => {
      await keys.set({ 'device-list': { x: ['early'] } })
      detached = keys.outsideTransaction(async () => {
        expect(keys.isInTransaction()).toBe(false)
        await sleep(10)
        await keys.set({ 'device-list': { y: ['detached'] } })
      })
      late = sleep(1).then(() => keys.set({ 'device-list': { x: ['late'] } }))
    }, 'key')
    await Promise.all([late, detached])
    expect(Object.fromEntries(rows)).toEqual({ 'device-list x': ['late'], 'device-list y': ['detached'] })
  })
})

test('key stores share one AsyncLocalStorage', async () => {
  const { store } = memoryStore()
  const load = async () => {
    await addTransactionCapability(store, logger, options).transaction(async () => {}, 'a')
    return Object.getOwnPropertySymbols(executionAsyncResource()).length
  }
  expect(await load()).toBe(await load())
})

test('writes of one type reach the store in the order in which they were asked for, commits among them', async () => {
  const delays = [9, 6, 3]
  const written: unknown[] = []
  const { store } = memoryStore(async data => {
    await sleep(delays.shift())
    written.push(data['device-list']?.x?.[0])
  })
  const keys = addTransactionCapability(store, logger, options)
  const set = (value: string) => keys.set({ 'device-list': { x: [value] } })
  await Promise.all([set('1'), keys.transaction(() => set('2'), 'key'), sleep(1).then(() => set('3'))])
  expect(written).toEqual(['1', '2', '3'])
})

test('writes of one session keep their order, and hold up no other session', async () => {
  let release = () => {}
  const slowDisk = new Promise<void>(resolve => {
    release = resolve
  })
  const { rows, store } = memoryStore(data => data.session?.x === null && slowDisk)
  const keys = addTransactionCapability(store, logger, options)
  const both = Promise.all([keys.set({ session: { x: null } }), keys.set({ session: { x: Buffer.of(1) } })])
  await keys.set({ session: { y: Buffer.of(2) } })
  release()
  await both
  expect(Object.fromEntries(rows)).toEqual({ 'session x': Buffer.of(1), 'session y': Buffer.of(2) })
})

describe('a commit that fails every time', () => {
  afterEach(() => vi.useRealTimers())

  test.each([
    ['gives up after its last attempt', undefined, 10, 27_000],
    ['gives up when its socket ends', 7_000, 3, 7_000],
  ])('%s', async (_name, endAfter, attempts, duration) => {
    vi.useFakeTimers()
    const { store } = memoryStore()
    const set = vi.spyOn(store, 'set').mockRejectedValue(new Error('disk full'))
    const ended = new AbortController()
    if (endAfter) setTimeout(() => ended.abort(), endAfter)
    const settings = { maxCommitRetries: 10, delayBetweenTriesMs: 3000 }
    const keys = addTransactionCapability(store, logger, settings, ended.signal)

    const start = Date.now()
    const transaction = keys.transaction(() => keys.set({ 'device-list': { x: ['1'] } }), 'key')
    const outcome = transaction.catch(error => [error.message, Date.now() - start])
    await vi.runAllTimersAsync()
    expect(await outcome).toEqual(['disk full', duration])
    expect(set).toHaveBeenCalledTimes(attempts)
  })
})

test('only pre-keys that exist are deleted', async () => {
  const { rows, store } = memoryStore()
  const warn = vi.fn()
  const keys = addTransactionCapability(store, Object.assign(pino({ level: 'silent' }), { warn }), options)
  const pair = { private: Buffer.alloc(32), public: Buffer.alloc(32) }

  // Not awaited in turn: the deletion must find a key whose write was still pending when it was called
  await Promise.all([
    keys.set({ 'pre-key': { 1: pair, 2: pair, 3: pair, 4: pair } }),
    keys.set({ 'pre-key': { 1: null, 9: null } }),
  ])
  await keys.transaction(async () => {
    await keys.get('pre-key', ['2', '8'])
    await keys.set({ 'pre-key': { 2: null, 3: null, 8: null } })
  }, 'key')

  expect([...rows.keys()]).toEqual(['pre-key 3', 'pre-key 4'])
  expect(warn.mock.calls.flat()).toEqual([
    'Skipping deletion of non-existent pre-key: 9',
    'Skipping deletion of non-existent pre-key in transaction: 3',
    'Skipping deletion of non-existent pre-key in transaction: 8',
  ])
})

test('the cache serves known entries and deletions, and looks up missing entries each time', async () => {
  const { rows, reads, store } = memoryStore()
  const cached = makeCacheableSignalKeyStore(store, logger)
  rows.set('device-list old', ['1'])

  await cached.set({ 'device-list': { gone: null, new: ['2'] } })
  for (let round = 0; round < 2; round++) {
    const found = await cached.get('device-list', ['old', 'new', 'gone', 'missing'])
    expect(found).toEqual({ old: ['1'], new: ['2'], gone: null })
  }
  expect(reads).toEqual(['device-list old', 'device-list missing', 'device-list missing'])

  await cached.clear?.()
  expect(await cached.get('device-list', ['gone'])).toEqual({})
})

test('the cache serves no value that the store has failed to write', async () => {
  const { store } = memoryStore()
  const cached = makeCacheableSignalKeyStore(store, logger)
  await cached.set({ 'device-list': { x: ['old'] } })
  vi.spyOn(store, 'set').mockRejectedValueOnce(new Error('disk full'))
  await expect(cached.set({ 'device-list': { x: ['new'] } })).rejects.toThrow('disk full')
  expect(await cached.get('device-list', ['x'])).toEqual({ x: ['old'] })
})
