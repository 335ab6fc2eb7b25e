import { platform, release } from 'node:os'
import { proto } from '../../../ZIZidur'
import type { BrowserIdentity } from '../../Types/config'

const OS_NAMES: Partial<Record<NodeJS.Platform, string>> = {
  aix: 'AIX',
  darwin: 'Mac OS',
  win32: 'Windows',
  android: 'Android',
  freebsd: 'FreeBSD',
  openbsd: 'OpenBSD',
  sunos: 'Solaris',
}

/** How this client appears in the phone's list of linked devices: OS, browser name, OS version. */
export const Browsers = {
  ubuntu: (browser: string): BrowserIdentity => ['Ubuntu', browser, '22.04.4'],
  macOS: (browser: string): BrowserIdentity => ['Mac OS', browser, '14.4.1'],
  zodadez: (browser: string): BrowserIdentity => ['Zodadez', browser, '6.5.0'],
  windows: (browser: string): BrowserIdentity => ['Windows', browser, '10.0.22631'],
  /** With the host's actual OS. */
  appropriate: (browser: string): BrowserIdentity => [OS_NAMES[platform()] ?? 'Ubuntu', browser, release()],
}

/** The platform that the phone shows an icon for; Chrome's when the browser has none of its own. */
export function getPlatformType(browser: string): proto.DeviceProps.PlatformType {
  const { PlatformType } = proto.DeviceProps
  const type = PlatformType[browser.toUpperCase() as keyof typeof PlatformType]
  return type || PlatformType.CHROME
}

export const getPlatformId = (browser: string): string => getPlatformType(browser).toString()
