import { createHash, createHmac } from 'node:crypto'
import { PrivateKey, PublicKey } from '@signalapp/libsignal-client'
import { expect, test } from 'vitest'
import { proto } from '../../../ZIZidur'
import type { BrowserIdentity } from '../../Types/config'
import type { BinaryNode } from '../../WABinary/types'
import { initAuthCreds } from '../keys/auth-utils'
import { Browsers } from './browser-utils'
import {
  configureSuccessfulPairing,
  encodeSignedDeviceIdentity,
  generateLoginNode,
  generateRegistrationNode,
} from './validate-connection'

const config = {
  version: [2, 3000, 1035194821] as [number, number, number],
  browser: Browsers.ubuntu('Ondrevo RIZA'),
  syncFullHistory: false,
  countryCode: 'US',
}
const creds = { ...initAuthCreds(), registrationId: 1234, advSecretKey: Buffer.alloc(32, 7).toString('base64') }

const overTheWire = (payload: proto.ClientPayload) =>
  proto.ClientPayload.toObject(proto.ClientPayload.decode(proto.ClientPayload.encode(payload).finish()), {
    longs: String,
  })
const shared = {
  connectType: 1,
  connectReason: 1,
  webInfo: { webSubPlatform: 0 },
  userAgent: {
    platform: 14,
    appVersion: { primary: 2, secondary: 3000, tertiary: 1035194821 },
    mcc: '000',
    mnc: '000',
    osVersion: '0.1',
    device: 'Desktop',
    osBuildNumber: '0.1',
    releaseChannel: 0,
    localeLanguageIso6391: 'en',
    localeCountryIso31661Alpha2: 'US',
  },
}

test('a linked device logs in with its own address', () => {
  const login = { ...shared, username: '123456789', passive: true, pull: true, lidDbMigrated: false }
  expect(overTheWire(generateLoginNode('123456789:7@s.whatsapp.net', config))).toEqual({ ...login, device: 7 })
  const named = { ...config, pushName: 'Anna' }
  expect(overTheWire(generateLoginNode('123456789@s.whatsapp.net', named))).toEqual({ ...login, pushName: 'Anna' })
})

test('a new device registers with its keys and properties', () => {
  const { devicePairingData, ...rest } = overTheWire(generateRegistrationNode(creds, { ...config, pushName: '' }))
  expect(rest).toEqual({ ...shared, passive: false, pull: false })

  const { deviceProps, ...keys } = devicePairingData as proto.ClientPayload.DevicePairingRegistrationData
  const expected = {
    eRegid: [0, 0, 4, 210],
    eKeytype: [5],
    eIdent: [...creds.signedIdentityKey.public],
    eSkeyId: [0, 0, 1],
    eSkeyVal: [...creds.signedPreKey.keyPair.public],
    eSkeySig: [...creds.signedPreKey.signature],
    buildHash: [...createHash('md5').update('2.3000.1035194821').digest()],
  }
  expect(Object.fromEntries(Object.entries(keys).map(([name, bytes]) => [name, [...(bytes as Uint8Array)]]))).toEqual(
    expected,
  )
  expect(proto.DeviceProps.decode(deviceProps!)).toMatchObject({
    os: 'Ubuntu',
    platformType: proto.DeviceProps.PlatformType.CHROME,
    requireFullSync: false,
    version: { primary: 10, secondary: 15, tertiary: 7 },
    historySyncConfig: { storageQuotaMb: 10240, supportGroupHistory: false, supportMessageAssociation: true },
  })
})

test.each<[BrowserIdentity, boolean, number, number]>([
  [['Mac OS', 'Desktop', '14.4.1'], true, 3, 7],
  [['Windows', 'Desktop', '10'], true, 4, 7],
  [['Mac OS', 'Desktop', '14.4.1'], false, 0, 7],
  [['Mac OS', 'Firefox', '14.4.1'], true, 0, 2],
  [['Mac OS', 'Unknown', '14.4.1'], true, 0, 1],
])('%j with full history %s shows as sub-platform %i and platform %i', (browser, syncFullHistory, sub, platform) => {
  const payload = generateRegistrationNode(creds, { ...config, browser, syncFullHistory })
  expect(payload.webInfo?.webSubPlatform).toBe(sub)
  expect(proto.DeviceProps.decode(payload.devicePairingData!.deviceProps!).platformType).toBe(platform)
})

const { E2EE, HOSTED } = proto.ADVEncryptionType
const accountKey = PrivateKey.generate()
const accountPublic = accountKey.getPublicKey().getPublicKeyBytes()

/** The phone's pair-success IQ, with an HMAC under the QR code's secret; `flip` corrupts one bit of the named part. */
function pairSuccess({ accountType = E2EE, deviceType = E2EE, flip = '' } = {}): BinaryNode {
  const flipped = (name: string, bytes: Uint8Array) =>
    name === flip ? Buffer.from(bytes).fill(bytes[9]! ^ 1, 9, 10) : bytes
  const device = { rawId: 5, timestamp: 1700000000, keyIndex: 3, accountType, deviceType }
  const details = proto.ADVDeviceIdentity.encode(device).finish()
  const signedMessage = [Buffer.from([6, deviceType === HOSTED ? 5 : 0]), details, creds.signedIdentityKey.public]
  const identity = proto.ADVSignedDeviceIdentity.encode({
    details,
    accountSignatureKey: accountPublic,
    accountSignature: flipped('signature', accountKey.sign(Buffer.concat(signedMessage))),
  }).finish()
  const hmac = createHmac('sha256', Buffer.alloc(32, 7))
    .update(accountType === HOSTED ? Buffer.from([6, 5]) : '')
    .update(identity)
    .digest()
  const content = proto.ADVSignedDeviceIdentityHMAC.encode({
    details: identity,
    hmac: flipped('hmac', hmac),
    accountType,
  }).finish()
  return {
    tag: 'iq',
    attrs: { id: '17', type: 'set' },
    content: [
      {
        tag: 'pair-success',
        attrs: {},
        content: [
          { tag: 'device-identity', attrs: {}, content },
          { tag: 'device', attrs: { jid: '123:7@s.whatsapp.net', lid: '456:7@lid' } },
          { tag: 'platform', attrs: { name: 'smba' } },
        ],
      },
    ],
  }
}

test.each([
  { accountType: E2EE, deviceType: E2EE },
  { accountType: HOSTED, deviceType: E2EE },
  { accountType: E2EE, deviceType: HOSTED },
])('a pairing is signed by this device and answered: %j', types => {
  const { reply, creds: update } = configureSuccessfulPairing(pairSuccess(types), creds)

  const account = update.account!
  const signed = Buffer.concat([Buffer.from([6, 1]), account.details!, creds.signedIdentityKey.public, accountPublic])
  const ownKey = PublicKey.deserialize(Buffer.from([5, ...creds.signedIdentityKey.public]))
  expect(ownKey.verify(signed, Buffer.from(account.deviceSignature!))).toBe(true)

  expect(update).toMatchObject({
    me: { id: '123:7@s.whatsapp.net', lid: '456:7@lid' },
    platform: 'smba',
    signalIdentities: [{ identifier: { name: '456:7@lid', deviceId: 0 } }],
  })
  expect([...update.signalIdentities![0]!.identifierKey]).toEqual([5, ...accountPublic])
  expect([...account.accountSignatureKey!]).toEqual([...accountPublic])

  const content = encodeSignedDeviceIdentity(account, false)
  expect(proto.ADVSignedDeviceIdentity.decode(content).accountSignatureKey).toBeUndefined()
  expect(reply).toEqual({
    tag: 'iq',
    attrs: { to: '@s.whatsapp.net', type: 'result', id: '17' },
    content: [
      {
        tag: 'pair-device-sign',
        attrs: {},
        content: [{ tag: 'device-identity', attrs: { 'key-index': '3' }, content }],
      },
    ],
  })
})

test('a pairing with one wrong bit or a missing part is refused', () => {
  const pair = (stanza: BinaryNode) => () => configureSuccessfulPairing(stanza, creds)
  expect(pair(pairSuccess({ flip: 'hmac' }))).toThrow('Invalid account signature')
  expect(pair(pairSuccess({ flip: 'signature' }))).toThrow('Failed to verify account signature')
  expect(pair({ tag: 'iq', attrs: {} })).toThrow('Missing device-identity or device in pair success node')
})

test('a device identity reloaded from JSON is encoded to the same bytes', () => {
  const { account } = configureSuccessfulPairing(pairSuccess(), creds).creds
  const reloaded = JSON.parse(JSON.stringify(account)) as proto.ADVSignedDeviceIdentity
  expect(encodeSignedDeviceIdentity(reloaded, true)).toEqual(encodeSignedDeviceIdentity(account!, true))
  expect(proto.ADVSignedDeviceIdentity.decode(encodeSignedDeviceIdentity(reloaded, true)).accountSignatureKey).toEqual(
    account!.accountSignatureKey,
  )
})
