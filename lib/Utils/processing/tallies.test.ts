import { createHash } from 'node:crypto'
import { expect, it } from 'vitest'
import { getAggregateResponsesInEventMessage, getAggregateVotesInPollMessage } from './tallies'

const from = (remoteJid: string) => ({ remoteJid, id: remoteJid })
const digest = (option: string) => createHash('sha256').update(option).digest()

it('lists who chose what, and nobody twice for one option', () => {
  const message = { pollCreationMessageV3: { options: [{ optionName: 'tea' }, { optionName: 'milk' }] } }
  const vote = (author: string, ...options: string[]) => ({
    pollUpdateMessageKey: from(author),
    vote: { selectedOptions: options.map(digest) },
  })
  const own = { ...vote('', 'tea'), pollUpdateMessageKey: { fromMe: true } }
  const pollUpdates = [vote('ann', 'gone', 'tea', 'tea'), vote('bob', 'tea', 'milk', 'gone'), own]
  const expected = (me: string) => [
    { name: 'tea', voters: ['ann', 'bob', me] },
    { name: 'milk', voters: ['bob'] },
    { name: 'Unknown', voters: ['ann', 'bob'] },
  ]
  expect(getAggregateVotesInPollMessage({ message, pollUpdates })).toEqual(expected('me'))
  expect(getAggregateVotesInPollMessage({ message, pollUpdates }, 'eve')).toEqual(expected('eve'))
})

it('lists who comes to an event, from answers as they arrive and as they are stored', () => {
  const eventResponses = [
    { eventResponseMessageKey: from('ann'), response: { response: 3 } },
    { eventResponseMessageKey: from('bob'), eventResponseMessage: { response: 1 } },
    { eventResponseMessageKey: from('eve'), response: { response: 0 } },
  ]
  expect(getAggregateResponsesInEventMessage({ eventResponses })).toEqual([
    { response: 'GOING', responders: ['bob'] },
    { response: 'NOT_GOING', responders: [] },
    { response: 'MAYBE', responders: ['ann'] },
  ])
})
