import { expect, test } from 'vitest'
import { callbackKeys } from './routing'

test('announces a stanza by its id, each attribute in order, its first child and its tag', () => {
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
