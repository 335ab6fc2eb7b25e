/*
 * Checks both tally functions against hand-built polls and events: who is listed under which
 * answer, in which order and under which address. The answers arrive already decrypted, so no key
 * or secret plays a part. They are passed in as plain objects and again after a trip through JSON,
 * because the tallies must read base64 hashes and enum names as well as raw values.
 */
import { createHash } from 'node:crypto'
import { expect, it } from 'vitest'
import { proto } from '../../../ZIZidur'
import type { WAMessageKey } from '../../Types/message'
import { getAggregateResponsesInEventMessage, getAggregateVotesInPollMessage } from './tallies'

const from = (remoteJid: string) => ({ remoteJid, id: remoteJid })
/**
 * A vote carries these raw bytes, not the option's name. The tally hashes the poll's own option
 * names and compares both sides as hex.
 */
const digest = (option: string) => createHash('sha256').update(option).digest()

it('lists who chose what, and nobody twice for one option', () => {
  const message = { pollCreationMessageV3: { options: [{ optionName: 'tea' }, { optionName: 'milk' }] } }
  const vote = (author: string, ...options: string[]) => ({
    pollUpdateMessageKey: from(author),
    vote: { selectedOptions: options.map(digest) },
  })
  // The later `pollUpdateMessageKey` replaces the one from `vote('')`, so this vote has no address
  // at all and its voter can only be `me` or the `meId` passed in.
  const own = { ...vote('', 'tea'), pollUpdateMessageKey: { fromMe: true } }
  // No option is called "gone", so its hash lands in "Unknown". That entry comes last although ann
  // names it first, since the options are entered before the votes. Her second "tea" changes
  // nothing, because voters are kept in a set.
  const pollUpdates = [vote('ann', 'gone', 'tea', 'tea'), vote('bob', 'tea', 'milk', 'gone'), own]
  const expected = (me: string) => [
    { name: 'tea', voters: ['ann', 'bob', me] },
    { name: 'milk', voters: ['bob'] },
    { name: 'Unknown', voters: ['ann', 'bob'] },
  ]
  expect(getAggregateVotesInPollMessage({ message, pollUpdates })).toEqual(expected('me'))
  // Going through JSON turns the hashes into base64 strings, which the tally has to turn back into
  // bytes.
  const stored = JSON.parse(JSON.stringify(proto.WebMessageInfo.fromObject({ key: {}, message, pollUpdates })))
  expect(getAggregateVotesInPollMessage(stored)).toEqual(expected('me'))
  expect(getAggregateVotesInPollMessage({ message, pollUpdates }, 'eve')).toEqual(expected('eve'))
})

it('lists who comes to an event, from answers as they arrive and as they are stored', () => {
  // The answer is in `response` for ann and in `eventResponseMessage` for bob, and both places
  // must be read. The 0 of eve equals none of the three listed answers, so she appears nowhere.
  const eventResponses = [
    { eventResponseMessageKey: from('ann'), response: { response: 3 } },
    { eventResponseMessageKey: from('bob'), eventResponseMessage: { response: 1 } },
    { eventResponseMessageKey: from('eve'), response: { response: 0 } },
  ]
  // Only `response` becomes a protobuf message, which writes its enum as a name; bob's answer
  // stays the number 1. The second pass therefore covers both notations.
  const asJson = eventResponses.map(({ response, ...answer }) => ({
    ...answer,
    ...(response && { response: proto.Message.EventResponseMessage.fromObject(response) }),
  }))
  for (const answers of [eventResponses, JSON.parse(JSON.stringify(asJson))]) {
    expect(getAggregateResponsesInEventMessage({ eventResponses: answers })).toEqual([
      { response: 'GOING', responders: ['bob'] },
      { response: 'NOT_GOING', responders: [] },
      { response: 'MAYBE', responders: ['ann'] },
    ])
  }
})

it('counts a person once, by their last answer, whichever address it names', () => {
  const [pn, lid] = ['200@s.whatsapp.net', '2000@lid']
  // This key alone links the two addresses. Through it the later answers under `lid` and under
  // `pn` fall to one person, whose last choice, milk, replaces tea. 3000@lid is never linked and
  // keeps its own vote.
  const both = { remoteJid: '1@g.us', participant: lid, participantAlt: pn }
  const answers: [key: WAMessageKey, option: string][] = [
    [both, 'tea'],
    [{ remoteJid: '1@g.us', participant: lid }, 'tea'],
    [{ remoteJid: '1@g.us', participant: '3000@lid' }, 'tea'],
    [{ remoteJid: '1@g.us', participant: pn }, 'milk'],
  ]
  const message = { pollCreationMessage: { options: [{ optionName: 'tea' }, { optionName: 'milk' }] } }
  const pollUpdates = answers.map(([pollUpdateMessageKey, option]) => ({
    pollUpdateMessageKey,
    vote: { selectedOptions: [digest(option)] },
  }))
  expect(getAggregateVotesInPollMessage({ message, pollUpdates })).toEqual([
    { name: 'tea', voters: ['3000@lid'] },
    { name: 'milk', voters: [pn] },
  ])
  const eventResponses = answers.map(([eventResponseMessageKey, option]) => ({
    eventResponseMessageKey,
    response: { response: option === 'tea' ? 1 : 2 },
  }))
  expect(getAggregateResponsesInEventMessage({ eventResponses })).toEqual([
    { response: 'GOING', responders: ['3000@lid'] },
    { response: 'NOT_GOING', responders: [pn] },
    { response: 'MAYBE', responders: [] },
  ])
})
