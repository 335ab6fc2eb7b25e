/*
 * Pairs a new device over an open connection. `offerPairing` reads the registration keys,
 * registers one shared offer under several refs and sends those refs to the client. Taking up the
 * offer means calling `accept`, which sends the signed identity, checks the countersigned reply,
 * stores the device in the account and tells the client to restart. If a check of the reply
 * throws, the account stays unchanged.
 */
import { randomBytes } from 'node:crypto'
import { USER_SERVER } from '../../lib/Defaults/settings'
import { type BinaryNode, getBinaryNodeChild } from '../../lib/WABinary'
import { proto } from '../../ZIZidur'
import type { Account } from './accounts'
import { ClientDevice } from './client-device'
import type { Connection } from './connection'
import { checkDeviceIdentity } from './device-identity'
import { deviceAddress, type KeyBundle } from './devices'
import { checkSignedPreKey } from './signal-store'
import type { ServiceState } from './state'

const REFS = 6
const RESTART_REQUIRED = 515

/** Sends an unpaired client the refs for its QR codes. Scanning any one of them pairs it. */
export function offerPairing(
  connection: Connection,
  registration: proto.ClientPayload.DevicePairingRegistrationData,
  noiseKey: Uint8Array,
  { offers }: ServiceState,
): void {
  const keys = readKeys(registration)
  const refs = Array.from({ length: REFS }, () => randomBytes(24).toString('base64'))
  // Runs on acceptance and again on close; deleting a ref twice does no harm.
  const withdraw = () => {
    for (const ref of refs) offers.delete(ref)
  }

  async function accept(account: Account, keyIndex: number, identityWithHmac: Uint8Array): Promise<ClientDevice> {
    // Comes before the first await, so a second scan finds none of the refs while this pairing is
    // under way.
    withdraw()
    const reply = await connection.ask(pairSuccess(account, keyIndex, identityWithHmac))
    checkReply(reply, identityWithHmac, keys.identityKey, keyIndex)
    // The key index doubles as the device number, matching the JIDs that `pairSuccess` has sent.
    const device = new ClientDevice(account, keyIndex, keyIndex, noiseKey, keys)
    account.devices.set(device.number, device)
    // The device is already in the account at this point, so the client's next login can find it.
    connection.streamError({ code: RESTART_REQUIRED })
    return device
  }

  connection.offer = { accept }
  for (const ref of refs) offers.set(ref, connection.offer)
  connection.socket.once('close', withdraw)
  connection.send({
    tag: 'iq',
    attrs: { from: USER_SERVER, type: 'set', id: 'pair-device', xmlns: 'md' },
    content: [
      {
        tag: 'pair-device',
        attrs: {},
        content: refs.map(ref => ({ tag: 'ref', attrs: {}, content: Buffer.from(ref) })),
      },
    ],
  })
}

/**
 * Runs before any ref exists, so a registration with a missing field throws without leaving an
 * offer behind.
 */
function readKeys(registration: proto.ClientPayload.DevicePairingRegistrationData): Omit<KeyBundle, 'preKey'> {
  const { eRegid, eIdent, eSkeyId, eSkeyVal, eSkeySig } = registration
  if (!eRegid || !eIdent || !eSkeyId || !eSkeyVal || !eSkeySig) throw new Error('an incomplete registration')
  // The reads throw on too few bytes: the registration id needs four and the prekey id three,
  // where 00 00 05 gives 5.
  const keys = {
    registrationId: Buffer.from(eRegid).readUInt32BE(),
    identityKey: eIdent,
    signedPreKey: { id: Buffer.from(eSkeyId).readUIntBE(0, 3), key: eSkeyVal, signature: eSkeySig },
  }
  checkSignedPreKey(keys)
  return keys
}

/** The `pair-success` IQ: the new device's JIDs and its identity as signed by the phone. */
function pairSuccess({ pn, lid, name }: Account, number: number, identityWithHmac: Uint8Array): BinaryNode {
  return {
    tag: 'iq',
    attrs: { type: 'set', xmlns: 'md', t: `${Math.floor(Date.now() / 1000)}` },
    content: [
      {
        tag: 'pair-success',
        attrs: {},
        content: [
          { tag: 'device-identity', attrs: {}, content: identityWithHmac },
          { tag: 'biz', attrs: { name } },
          { tag: 'device', attrs: { jid: deviceAddress(pn, number), lid: lid && deviceAddress(lid, number) } },
          { tag: 'platform', attrs: { name: 'android' } },
        ],
      },
    ],
  }
}

/** The device must countersign the identity, and send it back without the account signature key. */
function checkReply(reply: BinaryNode, identityWithHmac: Uint8Array, identityKey: Uint8Array, keyIndex: number): void {
  const node = getBinaryNodeChild(getBinaryNodeChild(reply, 'pair-device-sign'), 'device-identity')
  if (!(node?.content instanceof Uint8Array)) throw new Error('the new device has not signed')
  // Attributes are text, so the index is compared as a string: 3 matches "3" but not "03".
  if (node.attrs['key-index'] !== `${keyIndex}`) throw new Error('the new device has signed for another key index')
  const signed = proto.ADVSignedDeviceIdentity.decode(node.content)
  if (signed.accountSignatureKey) throw new Error("the new device has sent the phone's key along")

  // The reply lacks the account signature key, so it is taken from the identity that was sent out,
  // and the check gets both halves together.
  const { details } = proto.ADVSignedDeviceIdentityHMAC.decode(identityWithHmac)
  const { accountSignatureKey } = proto.ADVSignedDeviceIdentity.decode(details!)
  checkDeviceIdentity({ ...signed, accountSignatureKey }, identityKey)
}
