import { expect, test } from 'vitest'
import {
  generateMdTagPrefix,
  generateMessageID,
  generateMessageIDV2,
  generateParticipantHashV2,
  getDevice,
} from './identifiers'

test('ids have their form and do not repeat', () => {
  const longestUser = `${'9'.repeat(60)}:3@s.whatsapp.net`
  const generators: [() => string, RegExp][] = [
    [generateMessageID, /^3EB0[0-9A-F]{36}$/],
    [generateMessageIDV2, /^3EB0[0-9A-F]{18}$/],
    [() => generateMessageIDV2(longestUser), /^3EB0[0-9A-F]{18}$/],
    [generateMdTagPrefix, /^\d{1,5}\.\d{1,5}-$/],
  ]
  for (const [generate, form] of generators) {
    const ids = Array.from({ length: 20 }, () => generate())
    expect(new Set(ids).size).toBe(20)
    for (const id of ids) expect(id).toMatch(form)
  }
})

test('the participant hash does not depend on the order', () => {
  const hash = generateParticipantHashV2(['b@lid', 'a@lid'])
  // First characters of the base64 form of SHA-256("a@lidb@lid")
  expect(hash).toBe('2:6vIWyh')
  expect(generateParticipantHashV2(['a@lid', 'b@lid'])).toBe(hash)
})

test("the format of a message id tells the sender's platform", () => {
  const ids = [generateMessageIDV2(), `3A${'0'.repeat(18)}`, 'A'.repeat(32), '3F0', 'A'.repeat(22)]
  expect(ids.map(getDevice)).toEqual(['web', 'ios', 'android', 'desktop', 'unknown'])
})
