import type { MessageContent } from '../../Types/message'
import { trimUndefined } from '../../Utils/common/generics'
import { generateMessageIDV2 } from '../../Utils/common/identifiers'
import { encodeSignedDeviceIdentity } from '../../Utils/connection/validate-connection'
import { assertMeId } from '../../Utils/keys/auth-utils'
import { encodeMessage } from '../../Utils/records/message-plaintext'
import { normalizeMessageContent } from '../../Utils/records/message-records'
import { getMessageReportingToken, shouldIncludeReportingToken } from '../../Utils/reporting-utils'
import { isJidNewsletter, jidNormalizedUser } from '../../WABinary/jid-utils'
import type { BinaryNode } from '../../WABinary/types'
import { issueTokenWhenDue } from './issue-tokens'
import { type Outgoing, type RelayMessageOptions, type StanzaParts, usesSenderKey } from './outgoing'
import { encryptForResend } from './resend'
import { getMediaType, getMessageType } from './stanza-type'
import type { SendingState } from './state'
import { encodeForNewsletter, encryptForGroup } from './to-group'
import { encryptForPerson } from './to-person'

/**
 * Encrypts a built message for all recipient devices, sends it and returns its id. An account's messages are sent one
 * at a time, in call order.
 */
export async function relayMessage(
  sending: SendingState,
  jid: string,
  message: MessageContent,
  options: RelayMessageOptions = {},
): Promise<string> {
  const { inner, config } = sending
  const { creds, keys } = inner.authState
  const meId = assertMeId(creds)
  const id = options.messageId || generateMessageIDV2(meId)
  const outgoing: Outgoing = { id, jid, message, options, me: creds.me!, encAttrs: encAttrsOf(message) }

  let isSent = false
  const send = async () => {
    await encryptAndSend(sending, outgoing)
    isSent = true
  }
  try {
    await keys.transaction(send, meId)
  } catch (error) {
    // A failed commit after the send must not reject, or the caller would send a duplicate
    if (!isSent) throw error
    config.logger.error({ error, msgId: id }, 'failed to store what belongs to a sent message')
  }
  return id
}

async function encryptAndSend(sending: SendingState, outgoing: Outgoing): Promise<void> {
  const { inner, messageRetryManager } = sending
  const { id, jid, message, options } = outgoing
  const { participant, additionalAttributes, additionalNodes = [] } = options
  const isNewsletter = isJidNewsletter(jid)

  const { content, attrs, shouldIncludeDeviceIdentity, reportable, tokens } = await encrypt(sending, outgoing)
  const token = inner.serverProps.privacyTokenOn1to1 ? tokens?.row?.token : undefined
  await inner.sendNode({
    tag: 'message',
    // An `undefined` value would override the caller's attribute
    attrs: { id, to: jid, type: getMessageType(message), ...additionalAttributes, ...trimUndefined({ ...attrs }) },
    content: [
      ...content,
      ...(shouldIncludeDeviceIdentity ? [deviceIdentity(sending)] : []),
      ...reportingNodes(sending, outgoing, reportable),
      ...(token?.length ? [{ tag: 'tctoken', attrs: {}, content: token }] : []),
      ...(isNewsletter ? [] : additionalNodes),
    ],
  })
  if (tokens) issueTokenWhenDue(sending, outgoing, tokens)
  // A retry receipt may name the chat in another form
  if (!participant && !isNewsletter) messageRetryManager?.addRecentMessage(jidNormalizedUser(jid), id, message)
}

function encrypt(sending: SendingState, outgoing: Outgoing): Promise<StanzaParts> {
  const { jid, options } = outgoing
  if (isJidNewsletter(jid)) return encodeForNewsletter(sending, outgoing)
  if (options.participant) return encryptForResend(sending, outgoing, options.participant)
  return usesSenderKey(jid) ? encryptForGroup(sending, outgoing) : encryptForPerson(sending, outgoing)
}

/** `mediatype` shows the server the kind of media; `decrypt-fail` tells recipients to hide a decryption failure. */
function encAttrsOf(message: MessageContent): BinaryNode['attrs'] {
  const { pinInChatMessage, reactionMessage } = normalizeMessageContent(message) ?? {}
  return {
    mediatype: getMediaType(message),
    'decrypt-fail': pinInChatMessage || reactionMessage ? 'hide' : undefined,
  }
}

function deviceIdentity({ inner, config }: SendingState): BinaryNode {
  config.logger.debug('adding device identity')
  const { account } = inner.authState.creds
  return { tag: 'device-identity', attrs: {}, content: encodeSignedDeviceIdentity(account!, true) }
}

function reportingNodes(
  { config }: SendingState,
  { id, jid }: Outgoing,
  message: MessageContent | undefined,
): BinaryNode[] {
  if (!message || !shouldIncludeReportingToken(message)) return []
  try {
    const key = { id, fromMe: true, remoteJid: jid }
    const node = getMessageReportingToken(encodeMessage(message), message, key)
    if (!node) return []
    config.logger.trace({ jid }, 'added reporting token to message')
    return [node]
  } catch (error) {
    config.logger.warn({ jid, trace: (error as Error).stack }, 'failed to attach reporting token')
    return []
  }
}
