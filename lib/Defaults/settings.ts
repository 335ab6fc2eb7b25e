/**
 * What belongs to the service and could change: its hosts, its domains, its root key.
 * Settings are read when they are used, so an environment variable set after start-up still counts.
 */
const fromEnvironment = (name: string): string | undefined => process.env[name] || undefined

export const settings = {
  get chatUrl() {
    return fromEnvironment('ZODADEZ_CHAT_URL') ?? `wss://${DEFAULT_HOSTS.web}/ws/chat`
  },
  get origin() {
    return fromEnvironment('ZODADEZ_ORIGIN') ?? `https://${DEFAULT_HOSTS.web}`
  },
  /** The service's long-term root public key, 64 hex digits. There is no default: without it no handshake succeeds. */
  get rootKey() {
    return fromEnvironment('ZODADEZ_ROOT_KEY')
  },
  /**
   * The HKDF labels with which all devices of an account expand app-state keys and hash records. There are no defaults:
   * without both, nothing is synchronised.
   */
  get appStateKeysLabel() {
    return fromEnvironment('ZODADEZ_APP_STATE_KEYS_LABEL')
  },
  get appStateHashLabel() {
    return fromEnvironment('ZODADEZ_APP_STATE_HASH_LABEL')
  },
  get mediaHost() {
    return fromEnvironment('ZODADEZ_MEDIA_HOST') ?? DEFAULT_HOSTS.media
  },
  get linkHost() {
    return fromEnvironment('ZODADEZ_LINK_HOST') ?? DEFAULT_HOSTS.link
  },
  get callHost() {
    return fromEnvironment('ZODADEZ_CALL_HOST') ?? DEFAULT_HOSTS.call
  },
  /** Where the latest client version is published. Without it the built-in version is used. */
  get versionUrl() {
    return fromEnvironment('ZODADEZ_VERSION_URL')
  },
}

/** The defaults by themselves, for constants and wire data that must never follow an environment variable. */
export const DEFAULT_HOSTS = {
  web: 'web.whatsapp.com',
  media: 'mmg.whatsapp.net',
  link: 'wa.me',
  call: 'call.whatsapp.com',
} as const

/** Domains are part of the JIDs on the wire, so they are fixed. */
export const USER_SERVER = 's.whatsapp.net'
export const GROUP_SERVER = 'g.us'
export const LEGACY_USER_SERVER = 'c.us'
/** The parent domain of the user server and the media hosts. */
export const SERVICE_DOMAIN = 'whatsapp.net'
