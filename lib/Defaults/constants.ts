import { proto } from '../../ZIZidur'
import { DEFAULT_HOSTS, settings } from './settings'

/** The defaults, as constants. The engine itself reads `settings`, which the environment can override. */
export const DEFAULT_ORIGIN = `https://${DEFAULT_HOSTS.web}`
export const DEF_MEDIA_HOST: string = DEFAULT_HOSTS.media
export const CALL_VIDEO_PREFIX = `https://${DEFAULT_HOSTS.call}/video/`
export const CALL_AUDIO_PREFIX = `https://${DEFAULT_HOSTS.call}/voice/`

/** Prefixes of the event names under which incoming stanzas are emitted: by kind, and by the id of the request. */
export const DEF_CALLBACK_PREFIX = 'CB:'
export const DEF_TAG_PREFIX = 'TAG:'
export const PHONE_CONNECTION_CB = 'CB:Pong'

export const UNAUTHORIZED_CODES = [401, 403, 419]

/** Domain separators: the prefix of the signed data for each signature made at pairing. */
export const WA_ADV_ACCOUNT_SIG_PREFIX = Buffer.from([6, 0])
export const WA_ADV_DEVICE_SIG_PREFIX = Buffer.from([6, 1])
export const WA_ADV_HOSTED_ACCOUNT_SIG_PREFIX = Buffer.from([6, 5])
export const WA_ADV_HOSTED_DEVICE_SIG_PREFIX = Buffer.from([6, 6])

/** The type byte of a Curve25519 public key in its 33-byte form. */
export const KEY_BUNDLE_TYPE = Buffer.from([5])

export const NOISE_MODE = 'Noise_XX_25519_AESGCM_SHA256\0\0\0\0'
/** Version of the token dictionaries of the binary stanza encoding. */
export const DICT_VERSION = 3
export const NOISE_WA_HEADER = Buffer.from([87, 65, 6, DICT_VERSION])

/** The issuer of the intermediate certificate in the Noise handshake. Its public key is a setting. */
export const WA_CERT_DETAILS = {
  SERIAL: 0,
  ISSUER: 'WhatsAppLongTerm1',
  get PUBLIC_KEY(): Buffer | undefined {
    const hex = settings.rootKey
    return hex && /^[0-9a-f]{64}$/i.test(hex) ? Buffer.from(hex, 'hex') : undefined
  },
}

export const TimeMs = { Minute: 60_000, Hour: 3_600_000, Day: 86_400_000, Week: 604_800_000 } as const

export const WA_DEFAULT_EPHEMERAL = 7 * 24 * 60 * 60
export const STATUS_EXPIRY_SECONDS = 24 * 60 * 60
export const PLACEHOLDER_MAX_AGE_SECONDS = 14 * 24 * 60 * 60

/** Matches https URLs in a text. It has the `g` flag: avoid `test` and `exec`, which keep state in `lastIndex`. */
export const URL_REGEX = /https:\/\/(?![^:@/\s]+:[^:@/\s]+@)[a-zA-Z\d.-]+\.[a-zA-Z]{2,}(?::\d+)?(?:\/[^\s]*)?/g

export const PROCESSABLE_HISTORY_TYPES = [
  proto.HistorySync.HistorySyncType.INITIAL_BOOTSTRAP,
  proto.HistorySync.HistorySyncType.PUSH_NAME,
  proto.HistorySync.HistorySyncType.RECENT,
  proto.HistorySync.HistorySyncType.FULL,
  proto.HistorySync.HistorySyncType.ON_DEMAND,
  proto.HistorySync.HistorySyncType.NON_BLOCKING_DATA,
  proto.HistorySync.HistorySyncType.INITIAL_STATUS_V3,
]
export const HISTORY_SYNC_PAUSED_TIMEOUT_MS = 2 * TimeMs.Minute

/** Seconds. */
export const DEFAULT_CACHE_TTLS = { SIGNAL_STORE: 300, MSG_RETRY: 3600, CALL_OFFER: 300, USER_DEVICES: 300 } as const

export const MIN_PREKEY_COUNT = 5
export const INITIAL_PREKEY_COUNT = 812
export const UPLOAD_TIMEOUT = 30_000

export const DEFAULT_VERSION: [number, number, number] = [2, 3000, 1035194821]
