import { proto } from '../../../ZIZidur'
import {
  KEY_BUNDLE_TYPE,
  WA_ADV_ACCOUNT_SIG_PREFIX,
  WA_ADV_DEVICE_SIG_PREFIX,
  WA_ADV_HOSTED_ACCOUNT_SIG_PREFIX,
} from '../../Defaults/constants'
import type { AuthenticationCreds, CurveKeyPair } from '../../Types/auth'
import type { SocketConfig } from '../../Types/config'
import { StatusError } from '../../Types/status-error'
import { getBinaryNodeChild, getBinaryNodeChildBuffer } from '../../WABinary/generic-utils'
import { jidDecode, USER_SERVER_JID } from '../../WABinary/jid-utils'
import type { BinaryNode } from '../../WABinary/types'
import { Curve, hmacSign, md5 } from '../common/crypto'
import { encodeBigEndian } from '../common/numbers'
import { createSignalIdentity } from '../keys/signal'
import { getPlatformType } from './browser-utils'

const { HOSTED } = proto.ADVEncryptionType

type ClientConfig = Pick<SocketConfig, 'version' | 'browser' | 'syncFullHistory' | 'countryCode' | 'pushName'>

/** The client payload that a paired device sends at the end of the handshake. */
export function generateLoginNode(ownJid: string, config: ClientConfig): proto.ClientPayload {
  const own = jidDecode(ownJid)
  if (!own) throw new Error('the own address in the credentials is none')
  return proto.ClientPayload.fromObject({
    ...getClientPayload(config),
    passive: true,
    pull: true,
    username: Number(own.user),
    device: own.device,
    lidDbMigrated: false,
  })
}

/** The client payload of an unpaired device: the keys and properties that the phone will link. */
export function generateRegistrationNode(
  { registrationId, signedPreKey, signedIdentityKey }: AuthenticationCreds,
  config: ClientConfig,
): proto.ClientPayload {
  return proto.ClientPayload.fromObject({
    ...getClientPayload(config),
    passive: false,
    pull: false,
    devicePairingData: {
      eRegid: encodeBigEndian(registrationId),
      eKeytype: KEY_BUNDLE_TYPE,
      eIdent: signedIdentityKey.public,
      eSkeyId: encodeBigEndian(signedPreKey.keyId, 3),
      eSkeyVal: signedPreKey.keyPair.public,
      eSkeySig: signedPreKey.signature,
      buildHash: md5(Buffer.from(config.version.join('.'))),
      deviceProps: proto.DeviceProps.encode(getDeviceProps(config)).finish(),
    },
  })
}

const getClientPayload = (config: ClientConfig): proto.ClientPayload => ({
  connectType: proto.ClientPayload.ConnectType.WIFI_UNKNOWN,
  connectReason: proto.ClientPayload.ConnectReason.USER_ACTIVATED,
  userAgent: getUserAgent(config),
  webInfo: getWebInfo(config),
  pushName: config.pushName || undefined,
})

function getUserAgent({ version, countryCode }: ClientConfig): proto.ClientPayload.UserAgent {
  const [primary, secondary, tertiary] = version
  return {
    platform: proto.ClientPayload.UserAgent.Platform.WEB,
    appVersion: { primary, secondary, tertiary },
    mcc: '000',
    mnc: '000',
    osVersion: '0.1',
    device: 'Desktop',
    osBuildNumber: '0.1',
    releaseChannel: proto.ClientPayload.UserAgent.ReleaseChannel.RELEASE,
    localeLanguageIso6391: 'en',
    localeCountryIso31661Alpha2: countryCode,
  }
}

/** The phone sends the full history only to clients that it takes for desktop apps. */
function getWebInfo({ browser: [os, browser], syncFullHistory }: ClientConfig): proto.ClientPayload.WebInfo {
  const { WebSubPlatform } = proto.ClientPayload.WebInfo
  const isDesktopApp = syncFullHistory && browser === 'Desktop'
  if (isDesktopApp && os === 'Mac OS') return { webSubPlatform: WebSubPlatform.DARWIN }
  if (isDesktopApp && os === 'Windows') return { webSubPlatform: WebSubPlatform.WIN32 }
  return { webSubPlatform: WebSubPlatform.WEB_BROWSER }
}

const getDeviceProps = ({ browser: [os, browser], syncFullHistory }: ClientConfig): proto.DeviceProps => ({
  os,
  version: { primary: 10, secondary: 15, tertiary: 7 },
  platformType: getPlatformType(browser),
  requireFullSync: syncFullHistory,
  historySyncConfig: {
    storageQuotaMb: 10240,
    inlineInitialPayloadInE2EeMsg: true,
    supportCallLogHistory: false,
    supportBotUserAgentChatHistory: true,
    supportCagReactionsAndPolls: true,
    supportBizHostedMsg: true,
    supportRecentSyncChunkMessageCountTuning: true,
    supportHostedGroupMsg: true,
    supportFbidBotChatHistory: true,
    supportMessageAssociation: true,
    supportGroupHistory: false,
  },
})

/**
 * Handles pair-success: verifies the device identity's HMAC and account signature, adds the device signature, and
 * returns the reply IQ and the credentials update. It sends and stores nothing.
 */
export function configureSuccessfulPairing(
  stanza: BinaryNode,
  { advSecretKey, signedIdentityKey, signalIdentities }: AuthenticationCreds,
): { creds: Partial<AuthenticationCreds>; reply: BinaryNode } {
  const pairSuccess = getBinaryNodeChild(stanza, 'pair-success')
  const wrapped = getBinaryNodeChildBuffer(pairSuccess, 'device-identity')
  const device = getBinaryNodeChild(pairSuccess, 'device')?.attrs
  if (!wrapped || !device?.jid) {
    throw new StatusError('Missing device-identity or device in pair success node', { data: stanza })
  }

  const account = proto.ADVSignedDeviceIdentity.decode(unwrapIdentity(wrapped, advSecretKey))
  const keyIndex = signAsDevice(account, signedIdentityKey)

  const { jid, lid } = device
  const signedIdentity: BinaryNode = {
    tag: 'device-identity',
    attrs: { 'key-index': keyIndex.toString() },
    content: encodeSignedDeviceIdentity(account, false),
  }
  return {
    reply: {
      tag: 'iq',
      attrs: { to: USER_SERVER_JID, type: 'result', id: stanza.attrs.id },
      content: [{ tag: 'pair-device-sign', attrs: {}, content: [signedIdentity] }],
    },
    creds: {
      account,
      me: { id: jid, name: getBinaryNodeChild(pairSuccess, 'biz')?.attrs.name, lid },
      signalIdentities: [...(signalIdentities ?? []), createSignalIdentity(lid ?? jid, account.accountSignatureKey!)],
      platform: getBinaryNodeChild(pairSuccess, 'platform')?.attrs.name,
    },
  }
}

/** Verifies the HMAC, which only a phone that shares our ADV secret can compute, and returns the signed identity. */
function unwrapIdentity(wrapped: Uint8Array, advSecretKey: string): Uint8Array {
  const { details, hmac, accountType } = proto.ADVSignedDeviceIdentityHMAC.decode(wrapped)
  if (details && hmac) {
    const prefix = accountType === HOSTED ? WA_ADV_HOSTED_ACCOUNT_SIG_PREFIX : new Uint8Array()
    const expected = hmacSign(Buffer.concat([prefix, details]), Buffer.from(advSecretKey, 'base64'))
    if (Buffer.compare(hmac, expected) === 0) return details
  }
  throw new StatusError('Invalid account signature')
}

/** Verifies the account signature, adds the device signature to `account` in place, and returns the key index. */
function signAsDevice(account: proto.ADVSignedDeviceIdentity, identityKey: CurveKeyPair): number {
  const { details, accountSignatureKey, accountSignature } = account
  if (!details || !accountSignatureKey || !accountSignature) throw new StatusError('Failed to verify account signature')
  const { deviceType, keyIndex } = proto.ADVDeviceIdentity.decode(details)

  // This prefix depends on the device type, the HMAC's on the account type
  const accountPrefix = deviceType === HOSTED ? WA_ADV_HOSTED_ACCOUNT_SIG_PREFIX : WA_ADV_ACCOUNT_SIG_PREFIX
  const accountMessage = Buffer.concat([accountPrefix, details, identityKey.public])
  if (!Curve.verify(accountSignatureKey, accountMessage, accountSignature)) {
    throw new StatusError('Failed to verify account signature')
  }
  if (typeof keyIndex !== 'number') throw new StatusError('Missing key index in the device identity')

  const deviceMessage = [WA_ADV_DEVICE_SIG_PREFIX, details, identityKey.public, accountSignatureKey]
  account.deviceSignature = Curve.sign(identityKey.private, Buffer.concat(deviceMessage))
  return keyIndex
}

/** The service knows the account's key, so the pairing reply leaves it out; other devices need it. */
export function encodeSignedDeviceIdentity(
  account: proto.ADVSignedDeviceIdentity,
  includeSignatureKey: boolean,
): Uint8Array {
  const accountSignatureKey =
    includeSignatureKey && account.accountSignatureKey?.length ? account.accountSignatureKey : null
  return proto.ADVSignedDeviceIdentity.encode({ ...account, accountSignatureKey }).finish()
}
