import { inBatches } from '../../Utils/common/waiting'
import { parseAndInjectE2ESessions } from '../../Utils/keys/signal'
import { isAnyLidUser, isAnyPnUser, jidDecode, USER_SERVER_JID } from '../../WABinary/jid-utils'
import type { BinaryNode } from '../../WABinary/types'
import { isOwnUser } from './outgoing'
import { answeredInTime, type SendingState } from './state'

/**
 * Makes sure that there is a session with each of these devices; `force` begins new ones with all of them. Tells whether
 * the service had to be asked. When it refuses some devices, the others have their sessions before this fails.
 */
export async function assertSessions(sending: SendingState, jids: string[], force: boolean): Promise<boolean> {
  const bundles = await fetchKeyBundles(sending, jids, force)
  if (bundles) await parseAndInjectE2ESessions(bundles, sending.inner.signalRepository)
  return !!bundles
}

/**
 * The same for a message that is about to leave: a device that the service refuses costs nobody else the message. The
 * account's own devices go in a request of their own, which may fail as a whole: a stale one would be in every request.
 */
export async function prepareSessions(sending: SendingState, jids: string[]): Promise<void> {
  const { me } = sending.inner.authState.creds
  const own = jids.filter(jid => me && isOwnUser(me, jid))
  const others = jids.filter(jid => !own.includes(jid))
  await Promise.all([
    beginSessions(sending, own).catch(error => sending.config.logger.warn({ error }, 'no keys for own devices')),
    beginSessions(sending, others),
  ])
}

/** Fails when the request does, not for single devices. */
async function beginSessions(sending: SendingState, jids: string[]): Promise<void> {
  const bundles = await fetchKeyBundles(sending, jids, false)
  if (!bundles) return
  try {
    await parseAndInjectE2ESessions(bundles, sending.inner.signalRepository)
  } catch (error) {
    sending.config.logger.warn({ error }, 'no session with some of the devices')
  }
}

/** Asks for the keys of the devices that lack a session, or of all. Gives nothing when none are needed. */
async function fetchKeyBundles(
  { inner }: SendingState,
  jids: string[],
  force: boolean,
): Promise<BinaryNode | undefined> {
  const devices = [...new Set(jids)]
  const hasSession = force ? [] : await inBatches(devices, inner.signalRepository.validateSession)
  const lacking = devices.filter((_, at) => !hasSession[at]?.exists)
  const users = await underLIDs(inner, lacking)
  if (!users.length) return undefined

  return answeredInTime(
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

/** The addresses under which sessions lie: the LID's wherever one is known. */
async function underLIDs({ signalRepository }: SendingState['inner'], jids: string[]): Promise<string[]> {
  const pns = jids.filter(isAnyPnUser)
  const lids = jids.filter(isAnyLidUser)
  const known = (pns.length && (await answeredInTime(signalRepository.lidMapping.getLIDsForPNs(pns)))) || []
  // By user: device 99 may come back on the hosted server
  const mapped = new Set(known.map(({ pn }) => jidDecode(pn)?.user))
  return [...new Set([...lids, ...known.map(({ lid }) => lid), ...pns.filter(pn => !mapped.has(jidDecode(pn)?.user))])]
}
