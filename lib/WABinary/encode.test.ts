import { expect, test } from 'vitest'
import { DOUBLE_BYTE_TOKENS, SINGLE_BYTE_TOKENS, TOKEN_MAP } from './constants'
import { decodeBinaryNode } from './decode'
import { encodeBinaryNode } from './encode'
import type { BinaryNode } from './types'

const iq = (rest: Partial<BinaryNode> = {}): BinaryNode => ({ tag: 'iq', attrs: {}, ...rest })
const ascii = (text: string) => [...Buffer.from(text)]

test.each<[string, BinaryNode, number[]]>([
  ['a tag alone', iq(), [248, 1, 25]],
  ['an attribute', iq({ attrs: { type: 'get' } }), [248, 3, 25, 4, 41]],
  ['an empty list', iq({ content: [] }), [248, 2, 25, 0]],
  ['a child', iq({ content: [{ tag: 'ping', attrs: {} }] }), [248, 2, 25, 248, 1, 248, 1, 86]],
  [
    '300 children',
    iq({ content: Array(300).fill(iq()) }),
    [248, 2, 25, 249, 1, 44, ...Array(300).fill([248, 1, 25]).flat()],
  ],
  ['no bytes', iq({ content: Buffer.alloc(0) }), [248, 2, 25, 252, 0]],
  ['256 bytes', iq({ content: Buffer.alloc(256, 7) }), [248, 2, 25, 253, 0, 1, 0, ...Array(256).fill(7)]],
])('writes and reads a node with %s', async (_, node, bytes) => {
  expect([...encodeBinaryNode(node)]).toEqual([0, ...bytes])
  expect(await decodeBinaryNode(Uint8Array.from([0, ...bytes]))).toEqual(node)
})

const texts: [text: string, bytes: number[], name?: string][] = [
  ['', [252, 0]],
  ['xmlstreamstart', [1]],
  ['screen_height', [235]],
  ['1080', [233]],
  ['mute_v2', [236, 255]],
  ['u_aud_limit_sil_restarts_test1', [237, 255]],
  ['1537', [238, 255]],
  ['1724', [239, 0]],
  ['1961', [239, 255]],
  ['123', [255, 0x82, 0x12, 0x3f]],
  ['1-2.', [255, 2, 0x1a, 0x2b]],
  ['9A', [251, 1, 0x9a]],
  ['9a', [252, 2, 0x39, 0x61]],
  ['1'.repeat(127), [255, 0xc0, ...Array(63).fill(0x11), 0x1f], '127 digits, the most that are packed'],
  ['1'.repeat(128), [252, 128, ...Array(128).fill(0x31)], '128 digits, too many to pack'],
  ['constructor', [252, 11, ...ascii('constructor')]],
  ['\ufeffé', [252, 5, 0xef, 0xbb, 0xbf, 0xc3, 0xa9], 'a byte order mark'],
  ['status@broadcast', [250, 11, 13]],
  ['@s.whatsapp.net', [250, 0, 3]],
  ['123@s.whatsapp.net', [250, 255, 0x82, 0x12, 0x3f, 3]],
  ['123:4@s.whatsapp.net', [247, 0, 4, 255, 0x82, 0x12, 0x3f]],
  ['123:4@lid', [247, 1, 4, 255, 0x82, 0x12, 0x3f]],
  ['123:255@hosted.lid', [247, 129, 255, 255, 0x82, 0x12, 0x3f]],
  ['123@call', [250, 255, 0x82, 0x12, 0x3f, 100]],
  ['anna_levi@mail.com', [252, 18, ...ascii('anna_levi@mail.com')]],
  ['Party 7:30 @ home', [252, 17, ...ascii('Party 7:30 @ home')]],
  ['Party 7:300 @ home', [252, 18, ...ascii('Party 7:300 @ home')]],
  ['123@', [252, 4, ...ascii('123@')]],
]
for (const [text, bytes, name = `the text "${text}"`] of texts)
  test(`writes and reads ${name}`, async () => {
    const frame = [0, 248, 3, 25, 8, ...bytes]
    expect([...encodeBinaryNode(iq({ attrs: { id: text } }))]).toEqual(frame)
    expect((await decodeBinaryNode(Uint8Array.from(frame))).attrs.id).toBe(text)
  })

test.each<[string, string, number[]]>([
  ['123_1@s.whatsapp.net', '123@s.whatsapp.net', [250, 255, 0x82, 0x12, 0x3f, 3]],
  ['123_1:2@s.whatsapp.net', '123:2@lid', [247, 1, 2, 255, 0x82, 0x12, 0x3f]],
  ['123:4@g.us', '123:4@s.whatsapp.net', [247, 0, 4, 255, 0x82, 0x12, 0x3f]],
])('the binary form of the JID "%s" reads back as "%s"', async (text, readAs, bytes) => {
  const frame = [0, 248, 3, 25, 8, ...bytes]
  expect([...encodeBinaryNode(iq({ attrs: { id: text } }))]).toEqual(frame)
  expect((await decodeBinaryNode(Uint8Array.from(frame))).attrs.id).toBe(readAs)
})

test('writes and reads a mebibyte', async () => {
  const frame = encodeBinaryNode(iq({ content: Buffer.alloc(2 ** 20) }))
  expect([...frame.subarray(0, 9)]).toEqual([0, 248, 2, 25, 254, 0, 16, 0, 0])
  expect((await decodeBinaryNode(frame)).content).toHaveLength(2 ** 20)
})

test('gives each dictionary entry one place of its own', () => {
  expect([SINGLE_BYTE_TOKENS, ...DOUBLE_BYTE_TOKENS].map(tokens => tokens.length)).toEqual([236, 256, 256, 256, 256])
  expect(TOKEN_MAP.size).toBe(1260)
})

test('leaves out attributes that are no text, and gaps between children', () => {
  const sloppy = { tag: 'iq', attrs: { to: undefined, t: 5, type: 'get' }, content: [undefined, iq(), null, ''] }
  const clean = iq({ attrs: { type: 'get' }, content: [iq()] })
  expect(encodeBinaryNode(sloppy as unknown as BinaryNode)).toEqual(encodeBinaryNode(clean))
})

test.each<[string, string, unknown]>([
  ['an empty tag', 'Invalid node: tag cannot be undefined', { tag: '', attrs: {} }],
  ['a text among the children', 'Invalid node: tag cannot be undefined', iq({ content: ['text'] as never })],
  ['null as content', 'invalid children for header "iq": null (object)', iq({ content: null as never })],
  ['a number as content', 'invalid children for header "iq": 5 (number)', iq({ content: 5 as never })],
  ['a device number above 255', 'device number out of range: 256', iq({ attrs: { to: '123:256@lid' } })],
  ['65,536 children', 'list too long to encode: 65536', iq({ content: Array(65536).fill(iq()) })],
])('refuses %s: %s', (_, message, node) => {
  expect(() => encodeBinaryNode(node as BinaryNode)).toThrow(message)
})
