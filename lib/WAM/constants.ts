/** The record type and flags, in the low nibble of a record's first byte. */
export const FLAG_GLOBAL = 0
export const FLAG_EVENT = 1
export const FLAG_FIELD = 2
/** The record is the last one of its event. */
export const FLAG_EXTENDED = 4
/** The id takes two bytes. */
export const FLAG_BYTE = 8

export type WAMChannel = 'regular' | 'private'
/** Maps an enum's names to their integer values. */
export type WAMEnumeration = Readonly<Record<string, number>>

export interface WAMGlobal {
  name: string
  id: number
  type: 'string' | 'integer' | 'boolean' | WAMEnumeration
  channels: readonly WAMChannel[]
}

export interface WAMEvent {
  name: string
  id: number
  /** Field name to field id and type. Empty for an event whose fields are unknown, which is sent without any. */
  props: Readonly<
    Record<string, readonly [id: number, type: 'string' | 'integer' | 'boolean' | 'timer' | WAMEnumeration]>
  >
  wamChannel: WAMChannel
  privateStatsIdInt?: number
  weight: number
}

const BOTH = ['regular', 'private'] as const

const PLATFORM = {
  IPHONE: 1,
  ANDROID: 2,
  BB: 3,
  BBX: 7,
  S40: 4,
  SYMBIAN: 5,
  WP: 6,
  WEBCLIENT: 8,
  OSMETA: 11,
  ENT: 12,
  SMBA: 13,
  KAIOS: 14,
  SMBI: 15,
  WINDOWS: 16,
  WEB: 17,
  PORTAL: 18,
  BLOKS: 19,
  BLUEA: 20,
  BLUEI: 21,
  FBLITEA: 22,
  GREENA: 23,
  GREENI: 24,
  IGDA: 25,
  IGDI: 26,
  IGLITEA: 27,
  MLITEA: 28,
  MSGRA: 29,
  MSGRI: 30,
  MSGRP: 31,
  MSGRW: 32,
  IGDW: 33,
  PAGE: 34,
  MSGRDM: 35,
  MSGRDW: 36,
  MSGROM: 37,
  MSGROC: 38,
  MSGRM: 43,
  IGDM: 44,
  WEARM: 45,
  CAPI: 46,
  XR: 47,
  MACOS: 48,
  WAMETA_REPL: 49,
  ARDEV: 50,
  WEAROS: 51,
  MSGRVR: 52,
  BLUEW: 53,
  IPHONEWAMETATEST: 54,
  MSGRAR: 57,
  IPAD: 58,
  WAVOIP_CLI: 59,
  MSGRT: 60,
  IGDT: 61,
  ANDROIDWAMETATEST: 62,
  MSGRSG: 63,
  IGDSG: 64,
  INTEROP: 65,
  INTEROP_MSGR: 66,
  IGDVR: 67,
  WASG: 68,
  BLUEVR: 69,
  TEST: 9,
  UNKNOWN: 10,
}

export const WEB_GLOBALS: readonly WAMGlobal[] = [
  { name: 'abKey2', id: 4473, type: 'string', channels: ['regular'] },
  { name: 'appBuild', id: 1657, type: { DEBUG: 1, ALPHA: 2, BETA: 3, RELEASE: 4 }, channels: BOTH },
  { name: 'appIsBetaRelease', id: 21, type: 'boolean', channels: BOTH },
  { name: 'appVersion', id: 17, type: 'string', channels: BOTH },
  { name: 'beaconSessionId', id: 18529, type: 'integer', channels: ['regular'] },
  { name: 'browser', id: 779, type: 'string', channels: ['regular'] },
  { name: 'browserVersion', id: 295, type: 'string', channels: ['regular'] },
  { name: 'datacenter', id: 2795, type: 'string', channels: ['regular'] },
  {
    name: 'deviceClassification',
    id: 14507,
    type: { MOBILE: 0, TABLET: 1, WEARABLES: 2, VR: 3, DESKTOP: 4, FOLDABLE: 5, AR_GLASS: 6, UNDEFINED: 100 },
    channels: ['regular'],
  },
  { name: 'deviceName', id: 13, type: 'string', channels: BOTH },
  { name: 'deviceVersion', id: 4505, type: 'string', channels: ['regular'] },
  { name: 'expoKey', id: 5029, type: 'string', channels: BOTH },
  { name: 'isInCohort', id: 19129, type: 'boolean', channels: ['regular'] },
  { name: 'mcc', id: 5, type: 'integer', channels: BOTH },
  { name: 'memClass', id: 655, type: 'integer', channels: BOTH },
  { name: 'mnc', id: 3, type: 'integer', channels: BOTH },
  { name: 'networkIsWifi', id: 23, type: 'boolean', channels: ['regular'] },
  { name: 'numCpu', id: 10317, type: 'integer', channels: ['regular'] },
  { name: 'ocVersion', id: 6251, type: 'integer', channels: BOTH },
  { name: 'osVersion', id: 15, type: 'string', channels: BOTH },
  { name: 'platform', id: 11, type: PLATFORM, channels: BOTH },
  { name: 'psCountryCode', id: 6833, type: 'string', channels: ['private'] },
  { name: 'psId', id: 6005, type: 'string', channels: ['private'] },
  { name: 'serviceImprovementOptOut', id: 13293, type: 'boolean', channels: BOTH },
  { name: 'streamId', id: 3543, type: 'integer', channels: BOTH },
  { name: 'wametaLoggerTestFilter', id: 15881, type: 'string', channels: BOTH },
  { name: 'webcBucket', id: 875, type: 'string', channels: ['regular'] },
  { name: 'webcEnv', id: 633, type: { PROD: 0, INTERN: 1, DEV: 2, E2E: 3 }, channels: ['regular'] },
  { name: 'webcNativeAutolaunch', id: 1009, type: 'boolean', channels: ['regular'] },
  { name: 'webcNativeBetaUpdates', id: 1007, type: 'boolean', channels: ['regular'] },
  { name: 'webcPhoneAppVersion', id: 1005, type: 'string', channels: ['regular'] },
  { name: 'webcPhoneCharging', id: 783, type: 'boolean', channels: ['regular'] },
  { name: 'webcPhoneDeviceManufacturer', id: 829, type: 'string', channels: ['regular'] },
  { name: 'webcPhoneDeviceModel', id: 831, type: 'string', channels: ['regular'] },
  { name: 'webcPhoneOsBuildNumber', id: 833, type: 'string', channels: ['regular'] },
  { name: 'webcPhoneOsVersion', id: 835, type: 'string', channels: ['regular'] },
  { name: 'webcPhonePlatform', id: 707, type: PLATFORM, channels: ['regular'] },
  { name: 'webcRevision', id: 18491, type: 'integer', channels: ['regular'] },
  { name: 'webcTabId', id: 3727, type: 'string', channels: ['regular'] },
  { name: 'webcWebArch', id: 6605, type: 'string', channels: ['regular'] },
  { name: 'webcWebDeviceManufacturer', id: 6599, type: 'string', channels: ['regular'] },
  { name: 'webcWebDeviceModel', id: 6601, type: 'string', channels: ['regular'] },
  { name: 'webcWebOsReleaseNumber', id: 6603, type: 'string', channels: ['regular'] },
  {
    name: 'webcWebPlatform',
    id: 899,
    type: {
      WEB: 1,
      WIN32: 2,
      DARWIN: 3,
      IOS_TABLET: 4,
      ANDROID_TABLET: 5,
      WINSTORE: 6,
      MACSTORE: 7,
      DARWIN_BETA: 8,
      WIN32_BETA: 9,
      PWA: 10,
      WIN_HYBRID: 11,
    },
    channels: BOTH,
  },
  { name: 'yearClass', id: 689, type: 'integer', channels: BOTH },
  { name: 'yearClass2016', id: 2617, type: 'integer', channels: BOTH },
  { name: 'commitTime', id: 47, type: 'integer', channels: BOTH },
  { name: 'sequenceNumber', id: 3433, type: 'integer', channels: BOTH },
]

export const WEB_EVENTS: readonly WAMEvent[] = [
  {
    name: 'WamDroppedEvent',
    id: 4358,
    props: { droppedEventCode: [1, 'integer'], droppedEventCount: [2, 'integer'], isFromWamsys: [3, 'boolean'] },
    wamChannel: 'regular',
    weight: 1,
  },
  {
    name: 'MetaVerifiedInteraction',
    id: 4870,
    props: {},
    wamChannel: 'private',
    privateStatsIdInt: 113760892,
    weight: 1,
  },
  { name: 'WebHdMediaAwarenessInteraction', id: 5426, props: {}, wamChannel: 'regular', weight: 1 },
  { name: 'GraphqlCatalogRequest', id: 3206, props: {}, wamChannel: 'private', privateStatsIdInt: 0, weight: 1 },
  { name: 'UiRevokeAction', id: 3298, props: {}, wamChannel: 'regular', weight: 1 },
  { name: 'LwiEntryPointImpression', id: 2906, props: {}, wamChannel: 'regular', weight: 1 },
  { name: 'EphemeralSyncResponseSend', id: 4778, props: {}, wamChannel: 'regular', weight: 1 },
  {
    name: 'ChatMute',
    id: 2280,
    props: {
      actionConducted: [3, { MUTE: 1, UNMUTE: 2, EXPIRE: 3 }],
      chatMuteNotificationChoice: [5, { NO_NOTIFICATIONS_WHEN_MUTED: 1, YES_NOTIFICATIONS_WHEN_MUTED: 2 }],
      muteChatType: [4, { ONE_ON_ONE: 1, GROUP: 2, CHANNEL: 3, INTEROP: 4, INORGANIC_NOTIFICATION: 5 }],
      muteDuration: [1, 'timer'],
      muteEntryPoint: [
        6,
        {
          CHAT_LIST_SCREEN: 1,
          CONTACT_INFO: 2,
          CONVERSATION_SCREEN: 3,
          CHAT_MORE_OPTIONS: 4,
          CHAT_LONG_PRESS_OPTIONS: 5,
          INORGANIC_NOTIFICATION: 6,
          LIST_BASED_MUTE: 7,
        },
      ],
      muteGroupSize: [2, 'integer'],
      waOfficialAccountName: [7, { WHATSAPP_CHATPSA: 1 }],
    },
    wamChannel: 'regular',
    weight: 1,
  },
  { name: 'AdvMetadataCreationFailure', id: 3048, props: {}, wamChannel: 'regular', weight: 1 },
  { name: 'GroupJourney', id: 4512, props: {}, wamChannel: 'regular', weight: 1 },
  {
    name: 'CoexPrivacySysMsg',
    id: 5204,
    props: {
      coexStatusReplyPrivacyDisclaimerUserAction: [8, { DISPLAYED: 1, TAPPED: 2 }],
      coexSysMsgBusinessId: [1, 'string'],
      coexSysMsgInsertionChannel: [9, { CHAT_OPEN: 0, MESSAGE_RECEIVE: 1, HISTORY_SYNC: 2 }],
      coexSysMsgInsertionErrorCode: [2, 'integer'],
      coexSysMsgInsertionErrorMsg: [3, 'string'],
      coexSysMsgInsertionSuccess: [4, 'boolean'],
      coexSysMsgIsSelf: [5, 'boolean'],
      coexSysMsgMultiDeviceId: [6, 'integer'],
      coexSysMsgStateTransitionAttempt: [7, { E2EE_TO_HOSTED: 0, HOSTED_TO_E2EE: 1, HOSTED_TO_HOSTED: 2 }],
    },
    wamChannel: 'private',
    privateStatsIdInt: 113760892,
    weight: 1,
  },
  { name: 'E2eMessageSend', id: 476, props: {}, wamChannel: 'regular', weight: 20 },
  { name: 'GifSearchCancelled', id: 1126, props: {}, wamChannel: 'regular', weight: 1 },
  { name: 'ChatPsaRead', id: 3574, props: {}, wamChannel: 'regular', weight: 1 },
  { name: 'WebcEmojiOpen', id: 1166, props: {}, wamChannel: 'regular', weight: 1 },
  { name: 'SignCredential', id: 2242, props: {}, wamChannel: 'regular', weight: 1 },
  { name: 'WebcMessageProcessingPerf', id: 5790, props: {}, wamChannel: 'regular', weight: 100 },
  { name: 'WaFsSingleEmojiMessageDaily', id: 5602, props: {}, wamChannel: 'regular', weight: 1 },
  { name: 'MexEventV2', id: 4336, props: {}, wamChannel: 'regular', weight: 1 },
  { name: 'BotJourney', id: 4630, props: {}, wamChannel: 'regular', weight: 1 },
]
