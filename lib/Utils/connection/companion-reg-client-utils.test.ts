import { expect, test } from 'vitest'
import type { BrowserIdentity } from '../../Types/config'
import { buildPairingQRData, getCompanionPlatformId } from './companion-reg-client-utils'

test.each<[BrowserIdentity, string]>([
  [['Ubuntu', 'Ondrevo RIZA', '22.04.4'], '9'],
  [['Windows', 'Desktop', '10'], '8'],
  [['Mac OS', 'Desktop', '14'], '7'],
  [['Mac OS', 'Chrome', '14'], '1'],
  [['Mac OS', 'chrome', '14'], '9'],
])('%j is linked as platform %s', (browser, id) => {
  expect(getCompanionPlatformId(browser)).toBe(id)
})

test('the QR text is a link that carries the ref, the keys and the platform', () => {
  expect(buildPairingQRData('2@ref', 'noise=', 'identity=', 'adv=', ['Mac OS', 'Chrome', '14'])).toBe(
    'https://wa.me/settings/linked_devices#2@ref,noise=,identity=,adv=,1',
  )
})
