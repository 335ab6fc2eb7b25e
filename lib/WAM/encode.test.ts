import { expect, test } from 'vitest'
import { BinaryInfo, type WAMEventData, type WAMValue } from './binary-info'
import { encodeWAM } from './encode'

const hex = (bytes: Uint8Array) => Buffer.from(bytes).toString('hex')
/** The records of one event, without the buffer's header. */
const records = (name: string, { props = {}, globals = {} }: Partial<WAMEventData>) =>
  hex(encodeWAM(new BinaryInfo({ events: [{ [name]: { props, globals } }] })).subarray(8))

test('a buffer is its header, then for each event its globals, the event and its fields', () => {
  const info = new BinaryInfo({
    sequence: 258,
    events: [
      {
        WamDroppedEvent: {
          props: { droppedEventCode: 7, droppedEventCount: 300, isFromWamsys: true },
          globals: { appVersion: '2.3000', beaconSessionId: null },
        },
      },
      { WebcEmojiOpen: { props: {}, globals: {} } },
    ],
  })

  const pieces = [
    '57414d0501010200',
    '801106322e33303030',
    '086148',
    '390611ff',
    '320107',
    '42022c01',
    '2603',
    '3d8e04ff',
  ]
  expect(hex(encodeWAM(info))).toBe(pieces.join(''))
  expect(info.buffer.map(hex)).toEqual(pieces)
  expect(hex(encodeWAM(info)), 'encoding again gives the same').toBe(pieces.join(''))
})

const values: [value: WAMValue, expected: string, name?: string][] = [
  [0, '10'],
  [-0, '10', '-0'],
  [false, '10'],
  [1, '20'],
  [-128, '30 80'],
  [128, '40 8000'],
  [-129, '40 7fff'],
  [32768, '50 00800000'],
  [-2147483648, '50 00000080'],
  [2147483648, '70 000000000000e041'],
  [1.5, '70 000000000000f83f'],
  [Number.POSITIVE_INFINITY, '70 000000000000f07f'],
  ['', '80 00', 'an empty string'],
  ['é'.repeat(100), `80 c8${'c3a9'.repeat(100)}`, '200 bytes of text'],
  ['a'.repeat(256), `90 0001${'61'.repeat(256)}`, '256 bytes of text'],
  ['a'.repeat(65536), `a0 00000100${'61'.repeat(65536)}`, '65,536 bytes of text'],
]
for (const [value, expected, name = `${value}`] of values)
  test(`encodes ${name} in the smallest form that holds it`, () => {
    const [flags, bytes = ''] = expected.split(' ')
    // "appVersion" has the id 17; the event record behind it stays the same
    expect(records('WebcEmojiOpen', { globals: { appVersion: value } })).toBe(`${flags}11${bytes}3d8e04ff`)
  })

test.each<[string, string, string, Partial<WAMEventData>]>([
  ['a field without a value', 'missing', 'WamDroppedEvent', { props: { droppedEventCode: null } }],
  ['a global without a value', 'missing', 'WamDroppedEvent', { globals: { mcc: undefined as unknown as null } }],
  ['an unknown field', 'unknown field', 'WamDroppedEvent', { props: { constructor: 1 } }],
  ['an unknown global', 'unknown global', 'WamDroppedEvent', { globals: { nothing: 1 } }],
  ['an unknown event', 'unknown metrics event', 'Nothing', {}],
])('refuses to encode %s', (_, message, name, data) => {
  expect(() => records(name, data)).toThrow(message)
})
