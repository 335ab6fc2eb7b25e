import { WAMessageStatus } from '../../Types/message'
import { ACCOUNT_RESTRICTED_TEXT, SERVER_ERROR_CODES } from '../../Utils/incoming/stanza-errors'
import { resolveTcTokenJid } from '../../Utils/keys/tc-token-utils'
import type { BinaryNode } from '../../WABinary/types'
import { emit } from '../emit'
import { exchangeTokens } from './notifications/received-tokens'
import type { ReceivingState } from './state'

const { MessageAccountRestriction, SmaxInvalid } = SERVER_ERROR_CODES

/** Emits an ERROR status for a message that the server nacked. Plain acks are ignored. */
export async function handleBadAck(receiving: ReceivingState, { attrs }: BinaryNode): Promise<void> {
  const { inner, config } = receiving
  const { id, from, error } = attrs
  if (!error) return

  const isRestricted = error === MessageAccountRestriction
  if (isRestricted) {
    config.logger.warn({ msgId: id, from }, 'error 463: account restricted or missing tctoken for contact')
    if (from) void recoverToken(receiving, from)
  } else if (error === SmaxInvalid) {
    config.logger.warn(
      { msgId: id, from },
      'smax-invalid (479): stanza rejected by server \u2014 likely stale device session or malformed addressing',
    )
  } else {
    config.logger.warn({ attrs }, 'received error in ack')
  }
  const messageStubParameters = isRestricted ? [error, ACCOUNT_RESTRICTED_TEXT] : [error]
  emit(inner, 'messages.update', [
    { key: { remoteJid: from, fromMe: true, id }, update: { status: WAMessageStatus.ERROR, messageStubParameters } },
  ])
}

/** Issues our tctoken to the contact. The reply may carry theirs, with which the next message goes through. */
async function recoverToken(receiving: ReceivingState, from: string): Promise<void> {
  const { inner, config, inFlight463Recoveries } = receiving
  if (inFlight463Recoveries.has(from)) return
  inFlight463Recoveries.add(from)
  try {
    await exchangeTokens(receiving, from, await resolveTcTokenJid(from, inner.signalRepository.lidMapping.getLIDForPN))
    config.logger.debug({ from }, 'completed 463 token recovery issuance')
  } catch (error) {
    config.logger.debug({ from, err: (error as Error).message }, 'failed 463 token recovery issuance')
  } finally {
    inFlight463Recoveries.delete(from)
  }
}
