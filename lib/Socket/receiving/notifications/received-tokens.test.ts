import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { eventually } from '../../../../dev/eventually'
import type { TrustedContactTokenRow } from '../../../Types/auth'
import { readTcTokenIndex } from '../../../Utils/keys/tc-token-utils'
import { logger, scriptedCore } from '../../test-core'
import type { ReceivingState } from '../state'
import {
  handlePrivacyTokenNotification,
  keepTokenIndex,
  newTokenIndex,
  reissueTcTokenAfterIdentityChange,
  trackTcTokenJid,
} from './received-tokens'

const WEEK = 604_800
const now = 2900 * WEEK
const old = now - 5 * WEEK
const token = Buffer.from('token')

beforeEach(() => void vi.useFakeTimers({ now: now * 1000, toFake: ['Date', 'setTimeout', 'clearTimeout'] }))
afterEach(() => void vi.useRealTimers())

function keepingTokens() {
  const core = scriptedCore()
  const issuePrivacyTokens = vi.fn(async () => ({ tag: 'iq', attrs: {} }))
  const inner = Object.assign(core, { issuePrivacyTokens, serverProps: { lidTrustedTokenIssueToLid: false } })
  const receiving = { inner, config: { logger }, tokenIndex: newTokenIndex() } as unknown as ReceivingState
  keepTokenIndex(receiving)
  const { keys } = core.authState
  const goOnline = () => core.ev.emit('connection.update', { isOnline: true })
  return { receiving, keys, goOnline, end: core.end, issuePrivacyTokens }
}

test('expired tokens are deleted, from the index too, when the account comes online', async () => {
  const { receiving, keys, goOnline } = keepingTokens()
  const rows: Record<string, TrustedContactTokenRow> = {
    'valid@lid': { token, timestamp: `${now}`, senderTimestamp: old },
    'issued@lid': { token, timestamp: `${old}`, senderTimestamp: now },
    'expired@lid': { token, timestamp: `${old}`, senderTimestamp: old },
  }
  await keys.set({ tctoken: rows })
  for (const jid of [...Object.keys(rows), 'gone@lid']) trackTcTokenJid(receiving, jid)
  await vi.advanceTimersByTimeAsync(5000)
  expect(await readTcTokenIndex(keys)).toHaveLength(4)

  const remaining = ['valid@lid', 'issued@lid']
  goOnline()
  await eventually(async () => expect(await readTcTokenIndex(keys)).toEqual(remaining))
  const { 'valid@lid': valid } = rows
  expect(await keys.get('tctoken', Object.keys(rows))).toEqual({
    'valid@lid': valid,
    'issued@lid': { token: Buffer.alloc(0), senderTimestamp: now },
    'expired@lid': null,
  })
})

test('a token received just before the socket ends is stored and indexed', async () => {
  const { receiving, keys, end } = keepingTokens()
  const notification = {
    tag: 'notification',
    attrs: { from: '200:3@s.whatsapp.net' },
    content: [
      {
        tag: 'tokens',
        attrs: {},
        content: [{ tag: 'token', attrs: { type: 'trusted_contact', t: '9' }, content: token }],
      },
    ],
  }
  await handlePrivacyTokenNotification(receiving, notification)
  await end()
  expect(await readTcTokenIndex(keys)).toEqual(['2000@lid'])
  expect(await keys.get('tctoken', ['2000@lid'])).toEqual({ '2000@lid': { token, timestamp: '9' } })
})

test("the host's token is reissued to a contact with a new identity, unless it has expired", async () => {
  const { receiving, keys, issuePrivacyTokens } = keepingTokens()
  await keys.set({
    tctoken: { '2000@lid': { token, senderTimestamp: now - 1 }, '3000@lid': { token, senderTimestamp: old } },
  })
  for (const jid of ['2000:0@lid', '3000@lid', '4000@lid']) reissueTcTokenAfterIdentityChange(receiving, jid)
  await eventually(() => expect(issuePrivacyTokens).toHaveBeenCalled())
  await new Promise(setImmediate)
  expect(issuePrivacyTokens.mock.calls).toEqual([[['200:0@s.whatsapp.net'], now - 1]])
})
