import { deflateSync } from 'node:zlib'
import { expect, test } from 'vitest'
import { seededRandom } from '../../dev/random'
import { decodeBinaryNode, decodeDecompressedBinaryNode } from './decode'
import { encodeBinaryNode } from './encode'
import type { BinaryNode } from './types'

const read = (...bytes: number[]) => decodeBinaryNode(Uint8Array.from([0, ...bytes]))
const packed123 = [255, 0x82, 0x12, 0x3f]

test('inflates a frame whose flags say so, and ignores the other flags', async () => {
  const node = Buffer.from([248, 1, 25])
  const iq = { tag: 'iq', attrs: {} }
  expect(await decodeBinaryNode(Buffer.concat([Buffer.from([2]), deflateSync(node)]))).toEqual(iq)
  expect(await decodeBinaryNode(Buffer.concat([Buffer.from([1]), node]))).toEqual(iq)
})

test.each<[string, string, number[]]>([
  ['a device address of an unknown domain', '123:4@s.whatsapp.net', [247, 2, 4, ...packed123]],
  ['a device address of the first device', '123@lid', [247, 1, 0, ...packed123]],
  ['an FB address', '123:0@msgr', [246, ...packed123, 0, 0, 204]],
  ['an interop address', '258-123:4@msgr', [245, ...packed123, 0, 4, 1, 2, 204]],
  ['an interop address without a server', '258-123:4@interop', [245, ...packed123, 0, 4, 1, 2]],
  ['an address in an address', '123@user@lid', [250, ...packed123, 250, 14, 118]],
  ['hexadecimal digits', '123', [251, 0x82, 0x12, 0x3f]],
])('reads %s as "%s"', async (_, text, bytes) => {
  expect(await read(248, 2, 25, ...bytes)).toEqual({ tag: 'iq', attrs: {}, content: text })
})

test('reads node after node from the same bytes', () => {
  const position = { index: 0 }
  const bytes = Uint8Array.from([248, 1, 25, 248, 1, 86])
  const tags = [0, 1].map(() => decodeDecompressedBinaryNode(bytes, undefined, position).tag)
  expect([...tags, position.index]).toEqual(['iq', 'ping', 6])
})

test.each<[string, string, number[]]>([
  ['a length beyond the end', 'end of stream', [248, 2, 25, 254, 255, 255, 255, 255, 1]],
  ['a node that is not a list', 'invalid tag for list size: 25', [25]],
  ['a node that is an empty list', 'invalid node', [0, 25]],
  ['an empty tag', 'invalid node', [248, 1, 0]],
  ['an unused form of string', 'invalid string with tag: 240', [248, 1, 240]],
  ['a list in place of a string', 'invalid string with tag: 248', [248, 1, 248]],
  ['a JID without a server', 'invalid jid pair: 123, ', [248, 2, 25, 250, ...packed123, 0]],
  ['an invalid high nibble', 'invalid nibble: 12', [248, 2, 25, 255, 0x01, 0xc0]],
  ['an invalid low nibble', 'invalid nibble: 13', [248, 2, 25, 255, 0x81, 0xfd]],
])('refuses %s: %s', async (_, message, bytes) => {
  await expect(read(...bytes)).rejects.toThrow(message)
})

test('limits the nesting, the items and the inflated size of a frame', async () => {
  const nested = (levels: number) => [...Array(levels - 1).fill([248, 2, 25, 248, 1]), [248, 1, 25]].flat()
  await expect(read(...nested(100))).resolves.toBeDefined()
  await expect(read(...nested(101))).rejects.toThrow('stanza nested too deeply')
  await expect(read(248, 2, 25, ...Array(50_000).fill(250))).rejects.toThrow('address nested too deeply')

  const deflated = (bytes: Buffer) => Buffer.concat([Buffer.from([2]), deflateSync(bytes, { level: 1 })])
  const children = Buffer.from([248, 2, 25, 249, 255, 255, ...Array(65535).fill([248, 1, 25]).flat()])
  const manyItems = Buffer.concat([Buffer.from([248, 2, 25, 248, 20]), ...Array(20).fill(children)])
  await expect(decodeBinaryNode(deflated(manyItems))).rejects.toThrow('stanza has too many items')
  let addresses = Buffer.from([45])
  for (let doubled = 0; doubled < 21; doubled++) addresses = Buffer.concat([Buffer.from([250]), addresses, addresses])
  const manyAddresses = Buffer.concat([Buffer.from([248, 2, 25]), addresses])
  await expect(decodeBinaryNode(deflated(manyAddresses))).rejects.toThrow('stanza has too many items')
  await expect(decodeBinaryNode(deflated(Buffer.alloc(64 * 1024 * 1024 + 1)))).rejects.toThrow(RangeError)
})

function generateNode(random: (limit: number) => number, level = 0): BinaryNode {
  const pick = <T>(...values: T[]): T => values[random(values.length)]!
  const digits = () => String(random(1e9))
  const address = () =>
    pick('', digits()) + pick('', `:${1 + random(255)}`) + pick('@lid', '@hosted', '@s.whatsapp.net')
  const shortText = () => pick('receipt', 'w:gp2', 'mediaretry', digits(), `${digits()}-1.5`, `${digits()}F`, address())
  const anyText = () => pick(shortText(), '', 'Über 🎂 um 7:30 @ home', 'long '.repeat(random(300)))
  const bytes = () => Buffer.alloc(pick(0, 3, 255, 256), digits())
  const children = () => Array.from({ length: pick(0, 1, 3) }, () => generateNode(random, level + 1))

  const attrs = Object.fromEntries(Array.from({ length: random(6) }, () => [`a${anyText()}`, anyText()]))
  const content = pick<() => BinaryNode['content']>(() => undefined, shortText, bytes, level < 4 ? children : bytes)()
  return { tag: pick('iq', 'message', `x${digits()}`), attrs, ...(content !== undefined && { content }) }
}

test('reads back whatever was written', async () => {
  const random = seededRandom(1).below
  for (let count = 0; count < 300; count++) {
    const node = generateNode(random)
    expect(await decodeBinaryNode(encodeBinaryNode(node))).toEqual(node)
  }
})

test('refuses every frame that was cut short', () => {
  const random = seededRandom(2).below
  for (let count = 0; count < 30; count++) {
    const bytes = encodeBinaryNode(generateNode(random, 3)).subarray(1)
    const accepted = [...bytes.keys()].filter(length => {
      try {
        return decodeDecompressedBinaryNode(bytes.subarray(0, length))
      } catch (error) {
        return (error as Error).message !== 'end of stream'
      }
    })
    expect(accepted).toEqual([])
  }
})

test('decodes random bytes to a node, or fails with one of its own errors', async () => {
  const random = seededRandom(3).below
  const openings = [245, 246, 247, 248, 249, 250, 251, 252, 255]
  for (let count = 0; count < 20_000; count++) {
    const bytes = Array.from({ length: random(60) }, () => (random(2) ? random(256) : openings[random(9)]!))
    const outcome = await read(248, 2 + random(6), ...bytes).catch(error => error)
    if (outcome instanceof Error) expect(outcome.message).toMatch(/^(end of stream|invalid |stanza |address )/)
    else expect(outcome.tag).toBeTruthy()
  }
})
