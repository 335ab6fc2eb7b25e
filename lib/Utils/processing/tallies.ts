import { createHash } from 'node:crypto'
import { proto } from '../../../ZIZidur'
import type { WAMessage, WAMessageKey } from '../../Types/message'
import { getAuthorJids, getKeyAuthor } from '../common/generics'

/** The last answer of each person. An answer that names both their PN and their LID links the others. */
function latestPerPerson<T>(answers: T[], keyOf: (answer: T) => WAMessageKey | null | undefined): T[] {
  const people = new Map<string, string>()
  for (const answer of answers) {
    const jids = getAuthorJids(keyOf(answer))
    const person = jids.map(jid => people.get(jid)).find(Boolean) ?? jids[0]
    for (const jid of jids) people.set(jid, person!)
  }
  const last = new Map<unknown, T>()
  for (const answer of answers) last.set(people.get(getAuthorJids(keyOf(answer))[0] ?? '') ?? answer, answer)
  return [...last.values()]
}

export interface PollTally {
  name: string
  voters: string[]
}

/**
 * The voters of each option, in the poll's order. A vote names options by their SHA-256; a hash that matches none gets
 * an "Unknown" entry at the end. Of each person only the last vote counts.
 */
export function getAggregateVotesInPollMessage(
  { message, pollUpdates }: Pick<WAMessage, 'message' | 'pollUpdates'>,
  meId?: string,
): PollTally[] {
  const poll = message?.pollCreationMessage ?? message?.pollCreationMessageV2 ?? message?.pollCreationMessageV3
  const entries = new Map<string, { name: string; voters: Set<string> }>()
  const entryOf = (digest: string, name: string) => {
    const entry = entries.get(digest) ?? { name, voters: new Set() }
    entries.set(digest, entry)
    return entry
  }
  for (const { optionName } of poll?.options ?? []) {
    const name = optionName ?? ''
    entryOf(createHash('sha256').update(name).digest('hex'), name)
  }
  const votes = (pollUpdates ?? []).filter(({ vote }) => vote)
  for (const { vote, pollUpdateMessageKey } of latestPerPerson(votes, update => update.pollUpdateMessageKey)) {
    // A vote that was stored as JSON has its hashes in base64
    for (const digest of proto.Message.PollVoteMessage.fromObject(vote!).selectedOptions ?? []) {
      entryOf(Buffer.from(digest).toString('hex'), 'Unknown').voters.add(getKeyAuthor(pollUpdateMessageKey, meId))
    }
  }
  return [...entries.values()].map(({ name, voters }) => ({ name, voters: [...voters] }))
}

const ANSWERS = ['GOING', 'NOT_GOING', 'MAYBE'] as const

export interface EventTally {
  response: (typeof ANSWERS)[number]
  responders: string[]
}

/** An emitted event response has its content in `response` too; a stored one only in `eventResponseMessage`. */
export type EventAnswer = proto.EventResponse & { response?: proto.Message.EventResponseMessage | null }

export function getAggregateResponsesInEventMessage(
  { eventResponses }: { eventResponses?: EventAnswer[] | null },
  meId?: string,
): EventTally[] {
  const { EventResponseMessage } = proto.Message
  const answers = latestPerPerson(eventResponses ?? [], answer => answer.eventResponseMessageKey).map(answer => ({
    author: getKeyAuthor(answer.eventResponseMessageKey, meId),
    // A response that was stored as JSON has the enum value's name
    given: EventResponseMessage.fromObject(answer.response ?? answer.eventResponseMessage ?? {}).response,
  }))
  return ANSWERS.map(response => {
    const responders = answers.filter(({ given }) => given === EventResponseMessage.EventResponseType[response])
    return { response, responders: responders.map(({ author }) => author) }
  })
}
