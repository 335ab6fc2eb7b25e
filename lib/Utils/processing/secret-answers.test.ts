/*
 * Seals poll votes and event responses with a test helper and opens them again, first with the
 * decrypting functions directly and then through processMessage. The question's id, both addresses
 * and the secret are shared by the helper and the readers, and the failing cases change one of
 * these or the sealed data. Other tests pass the messages through JSON first, or address the same
 * people by PN and by LID.
 */
import { randomBytes } from 'node:crypto'
import { expect, it, vi } from 'vitest'
import { proto } from '../../../ZIZidur'
import { BufferJSON } from '../keys/buffer-json'
import { cleanMessage } from '../records/message-keys'
import { processMessage } from './process-message'
import { decryptEventResponse, decryptPollVote } from './secret-answers'
import { getAggregateResponsesInEventMessage } from './tallies'
import { sealAnswer } from './test-answers'
import { scriptedContext } from './test-context'

const id = '3EB0C431C26A1916E07E9A'
const asker = '100@s.whatsapp.net'
const guest = '200@s.whatsapp.net'
const secret = randomBytes(32)

/**
 * Binds the answer to one question, one asker and one guest. The label differs between votes and
 * event responses.
 */
const seal = (answer: Uint8Array, label: string) => sealAnswer(answer, { label, id, asker, author: guest, secret })

it('opens answers to polls and events, if they are for this question and from this guest', () => {
  const vote = { selectedOptions: [randomBytes(32)] }
  const sealedVote = seal(proto.Message.PollVoteMessage.encode(vote).finish(), 'Poll Vote')
  const poll = { pollCreatorJid: asker, pollMsgId: id, pollEncKey: secret, voterJid: guest }
  expect(decryptPollVote(sealedVote, poll)).toEqual(vote)
  // The voter's address must match the sealed one exactly. A device suffix, as in 200:1, is enough
  // to make opening fail.
  expect(() => decryptPollVote(sealedVote, { ...poll, voterJid: '200:1@s.whatsapp.net' })).toThrow()

  const response = { response: proto.Message.EventResponseMessage.EventResponseType.GOING, extraGuestCount: 2 }
  const sealedResponse = seal(proto.Message.EventResponseMessage.encode(response).finish(), 'Event Response')
  const event = { eventCreatorJid: asker, eventMsgId: id, eventEncKey: secret, responderJid: guest }
  expect(decryptEventResponse(sealedResponse, event)).toEqual(response)
  // A missing initialization vector throws instead of returning an empty response.
  expect(() => decryptEventResponse({ ...sealedResponse, encIv: null }, event)).toThrow()
})

/** What a database gives back that keeps messages as JSON. */
const storedAsJson: [string, (message: proto.Message) => proto.Message][] = [
  ['as plain JSON', message => JSON.parse(JSON.stringify(proto.Message.fromObject(message)))],
  [
    'with BufferJSON',
    message => JSON.parse(JSON.stringify(proto.Message.fromObject(message), BufferJSON.replacer), BufferJSON.reviver),
  ],
]

// JSON has no type for bytes, so without the reviver the sealed vote and the secret don't come
// back as the byte arrays they were.
it.each(storedAsJson)('opens an answer to a question when both were stored %s', (_, store) => {
  const vote = { selectedOptions: [randomBytes(32)] }
  // The answer and the question's secret share one message here, so both go through the same
  // storage.
  const { pollUpdateMessage, messageContextInfo } = store({
    pollUpdateMessage: { vote: seal(proto.Message.PollVoteMessage.encode(vote).finish(), 'Poll Vote') },
    messageContextInfo: { messageSecret: secret },
  })
  const pollEncKey = messageContextInfo!.messageSecret!
  const poll = { pollCreatorJid: asker, pollMsgId: id, pollEncKey, voterJid: guest }
  expect(decryptPollVote(pollUpdateMessage!.vote!, poll)).toEqual(vote)
})

it("tells the app a guest's answer to an event", async () => {
  const eventKey = { remoteJid: '1@g.us', participant: '1000@lid', id }
  const key = { remoteJid: '1@g.us', participant: '2000@lid', participantAlt: guest, id: 'answer' }
  const response = { response: proto.Message.EventResponseMessage.EventResponseType.GOING }
  const sealed = seal(proto.Message.EventResponseMessage.encode(response).finish(), 'Event Response')
  const message = { encEventResponseMessage: { eventCreationMessageKey: eventKey, ...sealed } }

  // Stands in for the app's message store: the argument is what getMessage finds for the question,
  // and undefined means that it is not stored. The result holds the message updates alone.
  const answerTo = async (event?: proto.Message) => {
    const { context, emitted } = scriptedContext({ getMessage: async () => event })
    await processMessage({ key, message }, context)
    return emitted.flatMap(events => events['messages.update'] ?? [])
  }
  // The guest's key has a LID as participant, but the answer was sealed with the PN. It can be
  // opened because participantAlt supplies that address.
  const [update] = await answerTo({ eventMessage: {}, messageContextInfo: { messageSecret: secret } })
  expect(update).toMatchObject({
    key: eventKey,
    update: { eventResponses: [{ eventResponseMessageKey: key, response }] },
  })
  const tally = { response: 'GOING', responders: [guest] }
  // The tally names the guest by PN, although the participant in the key is a LID.
  expect(getAggregateResponsesInEventMessage(update!.update)[0]).toEqual(tally)
  // An app may keep the update in the stored message, so the response has to survive being encoded
  // and decoded.
  const stored = proto.WebMessageInfo.decode(proto.WebMessageInfo.encode({ key: eventKey, ...update!.update }).finish())
  expect(stored.eventResponses).toMatchObject([{ eventResponseMessage: response }])
  // The event's secret must also work in the two forms in which a JSON database returns it.
  for (const [, store] of storedAsJson) {
    expect(await answerTo(store({ messageContextInfo: { messageSecret: secret } }))).toHaveLength(1)
  }
  // An unknown question and a wrong secret both end without an update, and processMessage doesn't
  // reject.
  expect(await answerTo()).toEqual([])
  expect(await answerTo({ messageContextInfo: { messageSecret: randomBytes(32) } })).toEqual([])
})

// Two addresses for the host times two for the guest make four cases. The message is the same in
// each; just the addresses used for sealing differ, so the reader has to find the fitting pair
// itself.
it.each(['100@s.whatsapp.net', '1000@lid'].flatMap(asker => [guest, '2000@lid'].map(author => ({ asker, author }))))(
  "reads an answer to the host's event that was sealed for $asker by $author",
  async addresses => {
    const response = { response: proto.Message.EventResponseMessage.EventResponseType.GOING }
    const sealed = sealAnswer(proto.Message.EventResponseMessage.encode(response).finish(), {
      label: 'Event Response',
      id,
      secret,
      ...addresses,
    })
    // As the guest's phone writes it: their chat with the host
    const eventCreationMessageKey = { remoteJid: '100@s.whatsapp.net', id }
    // The chat is addressed by a LID with a device number, 2000:3, and the PN stands beside it as
    // the alternate.
    const message = {
      key: { remoteJid: '2000:3@lid', remoteJidAlt: guest, id: 'answer' },
      message: { encEventResponseMessage: { eventCreationMessageKey, ...sealed } },
    }
    const getMessage = vi.fn(async () => ({ messageContextInfo: { messageSecret: secret } }))
    const { context, emitted } = scriptedContext({ getMessage })
    // Cleaning comes first, because the expected keys below have no device number and are written
    // from the host's side.
    cleanMessage(message, context.creds.me!.id, context.creds.me!.lid)
    await processMessage(message, context)

    // The guest's phone names the chat after the host. From the host's side the same event is our
    // own message in the chat with the guest, so fromMe is true and remoteJid is the guest's LID.
    const key = { remoteJid: '2000@lid', remoteJidAlt: guest, fromMe: true, id }
    // The store is asked with the translated key; the key as the guest wrote it would name a chat
    // with ourselves.
    expect(getMessage).toHaveBeenCalledWith(expect.objectContaining(key))
    expect(emitted[0]).toMatchObject({ 'messages.update': [{ key, update: { eventResponses: [{ response }] } }] })
  },
)
