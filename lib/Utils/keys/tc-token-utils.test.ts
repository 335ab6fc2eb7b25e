/*
 * Checks when trusted contact tokens expire, how they are added to a stanza, which received ones
 * are stored, and how the contact index is read and merged. The clock stands at the first second
 * of a week, and the tokens live in a plain map behind the real transaction wrapper, so the tests
 * can compare what has reached the store.
 */
import { pino } from 'pino'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { SignalDataSet, TrustedContactTokenRow } from '../../Types/auth'
import { addTransactionCapability } from './key-store'
import {
  buildMergedTcTokenIndexWrite,
  buildTcTokenFromJid,
  isTcTokenExpired,
  readTcTokenIndex,
  shouldSendNewTcToken,
  storeTcTokensFromIqResult,
} from './tc-token-utils'

const WEEK = 604_800
const bucket = 2900
const now = bucket * WEEK
// Only `Date` is faked: real timers keep running, so nothing awaited can hang on the frozen clock.
beforeEach(() => void vi.useFakeTimers({ now: now * 1000, toFake: ['Date'] }))
afterEach(() => void vi.useRealTimers())

const getLIDForPN = async (pn: string) => (pn.startsWith('123@') ? '777@lid' : null)

function storeWith(tokens: Record<string, TrustedContactTokenRow> = {}) {
  const rows = new Map<string, unknown>(Object.entries(tokens))
  const store = {
    get: async (_type: string, ids: string[]) => Object.fromEntries(ids.map(id => [id, rows.get(id) as never])),
    set: async ({ tctoken = {} }: SignalDataSet) => {
      for (const [id, row] of Object.entries(tctoken)) row ? rows.set(id, row) : rows.delete(id)
    },
  }
  return { rows, keys: addTransactionCapability(store, pino({ level: 'silent' }), { maxCommitRetries: 1 }) }
}

test('a token serves in its week and the three that follow, and is issued once a week', () => {
  // Week 2897 is the oldest that still serves, and one second earlier falls in week 2896. Text
  // after the digits is tolerated, whereas a value without a usable time counts as expired.
  const times = [(bucket - 3) * WEEK, (bucket - 3) * WEEK - 1, `${now}s`, 0, 'soon', undefined]
  expect(times.map(isTcTokenExpired)).toEqual([false, true, false, true, true, true])
  // One second before `now` was still last week, so a new token is due.
  expect([undefined, now - 1, now].map(shouldSendNewTcToken)).toEqual([true, true, false])
})

test('a valid token is added to the stanza; deleting an expired one keeps the time at which we last issued ours', async () => {
  const token = Buffer.from('token')
  const old = String((bucket - 4) * WEEK)
  const { rows, keys } = storeWith({
    '777@lid': { token, timestamp: String(now) },
    'issued@lid': { token, timestamp: old, senderTimestamp: now },
    'expired@lid': { token, timestamp: old },
  })
  const picture = { tag: 'picture', attrs: {} }
  const build = (jid: string, baseContent = [picture]) =>
    buildTcTokenFromJid({ authState: { keys }, jid, baseContent, getLIDForPN })

  expect(await build('123@s.whatsapp.net')).toEqual([picture, { tag: 'tctoken', attrs: {}, content: token }])
  expect(await build('issued@lid')).toEqual([picture])
  expect(await build('expired@lid', [])).toBeUndefined()
  // The time of our last issue has to outlive the token, so this row stays with an empty token.
  // The row without such a time goes entirely.
  expect(rows.get('issued@lid')).toEqual({ token: Buffer.alloc(0), senderTimestamp: now })
  expect(rows.has('expired@lid')).toBe(false)
})

test('received tokens replace only older ones, even inside an enclosing transaction', async () => {
  const { rows, keys } = storeWith({ '777@lid': { token: Buffer.from('a'), timestamp: '50', senderTimestamp: 7 } })
  const token = (t: string, text: string, attrs = {}) => ({
    tag: 'token',
    attrs: { type: 'trusted_contact', t, jid: '131355512345@bot', ...attrs },
    content: Buffer.from(text),
  })
  const store = (fallbackJid: string | undefined, ...content: ReturnType<typeof token>[]) => {
    const result = { tag: 'iq', attrs: {}, content: [{ tag: 'tokens', attrs: {}, content }] }
    return storeTcTokensFromIqResult({
      result,
      fallbackJid,
      keys,
      getLIDForPN,
      onNewJidStored: jid => stored.push(jid),
    })
  }
  const stored: string[] = []

  await keys.transaction(async () => {
    await store(
      '123:4@s.whatsapp.net',
      token('50', 'b'),
      token('49', 'c'),
      token('', 'd'),
      token('99', 'e', { type: 'x' }),
    )
    // The map has the new token while the outer transaction is still open, so this write did not
    // wait for that commit. An equal timestamp replaces, as `b` shows; an older or empty one or
    // another type does not.
    expect(rows.get('777@lid')).toEqual({ token: Buffer.from('b'), timestamp: '50', senderTimestamp: 7 })
  }, 'send')
  // 99 is newer than the stored 50, so it is the jid that keeps these from being stored.
  for (const jid of [undefined, '0@s.whatsapp.net', '13135550002@s.whatsapp.net', '1-2@g.us'])
    await store(jid, token('99', 'f'))
  expect(stored).toEqual(['777@lid'])
  expect(rows.size).toBe(1)
})

test('the contact index is read in spite of corrupt data, and written without duplicates', async () => {
  const index = (text: string) => storeWith({ __index: { token: Buffer.from(text) } }).keys
  const keys = index('["a@lid","","__index",5,"a@lid"]')
  // Reading drops the blank entry, the index's own key and the number but keeps the duplicate,
  // which the merge below removes.
  expect(await readTcTokenIndex(keys)).toEqual(['a@lid', 'a@lid'])
  const write = await buildMergedTcTokenIndexWrite(keys, ['b@lid', '', '__index', 'a@lid'])
  expect(write).toEqual({ __index: { token: Buffer.from('["a@lid","b@lid"]') } })
  expect(await Promise.all(['{"a":1}', '[', ''].map(text => readTcTokenIndex(index(text))))).toEqual([[], [], []])
})
