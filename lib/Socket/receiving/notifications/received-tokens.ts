import { TimeMs } from '../../../Defaults/constants'
import type { TrustedContactTokenRow } from '../../../Types/auth'
import {
  buildMergedTcTokenIndexWrite,
  isTcTokenExpired,
  readTcToken,
  readTcTokenIndex,
  resolveIssuanceJid,
  resolveTcTokenJid,
  storeTcTokensFromIqResult,
  TC_TOKEN_INDEX_KEY,
  withoutToken,
  withTcTokens,
} from '../../../Utils/keys/tc-token-utils'
import { getBinaryNodeChild } from '../../../WABinary/generic-utils'
import { isLidUser, jidNormalizedUser } from '../../../WABinary/jid-utils'
import type { BinaryNode } from '../../../WABinary/types'
import type { ReceivingState, TokenIndex } from '../state'

export const newTokenIndex = (): TokenIndex => ({ unsaved: new Set(), prunedAt: 0 })

/** Debounces index writes, since tokens come in bursts. */
const SAVE_DELAY_MS = 5000

/** Prunes expired tctokens on going online, at most once a day, and flushes the index when the socket ends. */
export function keepTokenIndex(receiving: ReceivingState): void {
  const { inner, tokenIndex } = receiving
  inner.ev.on('connection.update', ({ isOnline }) => {
    if (!isOnline || Date.now() - tokenIndex.prunedAt < TimeMs.Day) return
    tokenIndex.prunedAt = Date.now()
    void pruneExpiredTcTokens(receiving)
  })
  inner.registerSocketEndHandler(() => flushTcTokenIndex(receiving))
}

/** Queues a JID for the token index. */
export function trackTcTokenJid(receiving: ReceivingState, storageJid: string): void {
  const { unsaved } = receiving.tokenIndex
  if (unsaved.has(storageJid)) return
  unsaved.add(storageJid)
  scheduleTcTokenIndexSave(receiving)
}

function scheduleTcTokenIndexSave(receiving: ReceivingState): void {
  const { inner, tokenIndex } = receiving
  clearTimeout(tokenIndex.saving)
  if (!inner.ended.aborted) tokenIndex.saving = setTimeout(() => flushTcTokenIndex(receiving), SAVE_DELAY_MS)
}

async function flushTcTokenIndex({ inner, config, tokenIndex }: ReceivingState): Promise<void> {
  const { keys } = inner.authState
  clearTimeout(tokenIndex.saving)
  const jids = [...tokenIndex.unsaved]
  if (!jids.length) return
  try {
    await withTcTokens(keys, async () => {
      const known = new Set(await readTcTokenIndex(keys))
      if (jids.every(jid => known.has(jid))) return
      await keys.set({ tctoken: await buildMergedTcTokenIndexWrite(keys, jids) })
    })
    for (const jid of jids) tokenIndex.unsaved.delete(jid)
  } catch (error) {
    config.logger.warn({ err: (error as Error).message }, 'failed to save tctoken index')
  }
}

async function pruneExpiredTcTokens({ inner, config, tokenIndex }: ReceivingState): Promise<void> {
  const { keys } = inner.authState
  try {
    await withTcTokens(keys, async () => {
      const jids = [...new Set([...(await readTcTokenIndex(keys)), ...tokenIndex.unsaved])]
      const rows = await keys.get('tctoken', jids)
      const remaining: string[] = []
      const changes: Record<string, TrustedContactTokenRow | null> = {}
      let mutated = 0
      for (const jid of jids) {
        const row = rows[jid]
        const rest = row ? withoutExpired(row) : null
        if (rest) remaining.push(jid)
        if (row && rest === row) continue
        if (row) changes[jid] = rest
        mutated++
      }
      if (!mutated) return
      const index = { token: Buffer.from(JSON.stringify(remaining)) }
      await keys.set({ tctoken: { ...changes, [TC_TOKEN_INDEX_KEY]: index } })
      config.logger.debug({ mutated, remaining: remaining.length }, 'pruned expired tctokens')
    })
  } catch (error) {
    config.logger.warn({ err: (error as Error).message }, 'failed to prune expired tctokens')
  }
}

/** The row without its expired token, or `null` if the token that we issued has expired too. */
function withoutExpired(row: TrustedContactTokenRow): TrustedContactTokenRow | null {
  if (row.token?.length && !isTcTokenExpired(row.timestamp)) return row
  if (isTcTokenExpired(row.senderTimestamp)) return null
  return row.token?.length ? withoutToken(row) : row
}

/** A contact has issued us a tctoken. */
export async function handlePrivacyTokenNotification(receiving: ReceivingState, node: BinaryNode): Promise<undefined> {
  if (!getBinaryNodeChild(node, 'tokens')) return
  const { getLIDForPN } = receiving.inner.signalRepository.lidMapping
  const { sender_lid } = node.attrs
  const from = jidNormalizedUser(node.attrs.from)
  const storageJid = isLidUser(sender_lid) ? jidNormalizedUser(sender_lid) : await resolveTcTokenJid(from, getLIDForPN)
  receiving.config.logger.debug({ from, storageJid }, 'processing privacy token notification')
  await storeTokens(receiving, node, storageJid)
}

const storeTokens = (receiving: ReceivingState, result: BinaryNode, storageJid: string): Promise<void> =>
  storeTcTokensFromIqResult({
    result,
    fallbackJid: storageJid,
    keys: receiving.inner.authState.keys,
    // Stored mappings only: `storageJid` comes from a look-up, and a second one could take another minute to time out
    getLIDForPN: receiving.inner.signalRepository.lidMapping.knownLIDForPN,
    onNewJidStored: jid => trackTcTokenJid(receiving, jid),
  })

/** Issues our tctoken to a contact, and stores theirs if the reply carries it. */
export async function exchangeTokens(
  receiving: ReceivingState,
  contact: string,
  storageJid: string,
  senderTimestamp?: number,
): Promise<void> {
  const { signalRepository, serverProps, issuePrivacyTokens } = receiving.inner
  const { getLIDForPN, getPNForLID } = signalRepository.lidMapping
  const { lidTrustedTokenIssueToLid } = serverProps
  const jid = await resolveIssuanceJid(contact, lidTrustedTokenIssueToLid, getLIDForPN, getPNForLID)
  await storeTokens(receiving, await issuePrivacyTokens([jid], senderTimestamp), storageJid)
}

/** A contact with a new identity has lost our tctoken: reissues it in the background, if it is still valid. */
export function reissueTcTokenAfterIdentityChange(receiving: ReceivingState, from: string): void {
  const { inner, config } = receiving
  const { keys } = inner.authState
  const jid = jidNormalizedUser(from)
  const reissue = async () => {
    const storageJid = await resolveTcTokenJid(jid, inner.signalRepository.lidMapping.getLIDForPN)
    const row = await readTcToken(keys, storageJid)
    const { senderTimestamp } = row ?? {}
    if (isTcTokenExpired(senderTimestamp)) return
    config.logger.debug({ jid, senderTimestamp }, 'identity changed, re-issuing tctoken')
    await exchangeTokens(receiving, jid, storageJid, senderTimestamp)
  }
  keys
    .outsideTransaction(reissue)
    .catch(({ message: err }) =>
      config.logger.debug({ jid: from, err }, 'failed to re-issue tctoken after identity change'),
    )
}
