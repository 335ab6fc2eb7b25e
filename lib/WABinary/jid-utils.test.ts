import { expect, test } from 'vitest'
import * as jids from './jid-utils'
import { areJidsSameUser, jidDecode, jidEncode, jidNormalizedUser, transferDevice } from './jid-utils'

test.each([
  ['123_1:4@s.whatsapp.net', { user: '123', server: 's.whatsapp.net', domainType: 1, device: 4 }],
  ['123_5:4@lid', { user: '123', server: 'lid', domainType: 1, device: 4 }],
  ['123@hosted.lid', { user: '123', server: 'hosted.lid', domainType: 129 }],
  ['123:0@hosted', { user: '123', server: 'hosted', domainType: 128, device: 0 }],
  ['123:@g.us', { user: '123', server: 'g.us', domainType: 0 }],
  ['1_2_3:4:5@6@7', { user: '1', server: '6@7', domainType: 2, device: 4 }],
  ['1_x:y@c.us', { user: '1', server: 'c.us', domainType: Number.NaN, device: Number.NaN }],
  ['@lid', { user: '', server: 'lid', domainType: 1 }],
  ['123', undefined],
  [undefined, undefined],
])('parses the JID %s as %j', (jid, parts) => {
  expect(jidDecode(jid)).toEqual(parts)
})

test('builds addresses without device 0', () => {
  expect(jidEncode('123', 'lid', 4, 1)).toBe('123_1:4@lid')
  expect(jidEncode('123', 'lid', 0, 0)).toBe('123@lid')
  expect(jidEncode(undefined, 'lid')).toBe('@lid')
})

test('removes the device from a JID, or replaces it with the device of another', () => {
  expect(jidNormalizedUser('123_1:4@c.us')).toBe('123@s.whatsapp.net')
  expect(jidNormalizedUser('123:4@hosted.lid')).toBe('123@hosted.lid')
  expect(jidNormalizedUser('123')).toBe('')
  expect(transferDevice('1:5@lid', '2:7@s.whatsapp.net')).toBe('2:5@s.whatsapp.net')
  expect(transferDevice('1@lid', '2:7@s.whatsapp.net')).toBe('2@s.whatsapp.net')
  expect(() => transferDevice('1:5@lid', '2')).toThrow()
})

test('two JIDs with the same user part are the same user, whatever their servers', () => {
  expect(areJidsSameUser('123:4@lid', '123@s.whatsapp.net')).toBe(true)
  expect(areJidsSameUser('123@lid', '124@lid')).toBe(false)
  expect(areJidsSameUser('123', undefined)).toBe(true)
  expect(areJidsSameUser('123', '123@lid')).toBe(false)
})

test.each([
  ['123:4@s.whatsapp.net', ['isPnUser', 'isAnyPnUser']],
  ['123:4@lid', ['isLidUser', 'isAnyLidUser']],
  ['123@hosted', ['isHostedPnUser', 'isAnyPnUser']],
  ['123@hosted.lid', ['isHostedLidUser', 'isAnyLidUser']],
  ['123-456@g.us', ['isJidGroup']],
  ['123@broadcast', ['isJidBroadcast']],
  ['status@broadcast', ['isJidBroadcast', 'isJidStatusBroadcast']],
  ['123@newsletter', ['isJidNewsletter']],
  ['123@bot', ['isJidMetaAI']],
  ['13135550002@c.us', ['isJidBot']],
  ['13165550012@c.us', ['isJidBot']],
  ['131355500021@c.us', []],
  ['13135550002@s.whatsapp.net', ['isPnUser', 'isAnyPnUser']],
  [undefined, []],
])('classifies the JID %s as %j', (jid, expected) => {
  const predicates = Object.entries(jids).filter(([name]) => /^is[A-Z]/.test(name)) as [string, typeof jids.isPnUser][]
  expect(
    predicates
      .filter(([, is]) => is(jid))
      .map(([name]) => name)
      .sort(),
  ).toEqual(expected.toSorted())
})
