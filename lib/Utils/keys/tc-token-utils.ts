import { LEGACY_USER_SERVER, USER_SERVER } from '../../Defaults/settings'
import type { SignalKeyStore, TransactionalKeyStore, TrustedContactTokenRow } from '../../Types/auth'
import type { Logger } from '../../Types/logger'
import type { LIDMappingStore } from '../../Types/signal'
import { getBinaryNodeChild, getBinaryNodeChildren } from '../../WABinary/generic-utils'
import { BOT_PHONE_REGEX, isLidUser, jidDecode, jidNormalizedUser } from '../../WABinary/jid-utils'
import type { BinaryNode } from '../../WABinary/types'

/**
 * Trusted-contact tokens: the service issues one per pair of accounts, and expects it in stanzas that concern that
 * contact. A row holds the contact's token and the time at which ours was last issued to them. Times are Unix seconds,
 * counted in buckets of seven days.
 */
export const TC_TOKEN_BUCKET_DURATION = 7 * 24 * 60 * 60
/** A token is valid in the bucket in which it was issued and in the three that follow. */
export const TC_TOKEN_NUM_BUCKETS = 4
/** The id of the index row, which lists the contacts that have a row. */
export const TC_TOKEN_INDEX_KEY = '__index'

type GetLIDForPN = LIDMappingStore['getLIDForPN']

const bucketOf = (seconds: number) => Math.floor(seconds / TC_TOKEN_BUCKET_DURATION)
const currentBucket = () => bucketOf(Date.now() / 1000)

export function isTcTokenExpired(timestamp: string | number | null | undefined): boolean {
  const seconds = Number.parseInt(String(timestamp), 10)
  return !(bucketOf(seconds) > currentBucket() - TC_TOKEN_NUM_BUCKETS)
}

/** Our token is issued once per bucket, however recent the last issue. */
export function shouldSendNewTcToken(senderTimestamp: number | null | undefined): boolean {
  return !senderTimestamp || currentBucket() > bucketOf(senderTimestamp)
}

/**
 * The JID under which a contact's row is stored: the LID where one is known. If the look-up fails, that is the PN, where
 * `findTcToken` finds the row too.
 */
export async function resolveTcTokenJid(jid: string, getLIDForPN: GetLIDForPN): Promise<string> {
  return isLidUser(jid) ? jid : ((await getLIDForPN(jid).catch(() => null)) ?? jid)
}

/** The JID to which our token is issued. */
export async function resolveIssuanceJid(
  jid: string,
  issueToLid: boolean,
  getLIDForPN: GetLIDForPN,
  getPNForLID?: LIDMappingStore['getPNForLID'],
): Promise<string> {
  if (issueToLid) return resolveTcTokenJid(jid, getLIDForPN)
  return isLidUser(jid) ? ((await getPNForLID?.(jid)) ?? jid) : jid
}

/**
 * Runs `work` under the lock of all token rows, outside the caller's transaction. It takes no transaction of its own:
 * while the storage is full, every message would wait for the retries of its commit. Not reentrant: a nested call
 * deadlocks.
 */
export function withTcTokens<T>(keys: TransactionalKeyStore, work: () => Promise<T>): Promise<T> {
  return keys.outsideTransaction(() => keys.withRowLock('tctoken', TC_TOKEN_INDEX_KEY, work))
}

/** What is left of a row whose token has expired; `null` deletes it. */
export function withoutToken({ senderTimestamp }: TrustedContactTokenRow): TrustedContactTokenRow | null {
  return senderTimestamp ? { token: Buffer.alloc(0), senderTimestamp } : null
}

/** A contact's row. A token that has expired is cleared from it first. */
export const readTcToken = (
  keys: TransactionalKeyStore,
  storageJid: string,
  logger?: Logger,
): Promise<TrustedContactTokenRow | null | undefined> =>
  withTcTokens(keys, async () => {
    const row = await readRow(keys, storageJid)
    if (!row?.token?.length || !isTcTokenExpired(row.timestamp)) return row
    logger?.debug({ jid: storageJid }, 'tctoken expired, clearing')
    const rest = withoutToken(row)
    await keys
      .set({ tctoken: { [storageJid]: rest } })
      .catch(err => logger?.debug({ jid: storageJid, err }, 'failed to persist tctoken expiry cleanup'))
    return rest
  })

/** A contact's row and its JID. Falls back to a token that was stored under the PN before the LID was known. */
export async function findTcToken(keys: TransactionalKeyStore, jid: string, getLIDForPN: GetLIDForPN, logger?: Logger) {
  const storageJid = await resolveTcTokenJid(jid, getLIDForPN)
  const row = await readTcToken(keys, storageJid, logger)
  if (row?.token?.length || storageJid === jid) return { storageJid, row }
  const earlier = await readTcToken(keys, jid, logger)
  return { storageJid, row: earlier?.token?.length ? { ...earlier, ...row, token: earlier.token } : row }
}

/** Appends the contact's token, if there is a valid one, to `baseContent` in place. `undefined` if that stays empty. */
export async function buildTcTokenFromJid(options: {
  authState: { keys: TransactionalKeyStore }
  jid: string
  baseContent?: BinaryNode[]
  getLIDForPN: GetLIDForPN
}): Promise<BinaryNode[] | undefined> {
  const { authState, jid, baseContent = [], getLIDForPN } = options
  try {
    const { row } = await findTcToken(authState.keys, jid, getLIDForPN)
    if (row?.token.length) baseContent.push({ tag: 'tctoken', attrs: {}, content: row.token })
  } catch {
    // The token is optional: the stanza is sent without it.
  }
  return baseContent.length ? baseContent : undefined
}

/** Stores the tokens in a stanza's "tokens" child, unless newer ones are stored. */
export async function storeTcTokensFromIqResult(options: {
  result: BinaryNode
  /** The contact. Despite the name it overrides each token's `jid`, which in notifications is our own device. */
  fallbackJid?: string
  keys: TransactionalKeyStore
  getLIDForPN: GetLIDForPN
  onNewJidStored?: (storageJid: string) => void
}): Promise<void> {
  const { result, fallbackJid, keys, getLIDForPN, onNewJidStored } = options
  for (const { attrs, content } of getBinaryNodeChildren(getBinaryNodeChild(result, 'tokens'), 'token')) {
    const jid = jidNormalizedUser(fallbackJid || attrs.jid)
    const isToken = attrs.type === 'trusted_contact' && content instanceof Uint8Array
    if (!isToken || !(Number(attrs.t) > 0) || !isRegularUser(jid)) continue

    const storageJid = await resolveTcTokenJid(jid, getLIDForPN)
    const stored = await withTcTokens(keys, async () => {
      const row = await readRow(keys, storageJid)
      if (Number(row?.timestamp) > Number(attrs.t)) return false
      await keys.set({ tctoken: { [storageJid]: { ...row, token: Buffer.from(content), timestamp: attrs.t } } })
      return true
    })
    if (stored) onNewJidStored?.(storageJid)
  }
}

export async function readTcTokenIndex(keys: SignalKeyStore): Promise<string[]> {
  const row = await readRow(keys, TC_TOKEN_INDEX_KEY)
  if (!row?.token?.length) return []
  try {
    const jids: unknown = JSON.parse(Buffer.from(row.token).toString())
    return Array.isArray(jids) ? jids.filter(isIndexed) : []
  } catch {
    return []
  }
}

/** The index row with these JIDs added, for the caller to write together with their rows. */
export async function buildMergedTcTokenIndexWrite(
  keys: SignalKeyStore,
  addedJids: Iterable<string>,
): Promise<Record<string, TrustedContactTokenRow>> {
  const jids = new Set([...(await readTcTokenIndex(keys)), ...[...addedJids].filter(isIndexed)])
  return { [TC_TOKEN_INDEX_KEY]: { token: Buffer.from(JSON.stringify([...jids])) } }
}

const isIndexed = (jid: unknown): jid is string => typeof jid === 'string' && jid !== '' && jid !== TC_TOKEN_INDEX_KEY

const TOKEN_SERVERS: ReadonlySet<string> = new Set([USER_SERVER, LEGACY_USER_SERVER, 'lid', 'hosted', 'hosted.lid'])

/** A person or a business, who can have a token. */
export function isRegularUser(jid: string | null | undefined): boolean {
  const { user, server = '' } = jidDecode(jid) ?? {}
  // User "0" is the service itself
  return !!user && user !== '0' && !BOT_PHONE_REGEX.test(user) && TOKEN_SERVERS.has(server)
}

async function readRow(keys: SignalKeyStore, id: string): Promise<TrustedContactTokenRow | null | undefined> {
  const rows = await keys.get('tctoken', [id])
  return rows[id]
}
