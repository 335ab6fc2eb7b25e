import type { Logger } from '../../Types/logger'
import type { SignalRepository } from '../../Types/signal'
import { getBinaryNodeChild } from '../../WABinary/generic-utils'
import { areJidsSameUser, jidDecode } from '../../WABinary/jid-utils'
import type { BinaryNode } from '../../WABinary/types'

export interface IdentityChangeContext {
  meId?: string
  meLid?: string
  validateSession: SignalRepository['validateSession']
  assertSessions: (jids: string[], force: boolean) => Promise<boolean>
  /** The JIDs handled in the last few seconds. */
  debounceCache: { get(jid: string): true | undefined; set(jid: string, handled: true): unknown }
  logger: Logger
  /** Called before the session is refreshed; not awaited. */
  onBeforeSessionRefresh?: (jid: string) => void
}

export type IdentityChangeResult =
  | {
      action:
        | 'invalid_notification'
        | 'no_identity_node'
        | 'skipped_self_primary'
        | 'debounced'
        | 'skipped_no_session'
        | 'skipped_offline'
        | 'session_refreshed'
    }
  | { action: 'skipped_companion_device'; device: number }
  | { action: 'session_refresh_failed'; error: unknown }

/** A peer's identity key has changed, as after a reinstall: the session with their phone is replaced. */
export async function handleIdentityChange(
  node: BinaryNode,
  context: IdentityChangeContext,
): Promise<IdentityChangeResult> {
  const { meId, meLid, debounceCache, logger } = context
  const jid = node.attrs.from
  if (!jid) return { action: 'invalid_notification' }
  if (!getBinaryNodeChild(node, 'identity')) return { action: 'no_identity_node' }
  logger.info({ jid }, 'identity changed')

  const device = jidDecode(jid)?.device
  if (device) {
    logger.debug({ jid, device }, 'ignoring identity change from companion device')
    return { action: 'skipped_companion_device', device }
  }
  if (meId && (areJidsSameUser(jid, meId) || (meLid && areJidsSameUser(jid, meLid)))) {
    logger.info({ jid }, 'self primary identity changed')
    return { action: 'skipped_self_primary' }
  }
  if (debounceCache.get(jid)) {
    logger.debug({ jid }, 'skipping identity assert (debounced)')
    return { action: 'debounced' }
  }
  // Before the first await, or a second notification would start a second refresh.
  debounceCache.set(jid, true)

  if (!(await context.validateSession(jid)).exists) {
    logger.debug({ jid }, 'no old session, skipping session refresh')
    return { action: 'skipped_no_session' }
  }
  logger.debug({ jid }, 'old session exists, will refresh session')
  if (node.attrs.offline) {
    logger.debug({ jid }, 'skipping session refresh during offline processing')
    return { action: 'skipped_offline' }
  }

  context.onBeforeSessionRefresh?.(jid)
  try {
    await context.assertSessions([jid], true)
    return { action: 'session_refreshed' }
  } catch (error) {
    logger.warn({ error, jid }, 'failed to assert sessions after identity change')
    return { action: 'session_refresh_failed', error }
  }
}
