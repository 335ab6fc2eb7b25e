import { unixTimestampSeconds } from '../../Utils/common/numbers'
import {
  buildMergedTcTokenIndexWrite,
  findTcToken,
  isRegularUser,
  resolveIssuanceJid,
  shouldSendNewTcToken,
  storeTcTokensFromIqResult,
  withTcTokens,
} from '../../Utils/keys/tc-token-utils'
import { normalizeMessageContent } from '../../Utils/records/message-records'
import { jidNormalizedUser, USER_SERVER_JID } from '../../WABinary/jid-utils'
import type { BinaryNode } from '../../WABinary/types'
import { queryAnswered } from '../query-answered'
import type { ContactTokens, Outgoing } from './outgoing'
import type { SendingState } from './state'

/** Uses stored LID mappings only: the device look-up has already asked the server, and a guest may have no LID. */
export const readContactTokens = ({ inner, config }: SendingState, jid: string): Promise<ContactTokens> =>
  findTcToken(inner.authState.keys, jid, inner.signalRepository.lidMapping.knownLIDForPN, config.logger)

/** Issues our tctoken to these contacts. The reply may carry theirs. */
export const issuePrivacyTokens = (
  { inner }: SendingState,
  jids: string[],
  timestamp = unixTimestampSeconds(),
): Promise<BinaryNode> => {
  const t = timestamp.toString()
  const tokens = jids.map(jid => ({
    tag: 'token',
    attrs: { jid: jidNormalizedUser(jid), t, type: 'trusted_contact' },
  }))
  return queryAnswered(inner, {
    tag: 'iq',
    attrs: { to: USER_SERVER_JID, type: 'set', xmlns: 'privacy' },
    content: [{ tag: 'tokens', attrs: {}, content: tokens }],
  })
}

/**
 * Issues our tctoken to a contact at most once a week, after a message to them. Fire-and-forget: it is too late for
 * that message, but earns the contact's token for the next ones.
 */
export function issueTokenWhenDue(
  sending: SendingState,
  { jid, message }: Outgoing,
  { storageJid, row }: ContactTokens,
): void {
  const { inner, config, issuing } = sending
  const isDue = shouldSendNewTcToken(row?.senderTimestamp) && !issuing.has(storageJid)
  if (!isDue || !isRegularUser(jid) || normalizeMessageContent(message)?.protocolMessage) return

  issuing.add(storageJid)
  inner.authState.keys
    .outsideTransaction(() => issueToken(sending, jid, storageJid))
    .catch(error => config.logger.debug({ jid, error: error.message }, 'fire-and-forget tctoken issuance failed'))
    .finally(() => issuing.delete(storageJid))
}

async function issueToken(sending: SendingState, jid: string, storageJid: string): Promise<void> {
  const { signalRepository, serverProps, authState } = sending.inner
  // From the store only, as in `readContactTokens`
  const { knownLIDForPN: getLIDForPN, getPNForLID } = signalRepository.lidMapping
  const { keys } = authState
  // Re-check: an earlier message's issuance may have finished since this one read the row
  const { [storageJid]: known } = await keys.get('tctoken', [storageJid])
  if (!shouldSendNewTcToken(known?.senderTimestamp)) return

  const senderTimestamp = unixTimestampSeconds()
  const contact = await resolveIssuanceJid(jid, serverProps.lidTrustedTokenIssueToLid, getLIDForPN, getPNForLID)
  const result = await issuePrivacyTokens(sending, [contact], senderTimestamp)
  await storeTcTokensFromIqResult({ result, fallbackJid: storageJid, keys, getLIDForPN })

  await withTcTokens(keys, async () => {
    const index = await buildMergedTcTokenIndexWrite(keys, [storageJid])
    const { [storageJid]: row } = await keys.get('tctoken', [storageJid])
    await keys.set({ tctoken: { ...index, [storageJid]: { token: Buffer.alloc(0), ...row, senderTimestamp } } })
  })
}
