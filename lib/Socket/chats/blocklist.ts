import { StatusError } from '../../Types/status-error'
import { getBinaryNodeChild, getBinaryNodeChildren } from '../../WABinary/generic-utils'
import { isAnyLidUser, isAnyPnUser, jidNormalizedUser, USER_SERVER_JID } from '../../WABinary/jid-utils'
import type { CoreSocket } from '../core'
import { queryAnswered } from '../query-answered'

export async function fetchBlocklist({ query }: CoreSocket): Promise<string[]> {
  const answer = await query({ tag: 'iq', attrs: { xmlns: 'blocklist', to: USER_SERVER_JID, type: 'get' } })
  const items = getBinaryNodeChildren(getBinaryNodeChild(answer, 'list'), 'item')
  return items.flatMap(({ attrs: { jid } }) => jid ?? [])
}

/** The server keys the blocklist by LID. Blocking also requires the PN. */
export async function updateBlockStatus(core: CoreSocket, jid: string, action: 'block' | 'unblock'): Promise<void> {
  const lid = await lidOf(core, jid)
  const pn = action === 'block' ? await pnOf(core, jid) : undefined
  await queryAnswered(core, {
    tag: 'iq',
    attrs: { xmlns: 'blocklist', to: USER_SERVER_JID, type: 'set' },
    content: [{ tag: 'item', attrs: { action, jid: lid, pn_jid: pn } }],
  })
}

async function lidOf({ signalRepository }: CoreSocket, jid: string): Promise<string> {
  const user = jidNormalizedUser(jid)
  if (isAnyLidUser(user)) return user
  if (!isAnyPnUser(user)) throw badJid(`Invalid jid: ${jid}`)
  const lid = await signalRepository.lidMapping.getLIDForPN(user)
  if (!lid) throw badJid(`Unable to resolve LID for PN JID: ${jid}`)
  return lid
}

async function pnOf({ signalRepository }: CoreSocket, jid: string): Promise<string> {
  const user = jidNormalizedUser(jid)
  if (isAnyPnUser(user)) return user
  const pn = await signalRepository.lidMapping.getPNForLID(user)
  if (!pn) throw badJid(`Unable to resolve PN JID for LID: ${jid}`)
  return jidNormalizedUser(pn)
}

const badJid = (message: string) => new StatusError(message, { statusCode: 400 })
