import { expect, test } from 'vitest'
import { callbackKeys, onMessageReceived } from './routing'

test('a stanza is emitted under its id, and under its tag with each attribute and its first child', () => {
  const content = [{ tag: 'pair-device', attrs: {} }]
  expect(callbackKeys({ tag: 'iq', attrs: { id: '5.6-7', type: 'set' }, content })).toEqual([
    'TAG:5.6-7',
    'CB:iq,id:5.6-7,pair-device',
    'CB:iq,id:5.6-7',
    'CB:iq,id',
    'CB:iq,type:set,pair-device',
    'CB:iq,type:set',
    'CB:iq,type',
    'CB:iq,,pair-device',
    'CB:iq',
  ])
  expect(callbackKeys({ tag: 'success', attrs: {}, content: 'text' })).toEqual(['TAG:', 'CB:success,,', 'CB:success'])
})

test('the link is paused while too much data waits to be decoded, and resumed afterwards', async () => {
  const calls: string[] = []
  const reads: (() => void)[] = []
  const connection = {
    unreadBytes: 0,
    reading: Promise.resolve(),
    ws: { pause: () => calls.push('pause'), resume: () => calls.push('resume') },
    noise: { decodeFrame: () => new Promise<void>(done => reads.push(done)) },
  }
  const receive = () => onMessageReceived(connection as never, Buffer.alloc(200_000))
  receive()
  expect(calls).toEqual([])
  receive()
  expect(calls).toEqual(['pause'])
  for (const done of reads) done()
  await connection.reading
  expect(calls).toEqual(['pause', 'resume'])
})
