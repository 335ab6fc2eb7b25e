import { afterEach, expect, test, vi } from 'vitest'
import { eventually } from '../../../dev/eventually'
import { startService } from '../../../dev/service'
import { TC_TOKEN_BUCKET_DURATION } from '../../Utils/keys/tc-token-utils'
import { getBinaryNodeChildBuffer } from '../../WABinary/generic-utils'
import { linkHost, newAuth } from './test-host'

afterEach(() => void vi.useRealTimers())

const letWeeksPass = (weeks: number) =>
  vi.useFakeTimers({ now: Date.now() + weeks * TC_TOKEN_BUCKET_DURATION * 1000, toFake: ['Date'] })

test('messages go out while tctokens and pre-keys cannot be stored', async () => {
  const service = await startService()
  const host = service.addAccount({ phone: '491' })
  const guest = service.addAccount({ phone: '492' })
  const auth = newAuth()
  // So long that a message which waits for a commit's retry makes the test time out
  const socket = await (await linkHost(service, host, auth))({
    transactionOpts: { maxCommitRetries: 2, delayBetweenTriesMs: 1e9 },
  })
  const { set } = auth.keys
  const storing = vi.fn(() => Promise.reject(new Error('disk full')))
  auth.keys.set = data => (data.tctoken || data['pre-key'] ? storing() : set(data))

  const token = { tag: 'token', attrs: { type: 'trusted_contact', t: '9' }, content: guest.token }
  host.notify({ type: 'privacy_token', from: guest.pn }, [{ tag: 'tokens', attrs: {}, content: [token] }])
  socket.uploadPreKeys().catch(() => {})
  await eventually(() => expect(storing).toHaveBeenCalledTimes(2))
  for (const text of ['Come!', 'Do come!']) await socket.sendMessage(guest.pn, { text })
  expect(await guest.untilRead(2)).toHaveLength(2)
  await socket.end()
  await service.stop()
})

test("issues the host's token to a contact once a week, and attaches the contact's until it expires", async () => {
  const service = await startService()
  const host = service.addAccount({ phone: '491' })
  const guest = service.addAccount({ phone: '492', lid: '72' })
  const group = service.addGroup({ subject: 'Party', members: [host, guest] })
  const auth = newAuth()
  const connect = await linkHost(service, host, auth)
  const isIssued = async () => {
    const { [guest.lid!]: row } = await auth.keys.get('tctoken', [guest.lid!])
    expect(row?.senderTimestamp).toBeGreaterThan(Date.now() / 1000 - 60)
  }
  const socket = await connect({
    // The second invitation reads the tokens while the first one's issuance is in flight, and is sent after it
    async patchMessageBeforeSending(message) {
      if (message.extendedTextMessage?.text === 'Do come!') await eventually(isIssued)
      return message
    },
  })
  /** Returns the tctokens attached to both messages, and how often ours has been issued so far. */
  async function inviteTwice() {
    const before = service.received('message').length
    await Promise.all(['Come!', 'Do come!'].map(text => socket.sendMessage(guest.pn, { text })))
    const sent = await service.untilReceived('message', before + 2)
    return [
      ...sent.slice(before).map(stanza => getBinaryNodeChildBuffer(stanza, 'tctoken')),
      service.received('privacy/tokens').length,
    ]
  }

  await socket.sendMessage(group.jid, { text: 'Hello' })
  await socket.sendPeerDataOperationMessage({})
  await service.untilReceived('message', 2)
  const { token } = guest
  expect(await inviteTwice()).toEqual([undefined, undefined, 1])
  expect(await inviteTwice()).toEqual([token, token, 1])
  letWeeksPass(1)
  expect(await inviteTwice()).toEqual([token, token, 2])
  letWeeksPass(4)
  expect(await inviteTwice()).toEqual([undefined, undefined, 3])
  expect(await inviteTwice()).toEqual([token, token, 3])

  await socket.end()
  expect(service.complaints).toEqual([])
  await service.stop()
})
