import { USER_SERVER } from '../Defaults/settings'
import type { ProtocolAddress } from '../Types/auth'
import { HOSTED_DEVICE, jidDecode, jidEncode, WAJIDDomains } from '../WABinary/jid-utils'

const { WHATSAPP, LID, HOSTED, HOSTED_LID } = WAJIDDomains

/** A device's Signal address, `user[_domain].device`: the id of its rows in the key store. */
export function addressOf(jid: string): string {
  const { name, deviceId } = protocolAddressOf(jid)
  return `${name}.${deviceId}`
}

export function protocolAddressOf(jid: string): ProtocolAddress {
  const { user, server, domainType, device = 0 } = decode(jid)
  if (!user) {
    throw new Error(
      `JID decoded but user is empty: "${jid}" -> user: "${user}", server: "${server}", device: ${device}`,
    )
  }
  if (device === HOSTED_DEVICE && server !== 'hosted' && server !== 'hosted.lid') {
    throw new Error(`Unexpected non-hosted device JID with device 99. This ID seems invalid. ID:${jid}`)
  }
  return { name: domainType === WHATSAPP ? user : `${user}_${domainType}`, deviceId: device }
}

/** A device's PN JID, normalised; `undefined` for a LID. */
export function phoneNumberOf(jid: string): string | undefined {
  const { user, domainType, device } = decode(jid)
  if (domainType === LID || domainType === HOSTED_LID) return undefined
  return jidEncode(user, domainType === HOSTED ? 'hosted' : USER_SERVER, device)
}

/** The Signal addresses of one device, by PN and by LID. Device 99 is on the hosted servers. */
export function deviceAddresses(pnUser: string, lidUser: string, device: number): [pn: string, lid: string] {
  const [pnServer, lidServer] = device === HOSTED_DEVICE ? ['hosted', 'hosted.lid'] : [USER_SERVER, 'lid']
  return [addressOf(jidEncode(pnUser, pnServer, device)), addressOf(jidEncode(lidUser, lidServer, device))]
}

function decode(jid: string) {
  const parts = jidDecode(jid)
  if (!parts) throw new Error(`Not a JID: "${jid}"`)
  return parts
}
