import { expect, test } from 'vitest'
import { getCallStatusFromNode, getStatusFromReceiptType } from './stanza-status'

test.each([
  [undefined, 3],
  ['sender', 2],
  ['read-self', 4],
  ['played', 5],
  ['inactive', undefined],
])('a receipt of type %s sets the status %s', (type, status) => {
  expect(getStatusFromReceiptType(type)).toBe(status)
})

test.each([
  ['offer_notice', {}, 'offer'],
  ['terminate', { reason: 'timeout' }, 'timeout'],
  ['terminate', { reason: 'busy' }, 'terminate'],
  ['relaylatency', {}, 'relaylatency'],
  ['anything', {}, 'ringing'],
])('a call stanza with "%s" and %j means %s', (tag, attrs, status) => {
  expect(getCallStatusFromNode({ tag, attrs })).toBe(status)
})
