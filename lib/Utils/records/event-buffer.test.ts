/*
 * Pins down how the event buffer merges, holds back and delivers events. Each test gets a fresh
 * emitter under fake timers, and a `process` listener gathers in `delivered` the event maps it
 * hands out, one per flush or per event that is not held back. The usual course is `buffer()`,
 * some emissions, `flush()`, and then a comparison of `delivered` with the expected maps. The
 * helpers at the top build the emissions as pairs of event and payload, so that whole sequences
 * can be written as tables.
 */
import { pino } from 'pino'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { proto } from '../../../ZIZidur'
import type { BufferedEvents, ZodadezEventMap } from '../../Types/events'
import type { WAMessage } from '../../Types/message'
import { type EventBuffer, makeEventBuffer } from './event-buffer'

type EventMap = Partial<ZodadezEventMap>
/**
 * A union with one pair per event, so a payload type-checks only next to its own event name. A
 * plain pair of the two unions would let them be mixed.
 */
type Emission = { [E in keyof ZodadezEventMap]: [event: E, payload: ZodadezEventMap[E]] }[keyof ZodadezEventMap]

let ev: EventBuffer
let delivered: EventMap[]
beforeEach(() => {
  // Comes before the emitter is made, so that the timers it sets obey the test's clock and the 30
  // s limit passes without waiting.
  vi.useFakeTimers()
  ev = makeEventBuffer(pino({ level: 'silent' }))
  delivered = []
  ev.process(events => {
    delivered.push(events)
  })
})
afterEach(() => vi.useRealTimers())

const emit = ([event, payload]: Emission) => ev.emit(event, payload)

/**
 * `more` is spread last and replaces whole fields: a `message` or `key` given there is not merged
 * with the default one.
 */
const message = (id: string, more: Partial<WAMessage> = {}): WAMessage => ({
  key: { remoteJid: 'chat', id, fromMe: false },
  message: { conversation: id },
  ...more,
})
const history = (more: Partial<ZodadezEventMap['messaging-history.set']>): Emission => [
  'messaging-history.set',
  { chats: [], contacts: [], messages: [], ...more },
]
const chatAsUnread = (unreadCount: number | null) => ({ id: 'c', unreadCount })
/**
 * Group, id and `fromMe` are the same for everybody, so two such keys differ only in the
 * participant. That lets mallory name the very message that alice wrote.
 */
const inGroup = (participant: string) => ({ remoteJid: 'g@g.us', id: '1', fromMe: false, participant })
const editBy = (participant: string): Emission => [
  'messages.update',
  [{ key: inGroup(participant), update: { message: { editedMessage: { message: { conversation: 'new' } } } } }],
]
/**
 * The update brings a key of its own, with the id "revocation". Copying the update's fields
 * blindly into the message would give the message that id, and later updates would no longer find
 * it.
 */
const revocationOf = (key: WAMessage['key']) => ({
  key,
  update: { message: null, messageStubType: 1, key: { ...key, id: 'revocation' } },
})
const revokeBy = (participant: string): Emission => ['messages.update', [revocationOf(inGroup(participant))]]
/**
 * The guest stands only in the key of the response. The update built from it is addressed to the
 * event message, so answers of different guests meet under one message key.
 */
const answersOf = (...guests: string[]) => ({
  eventResponses: guests.map(remoteJid => ({ eventResponseMessageKey: { remoteJid } })),
})
const answerBy = (guest: string, id: string): Emission => [
  'messages.update',
  [{ key: message(id).key, update: answersOf(guest) }],
]

describe('merging buffered events', () => {
  // Each row gives a name, the emissions in order and the single map that one flush must deliver.
  // For unread counts, 2 and 1 add up to 3, while -1 is a mark and replaces the 5. In the row
  // about reading, the chat's count of 1 is used up by message 1, so the chat update is left with
  // its id alone.
  test.each<[string, Emission[], EventMap]>([
    [
      'unread counts add up',
      [
        ['chats.upsert', [chatAsUnread(2)]],
        ['chats.update', [chatAsUnread(1)]],
      ],
      { 'chats.upsert': [chatAsUnread(3)] },
    ],
    [
      'marking a chat as unread replaces its unread count, and null clears the mark',
      [
        ['chats.upsert', [chatAsUnread(5), { id: 'd', unreadCount: -1 }]],
        ['chats.update', [chatAsUnread(-1), { id: 'd', unreadCount: null }]],
      ],
      { 'chats.upsert': [chatAsUnread(-1), { id: 'd', unreadCount: undefined }] },
    ],
    [
      'a chat upsert absorbs an earlier update',
      [
        ['chats.update', [{ id: 'c', name: 'M', unreadCount: 2, archived: true }]],
        ['chats.upsert', [{ id: 'c', name: 'N', unreadCount: 1 }]],
      ],
      { 'chats.upsert': [{ id: 'c', name: 'N', unreadCount: 3, archived: true }] },
    ],
    [
      'deleting a chat drops its upsert, and a later update cancels the delete',
      [
        ['chats.upsert', [{ id: 'c' }, { id: 'd' }]],
        ['chats.delete', ['c', 'd']],
        ['chats.update', [{ id: 'd', archived: true }]],
      ],
      { 'chats.update': [{ id: 'd', archived: true }], 'chats.delete': ['c'] },
    ],
    [
      'a message that is read while buffered does not count as unread',
      [
        ['messages.upsert', { messages: [message('1'), message('2', { messageStubType: 1 })], type: 'notify' }],
        ['chats.update', [{ id: 'chat', unreadCount: 1 }]],
        ['messages.update', ['1', '2'].map(id => ({ key: message(id).key, update: { status: 4 } }))],
      ],
      {
        'chats.update': [{ id: 'chat' }],
        'messages.upsert': {
          messages: [message('1', { status: 4 }), message('2', { messageStubType: 1, status: 4 })],
          type: 'notify',
        },
      },
    ],
    [
      'a message upsert absorbs an earlier update, and a duplicate keeps the first timestamp',
      [
        ['messages.update', [{ key: message('1').key, update: { status: 3 } }]],
        ['messages.upsert', { messages: [message('1', { messageTimestamp: 5 })], type: 'append' }],
        ['messages.upsert', { messages: [message('1', { messageTimestamp: 9, pushName: 'P' })], type: 'append' }],
      ],
      { 'messages.upsert': { messages: [message('1', { messageTimestamp: 5, pushName: 'P' })], type: 'append' } },
    ],
    [
      'an edit is merged only into a message of the same author, whichever comes first',
      [
        editBy('mallory'),
        editBy('alice'),
        ['messages.upsert', { messages: [message('1', { key: inGroup('alice') })], type: 'notify' }],
        editBy('mallory'),
      ],
      {
        'messages.upsert': {
          messages: [{ key: inGroup('alice'), message: { editedMessage: { message: { conversation: 'new' } } } }],
          type: 'notify',
        },
        'messages.update': editBy('mallory')[1] as ZodadezEventMap['messages.update'],
      },
    ],
    [
      'a revoke by somebody else is not merged into the message, but emitted by itself',
      [
        revokeBy('mallory'),
        ['messages.upsert', { messages: [message('1', { key: inGroup('alice') })], type: 'append' }],
        revokeBy('admin'),
      ],
      {
        'messages.upsert': { messages: [message('1', { key: inGroup('alice') })], type: 'append' },
        'messages.update': ['mallory', 'admin'].flatMap(
          name => revokeBy(name)[1] as ZodadezEventMap['messages.update'],
        ),
      },
    ],
    [
      'a revoked message keeps its own key, whichever comes first',
      [
        ['messages.update', [revocationOf(message('1').key)]],
        ['messages.upsert', { messages: [message('1'), message('2')], type: 'append' }],
        ['messages.update', [revocationOf(message('2').key)]],
      ],
      {
        'messages.upsert': {
          messages: ['1', '2'].map(id => message(id, { message: null, messageStubType: 1 })),
          type: 'append',
        },
      },
    ],
    [
      'deleting a message drops its upsert and its updates',
      [
        ['messages.upsert', { messages: [message('1'), message('2')], type: 'notify' }],
        ['messages.update', ['1', '3'].map(id => ({ key: message(id).key, update: { status: 4 } }))],
        ['messages.delete', { keys: [message('1').key] }],
        ['messages.delete', { keys: [message('3').key, message('1').key] }],
      ],
      {
        'messages.upsert': { messages: [message('2')], type: 'notify' },
        'messages.delete': { keys: [message('1').key, message('3').key] },
      },
    ],
    [
      'only the last reaction of an author is kept, in the buffered message or by itself',
      [
        ['messages.upsert', { messages: [message('1')], type: 'notify' }],
        ...['1', '1', '2'].map(
          (id, index): Emission => [
            'messages.reaction',
            [{ key: message(id).key, reaction: { key: { remoteJid: 'guest' }, text: `${index}` } }],
          ],
        ),
      ],
      {
        'messages.upsert': {
          messages: [message('1', { reactions: [{ key: { remoteJid: 'guest' }, text: '1' }] })],
          type: 'notify',
        },
        'messages.reaction': [{ key: message('2').key, reaction: { key: { remoteJid: 'guest' }, text: '2' } }],
      },
    ],
    [
      'the event responses of all guests are kept, in the buffered message or in one update',
      [
        answerBy('ann', '1'),
        answerBy('ann', '2'),
        answerBy('bob', '1'),
        ['messages.upsert', { messages: [message('1')], type: 'append' }],
        answerBy('eve', '1'),
        answerBy('bob', '2'),
      ],
      {
        'messages.upsert': { messages: [message('1', answersOf('ann', 'bob', 'eve'))], type: 'append' },
        'messages.update': [{ key: message('2').key, update: answersOf('ann', 'bob') }],
      },
    ],
    [
      'receipts of one user for a message are merged',
      [
        ['message-receipt.update', [{ key: message('1').key, receipt: { userJid: 'a', receiptTimestamp: 1 } }]],
        ['message-receipt.update', [{ key: message('1').key, receipt: { userJid: 'a', readTimestamp: 2 } }]],
      ],
      {
        'message-receipt.update': [
          { key: message('1').key, receipt: { userJid: 'a', receiptTimestamp: 1, readTimestamp: 2 } },
        ],
      },
    ],
    [
      'contacts and groups gather their fields',
      [
        ['contacts.update', [{ id: 'x', notify: 'P', name: 'old' }]],
        ['contacts.upsert', [{ id: 'x', name: 'N' }]],
        ['groups.update', [{ id: 'g', subject: 'S' }]],
        ['groups.update', [{ id: 'g', announce: true }]],
      ],
      {
        'contacts.upsert': [{ id: 'x', name: 'N', notify: 'P' }],
        'groups.update': [{ id: 'g', subject: 'S', announce: true }],
      },
    ],
  ])('%s', (_name, emissions, expected) => {
    ev.buffer()
    emissions.forEach(emit)
    // True says that there was something to flush.
    expect(ev.flush()).toBe(true)
    // `toEqual` treats a field that is undefined like one that is absent, so the rows do not tell
    // a removed `unreadCount` from an undefined one.
    expect(delivered).toEqual([expected])
    // `toEqual` ignores the order of keys, so the order of the events within the map is compared
    // separately. The expected maps must therefore list their events in the order of delivery,
    // which need not be that of emission.
    expect(Object.keys(delivered[0] ?? {})).toEqual(Object.keys(expected))
  })

  test('repeated history is emitted once, but a contact is emitted again if it now has a name', () => {
    // A function, so that each emission gets new objects and nothing that was changed while
    // buffered can leak into a later chunk.
    const chunk = () => history({ chats: [{ id: 'c' }], contacts: [{ id: 'x' }], messages: [message('1')] })
    const former = (...users: string[]) => [{ groupJid: 'g', pastParticipants: users.map(userJid => ({ userJid })) }]
    for (const emission of [
      chunk(),
      history({ pastParticipants: former('a', 'b'), isLatest: true, progress: 10 }),
      history({ pastParticipants: former('b', 'c'), progress: 20 }),
    ]) {
      // Called before each of the three chunks, but the one `flush()` after the loop delivers them
      // all together: repeated calls go on with the same buffer.
      ev.buffer()
      emit(emission)
    }
    ev.flush()
    ev.buffer()
    emit(chunk())
    // Contact x was emitted without any name at first, so this one with `notify` counts as news,
    // whereas the repeated chunk before it adds nothing.
    emit(history({ contacts: [{ id: 'x', notify: 'X' }] }))
    ev.flush()

    // The former participants a, b and b, c join to a, b, c without a second b. `progress` takes
    // the last value, 20, and `isLatest` stays true although the third chunk does not mention it.
    // `toMatchObject` allows additional fields but compares the length of arrays, so the empty
    // lists do prove that nothing was repeated.
    expect(delivered.map(events => events['messaging-history.set'])).toMatchObject([
      {
        chats: [{ id: 'c' }],
        contacts: [{ id: 'x' }],
        messages: [{ key: { id: '1' } }],
        pastParticipants: former('a', 'b', 'c'),
        isLatest: true,
        progress: 20,
      },
      { chats: [], contacts: [{ id: 'x', notify: 'X' }], messages: [] },
    ])
  })

  test('on-demand history emits known messages again, but does not overwrite a buffered one that was edited', () => {
    const { ON_DEMAND } = proto.HistorySync.HistorySyncType
    const chunk = () =>
      history({
        syncType: ON_DEMAND,
        chats: [{ id: 'c' }],
        contacts: [{ id: 'x', name: 'X' }],
        messages: [message('1')],
      })
    const edit = { message: { editedMessage: { message: { conversation: 'new' } } } }
    // The first round makes the chat, contact and message known. In the second round the chunk
    // arrives both before and after the edit, so the unedited copy that comes last has the chance
    // to overwrite the edited message.
    for (const emissions of [
      [chunk()],
      [chunk(), ['messages.update', [{ key: message('1').key, update: edit }]] satisfies Emission, chunk()],
    ]) {
      ev.buffer()
      emissions.forEach(emit)
      ev.flush()
    }
    // Only the message comes a second time; the chat and the contact stay filtered out as already
    // known. The message appears once, with the edited content.
    expect(delivered).toMatchObject([
      { 'messaging-history.set': { chats: [{ id: 'c' }], contacts: [{ id: 'x' }], messages: [message('1')] } },
      { 'messaging-history.set': { chats: [], contacts: [], messages: [message('1', edit)] } },
    ])
  })

  test('an update whose condition can not be decided yet waits for its chat, across flushes', () => {
    ev.buffer()
    for (const id of ['yes', 'no']) {
      // A condition has three outcomes: true applies the update, false drops it, and undefined
      // keeps it waiting. Here it is undefined until the chat's upsert is buffered, then true for
      // "yes" and false for "no".
      const conditional = (held: { chatUpserts: Map<string, unknown> }) =>
        held.chatUpserts.has(id) ? id === 'yes' : undefined
      ev.emit('chats.update', [{ id, archived: true, conditional }])
    }
    // Nothing can be decided yet, so this flush delivers no map, and the updates must survive it
    // for the next round.
    ev.flush()
    ev.buffer()
    ev.emit('chats.upsert', [{ id: 'yes' }, { id: 'no' }])
    ev.flush()
    // The single map shows both outcomes: "yes" has the archived flag merged into its upsert, and
    // "no" arrives without it.
    expect(delivered).toEqual([{ 'chats.upsert': [{ id: 'yes', archived: true }, { id: 'no' }] }])
  })

  test('each conditional update of a chat is decided by its own condition, and unconditional ones do not wait', () => {
    // Looks for the chat in the buffered history, where the test before looked among the upserts.
    // The condition stays undefined until the history with chat c arrives.
    const whenInHistory = (holds: boolean) => (held: BufferedEvents) =>
      held.historySets.chats.has('c') ? holds : undefined
    ev.buffer()
    ev.emit('chats.update', [{ id: 'c', name: 'before' }])
    // Four updates of one chat wait side by side. Were they merged into one, a single condition
    // would decide for all the fields, and the -1 would be applied or the pin lost.
    ev.emit('chats.update', [
      { id: 'c', pinned: 5, conditional: whenInHistory(true) },
      { id: 'c', unreadCount: -1, conditional: whenInHistory(false) },
      { id: 'c', muteEndTime: 9, conditional: whenInHistory(true) },
      { id: 'c', archived: true, conditional: whenInHistory(true) },
    ])
    // Emitted after the waiting `archived: true` and without a condition, so it is the newer word
    // on that field.
    ev.emit('chats.update', [{ id: 'c', archived: false }])
    ev.flush()
    // The unconditional updates from before and after the waiting ones are merged and delivered at
    // once.
    expect(delivered).toEqual([{ 'chats.update': [{ id: 'c', name: 'before', archived: false }] }])

    ev.buffer()
    emit(history({ chats: [{ id: 'c' }] }))
    ev.flush()
    // The pin and the mute are applied, and the -1 is dropped by its false condition. The waiting
    // `archived: true` is missing although its condition holds, because the later `archived:
    // false` has overruled it; applying it now would undo the newer state.
    expect(delivered[1]?.['messaging-history.set']?.chats).toEqual([{ id: 'c', pinned: 5, muteEndTime: 9 }])
  })
})

describe('buffering', () => {
  const update = (id: string): ZodadezEventMap['chats.update'] => [{ id }]

  test('buffers only events that can be merged, and message upserts of one type at a time', () => {
    ev.buffer()
    // A second call does not nest: the first `flush()` below ends the buffering, and the next one
    // returns false.
    ev.buffer()
    ev.emit('chats.update', update('held'))
    ev.emit('connection.update', { connection: 'open' })
    ev.emit('messages.upsert', { messages: [message('1')], type: 'notify' })
    // An upsert event has one `type` for all its messages, so a batch of "append" can not join the
    // held "notify" one. The held batch is delivered first, which keeps the messages in order, and
    // the new one takes its place in the buffer.
    ev.emit('messages.upsert', { messages: [message('2')], type: 'append' })
    // The connection update passes straight through, and the chat update stays held even when the
    // "notify" batch goes out.
    expect(delivered.map(events => Object.keys(events))).toEqual([['connection.update'], ['messages.upsert']])
    expect([ev.flush(), ev.flush()]).toEqual([true, false])
    expect(delivered[2]).toEqual({
      'chats.update': update('held'),
      'messages.upsert': { messages: [message('2')], type: 'append' },
    })
  })

  test('flushes 100 ms after the last buffered function, or 30 s after a buffer() without flush()', async () => {
    // Each call emits before it waits, so both events are buffered at time 0 and only the end of
    // the calls differs.
    const call = ev.createBufferedFunction(async (id: string, ms: number) => {
      ev.emit('chats.update', update(id))
      await new Promise(resolve => setTimeout(resolve, ms))
      if (id === 'b') throw new Error('no')
    })
    // `allSettled` takes up both promises at once, so the rejection of b at 50 ms does not go
    // unhandled while the clock is moved.
    const calls = Promise.allSettled([call('a', 10), call('b', 50)])
    // The longer call ends at 50 ms and the flush follows 100 ms later, at 150. At 149 nothing may
    // be out, which also shows that the end of a at 10 ms did not cause a flush at 110.
    await vi.advanceTimersByTimeAsync(149)
    expect(delivered).toEqual([])
    await vi.advanceTimersByTimeAsync(1)
    expect(delivered).toEqual([{ 'chats.update': [{ id: 'a' }, { id: 'b' }] }])
    // The failure of b reaches its own caller, but the event it had emitted is delivered all the
    // same.
    expect(await calls).toMatchObject([{ status: 'fulfilled' }, { status: 'rejected', reason: new Error('no') }])

    ev.buffer()
    // This call ends almost at once, yet its 100 ms do not lead to a flush, because the explicit
    // `buffer()` before it is still open.
    void call('c', 0)
    await vi.advanceTimersByTimeAsync(29_999)
    // Called 1 ms before the limit, and it must not extend it: the 30 s count from the first
    // `buffer()`, so the next millisecond flushes.
    ev.buffer()
    expect(delivered).toHaveLength(1)
    await vi.advanceTimersByTimeAsync(1)
    expect(delivered).toHaveLength(2)
    // Neither the limit nor the delay of a buffered function may leave a timer behind.
    expect(vi.getTimerCount()).toBe(0)
  })

  test('a listener that throws or emits costs nobody an event, and the first failure reaches the caller', () => {
    const calls: string[] = []
    // Buffers and emits in the middle of a flush, then throws. The new event must go into the next
    // buffer and not be lost with the one being delivered.
    ev.on('chats.update', () => {
      ev.buffer()
      ev.emit('chats.delete', ['x'])
      throw new Error('first')
    })
    ev.on('chats.update', () => calls.push('second listener'))
    ev.on('groups.update', () => {
      calls.push('next event')
      throw new Error('second')
    })
    ev.buffer()
    // Emitted before the chat update but delivered after it, so the listener that throws "first"
    // does run first.
    ev.emit('groups.update', [{ id: 'g' }])
    ev.emit('chats.update', update('c'))
    // Both failing listeners run, but a call can throw only one error, and that is the earliest.
    expect(() => ev.flush()).toThrow('first')
    expect(calls).toEqual(['second listener', 'next event'])
    // Delivers the `chats.delete` that the listener emitted during the first flush.
    ev.flush()
    expect(delivered.map(events => Object.keys(events))).toEqual([['chats.update', 'groups.update'], ['chats.delete']])
  })

  test('logs the rejection of an async listener, for buffered and unbuffered events', async () => {
    const logged: string[] = []
    // Replaces the emitter of `beforeEach`, whose logger is silent. Pino writes one JSON line per
    // entry, and the error is expected under `err`.
    ev = makeEventBuffer(pino({}, { write: line => logged.push(JSON.parse(line).err.message) }))
    // An async listener does not throw but returns a rejected promise, so neither `emit` nor
    // `flush` can pass the failure to its caller. Without a handler it would become an unhandled
    // rejection.
    ev.on('chats.update', async ([chat]) => {
      throw new Error(`${chat?.id}`)
    })
    ev.emit('chats.update', update('at once'))
    ev.buffer()
    ev.emit('chats.update', update('held back'))
    ev.flush()
    // Gives the rejection handlers their turn; they run only after the current synchronous code.
    await vi.advanceTimersByTimeAsync(0)
    expect(logged).toEqual(['at once', 'held back'])
  })

  test('a destroyed emitter emits nothing and refuses listeners', () => {
    const listener = vi.fn()
    ev.on('connection.update', listener)
    // Starts a buffer with an event in it, so that `destroy()` has both held data and a pending
    // time limit to dispose of.
    ev.buffer()
    ev.emit('chats.update', update('c'))
    ev.destroy()
    expect(ev.emit('connection.update', { connection: 'open' })).toBe(false)
    expect(() => ev.on('connection.update', listener)).toThrow('Connection Closed')
    // After `destroy()` this must start nothing: the flush returns false and no timer is counted.
    ev.buffer()
    expect([ev.flush(), listener.mock.calls, delivered, vi.getTimerCount()]).toEqual([false, [], [], 0])
  })
})

test('buffering one more upsert does not iterate over the buffered ones', () => {
  ev.buffer()
  // Map iterators share one prototype, so the spy counts the steps of every loop over a map's
  // entries, keys or values, wherever it runs.
  const steps = vi.spyOn(Object.getPrototypeOf(new Map().values()), 'next')
  for (let at = 0; at < 200; at++) ev.emit('messages.upsert', { messages: [message(`${at}`)], type: 'append' })
  // Read before the spy is restored, since restoring can also clear the recorded calls.
  const count = steps.mock.calls.length
  steps.mockRestore()
  // Allows one step per emission on average. Walking through the buffered messages at each upsert
  // would take 0 + 1 + ... + 199 = 19,900 steps, so the cost would grow with the square of the
  // number of messages.
  expect(count).toBeLessThanOrEqual(200)
})
