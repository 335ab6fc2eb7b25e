import { expect, it } from 'vitest'
import { type Channel, channelOf } from './channel'

const [on, send] = [() => {}, () => {}]

it.each<[string, { channel?: Partial<Channel> }]>([
  ['no channel', {}],
  ['a channel without "on"', { channel: { send } }],
  ['a channel without "send"', { channel: { on } }],
])('refuses a module that exports %s', (_, module) => {
  expect(() => channelOf(module, './channel.js')).toThrow('./channel.js exports no "channel"')
})

it('takes the channel of a module as it is, since its functions may need "this"', () => {
  const channel = { on, send }
  expect(channelOf({ channel }, './channel.js')).toBe(channel)
})
