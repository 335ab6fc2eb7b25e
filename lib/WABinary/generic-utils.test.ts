import { expect, test } from 'vitest'
import { proto } from '../../ZIZidur'
import {
  assertNodeErrorFree,
  binaryNodeToString,
  getBinaryNodeChild,
  getBinaryNodeChildBuffer,
  getBinaryNodeChildren,
  getBinaryNodeChildString,
  getBinaryNodeChildUInt,
  getBinaryNodeMessages,
  reduceBinaryNodeToDictionary,
} from './generic-utils'
import type { BinaryNode } from './types'

const node = (tag: string, attrs: BinaryNode['attrs'] = {}, content?: BinaryNode['content']): BinaryNode => ({
  tag,
  attrs,
  content,
})

test('finds children by tag', () => {
  const [first, other, second] = [node('a', { n: '1' }), node('b'), node('a', { n: '2' })]
  const parent = node('iq', {}, [first, other, second])
  expect(getBinaryNodeChildren(parent, 'a')).toEqual([first, second])
  expect(getBinaryNodeChild(parent, 'a')).toBe(first)
  expect(getBinaryNodeChildren(parent, 'constructor')).toEqual([])
  expect(getBinaryNodeChildren(node('iq', {}, 'text'), 'a')).toEqual([])
  expect(getBinaryNodeChild(undefined, 'a')).toBeUndefined()
})

test('reads the content of a child as bytes, text or number', () => {
  const parent = node('iq', {}, [node('bytes', {}, Uint8Array.from([0xc3, 0xa9, 1, 2])), node('text', {}, 'é')])
  expect(getBinaryNodeChildBuffer(parent, 'text')).toBeUndefined()
  expect(getBinaryNodeChildString(parent, 'bytes')).toBe('é\x01\x02')
  expect(getBinaryNodeChildString(parent, 'text')).toBe('é')
  expect(getBinaryNodeChildUInt(parent, 'bytes', 3)).toBe(0xc3a901)
  expect(getBinaryNodeChildUInt(parent, 'bytes', 4)).toBe(0xc3a90102)
  expect(getBinaryNodeChildUInt(parent, 'bytes', 5)).toBeNaN()
  expect(getBinaryNodeChildUInt(parent, 'text', 1)).toBeUndefined()
})

test('raises what an error child reports', () => {
  const reply = (attrs: BinaryNode['attrs']) => () => assertNodeErrorFree(node('iq', {}, [node('error', attrs)]))
  expect(reply({ code: '429', text: 'rate-overlimit' })).toThrow(
    expect.objectContaining({ message: 'rate-overlimit', data: 429, output: { statusCode: 500 } }),
  )
  expect(reply({})).toThrow(expect.objectContaining({ message: 'Unknown error', data: Number.NaN }))
  expect(() => assertNodeErrorFree(node('iq'))).not.toThrow()
})

test('reads settings as name/value or config_code/config_value; the last duplicate wins', () => {
  const props = [
    node('prop', { name: 'a', value: '1' }),
    node('prop', { name: 'a', value: '', config_value: '2' }),
    node('prop', { config_code: 'b', config_value: '3' }),
    node('prop', { value: 'lost' }),
  ]
  expect(reduceBinaryNodeToDictionary(node('props', {}, props), 'prop')).toEqual({ a: '2', b: '3' })
})

test('decodes the "message" children of a node to JSON', () => {
  const bytes = proto.WebMessageInfo.encode({ key: { id: 'A1' }, message: { conversation: 'hi' } }).finish()
  const stored = node('iq', {}, [node('message', {}, bytes), node('other')])
  expect(getBinaryNodeMessages(stored)).toEqual([{ key: { id: 'A1' }, message: { conversation: 'hi' } }])
})

test('prints a node', () => {
  const ping = node('ping', {}, [])
  const hash = node('hash', { to: undefined, v: '1' }, Uint8Array.from([0xab, 1]))
  expect(binaryNodeToString(node('iq', { id: '1', type: 'get' }, [ping, hash]))).toBe(
    ["<iq id='1' type='get'>", '\t\t<ping />', "\t\t<hash v='1'>", '\t\t\tab01', '\t\t</hash>', '</iq>'].join('\n'),
  )
})
