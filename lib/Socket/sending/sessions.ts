import { inBatches } from '../../Utils/common/waiting'
import { isStoreError } from '../../Utils/keys/key-store'
import { parseAndInjectE2ESessions } from '../../Utils/keys/signal'
import { isAnyLidUser, isAnyPnUser, USER_SERVER_JID } from '../../WABinary/jid-utils'
import type { BinaryNode } from '../../WABinary/types'
import { isOwnUser, isPhone } from './outgoing'
import { type SendingState, withReplyTimeout } from './state'

/**
 * Ensures a session with each of these devices; `force` starts new ones with all of them. Returns whether key bundles
 * were fetched. If the server refuses some devices, the others get their sessions before this rejects.
 */
export async function assertSessions(sending: SendingState, jids: string[], force: boolean): Promise<boolean> {
  const bundles = await fetchKeyBundles(sending, jids, force)
  if (bundles) await parseAndInjectE2ESessions(bundles, sending.inner.signalRepository)
  return !!bundles
}

/**
 * Like `assertSessions`, for an outgoing message: a refused device does not fail the rest. Our own devices get a
 * separate IQ whose failure is only logged, since a stale one can make the server refuse every IQ that names it. Returns
 * the error if a session with a phone could not be stored.
 */
export async function prepareSessions(sending: SendingState, jids: string[]): Promise<unknown> {
  const { me } = sending.inner.authState.creds
  const own = jids.filter(jid => me && isOwnUser(me, jid))
  const others = jids.filter(jid => !own.includes(jid))
  const [ofOthers, ofOwn] = await Promise.all([
    startSessions(sending, others),
    startSessions(sending, own).catch(error => void sending.config.logger.warn({ error }, 'no keys for own devices')),
  ])
  return ofOthers ?? ofOwn
}

/** Rejects if the IQ fails, but not for errors of single devices. Returns that of the key store for a phone. */
async function startSessions(sending: SendingState, jids: string[]): Promise<unknown> {
  const { signalRepository } = sending.inner
  const bundles = await fetchKeyBundles(sending, jids, false)
  if (!bundles) return undefined
  let storeError: unknown
  const injectE2ESession: typeof signalRepository.injectE2ESession = options =>
    signalRepository.injectE2ESession(options).catch(error => {
      if (isStoreError(error) && isPhone(options.jid)) storeError = error
      throw error
    })
  try {
    await parseAndInjectE2ESessions(bundles, { injectE2ESession })
  } catch (error) {
    sending.config.logger.warn({ error }, 'no session with some of the devices')
  }
  return storeError
}

/**
 * Fetches the key bundles of devices without a session, or of all if forced. Returns `undefined` if none are needed.
 */
async function fetchKeyBundles(
  { inner }: SendingState,
  jids: string[],
  force: boolean,
): Promise<BinaryNode | undefined> {
  const devices = [...new Set(jids)]
  const hasSession = force ? [] : await inBatches(devices, inner.signalRepository.validateSession)
  const withoutSession = devices.filter((_, at) => !hasSession[at]?.exists)
  const users = await sessionJids(inner, withoutSession)
  if (!users.length) return undefined

  return withReplyTimeout(
    inner.query({
      tag: 'iq',
      attrs: { xmlns: 'encrypt', type: 'get', to: USER_SERVER_JID },
      content: [
        {
          tag: 'key',
          attrs: {},
          content: users.map(jid => ({ tag: 'user', attrs: { jid, reason: force ? 'identity' : undefined } })),
        },
      ],
    }),
  )
}

/**
 * The JIDs under which sessions are stored: the LID where one is known, otherwise the PN. Uses stored LID mappings
 * only: the device look-up has already asked the server, and a guest may have no LID.
 */
async function sessionJids({ signalRepository }: SendingState['inner'], jids: string[]): Promise<string[]> {
  const pns = jids.filter(isAnyPnUser)
  const lids = jids.filter(isAnyLidUser)
  const known = await inBatches(pns, signalRepository.lidMapping.knownLIDForPN)
  return [...new Set([...lids, ...known.filter(lid => lid !== null), ...pns.filter((_, at) => !known[at])])]
}
