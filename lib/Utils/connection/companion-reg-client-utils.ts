import { settings } from '../../Defaults/settings'
import type { BrowserIdentity } from '../../Types/config'

/** The client type that the phone is told at pairing. */
export enum CompanionWebClientType {
  UNKNOWN = 0,
  CHROME = 1,
  EDGE = 2,
  FIREFOX = 3,
  IE = 4,
  OPERA = 5,
  SAFARI = 6,
  ELECTRON = 7,
  UWP = 8,
  OTHER_WEB_CLIENT = 9,
}

const BROWSER_TO_COMPANION_WEB_CLIENT = new Map([
  ['Chrome', CompanionWebClientType.CHROME],
  ['Edge', CompanionWebClientType.EDGE],
  ['Firefox', CompanionWebClientType.FIREFOX],
  ['IE', CompanionWebClientType.IE],
  ['Opera', CompanionWebClientType.OPERA],
  ['Safari', CompanionWebClientType.SAFARI],
])

export function getCompanionWebClientType([os, browser]: BrowserIdentity): CompanionWebClientType {
  if (browser === 'Desktop') return os === 'Windows' ? CompanionWebClientType.UWP : CompanionWebClientType.ELECTRON
  return BROWSER_TO_COMPANION_WEB_CLIENT.get(browser) ?? CompanionWebClientType.OTHER_WEB_CLIENT
}

export const getCompanionPlatformId = (browser: BrowserIdentity): string =>
  getCompanionWebClientType(browser).toString()

/** The text of the QR code that the phone scans to link this device. */
export function buildPairingQRData(
  ref: string,
  noiseKeyB64: string,
  identityKeyB64: string,
  advB64: string,
  browser: BrowserIdentity,
): string {
  const fields = [ref, noiseKeyB64, identityKeyB64, advB64, getCompanionPlatformId(browser)]
  return `https://${settings.linkHost}/settings/linked_devices#${fields.join(',')}`
}
