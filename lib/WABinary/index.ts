export * from './decode'
export * from './encode'
export * from './generic-utils'
export {
  areJidsSameUser,
  getServerFromDomainType,
  isHostedLidUser,
  isHostedPnUser,
  isJidBot,
  isJidBroadcast,
  isJidGroup,
  isJidMetaAI,
  isJidNewsletter,
  isJidStatusBroadcast,
  isLidUser,
  isPnUser,
  type JidParts,
  jidDecode,
  jidEncode,
  jidNormalizedUser,
  OFFICIAL_BIZ_JID,
  PSA_WID,
  RIRU_VI_JID,
  SERVER_JID,
  STORIES_JID,
  transferDevice,
  USER_SERVER_JID,
  WAJIDDomains,
} from './jid-utils'
export * from './types'
