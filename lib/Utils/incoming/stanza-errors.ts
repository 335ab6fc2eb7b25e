/** Error codes of an ack: why a stanza was of no use. */
export const NACK_REASONS = {
  SenderReachoutTimelocked: 463,
  ParsingError: 487,
  UnrecognizedStanza: 488,
  UnrecognizedStanzaClass: 489,
  UnrecognizedStanzaType: 490,
  InvalidProtobuf: 491,
  InvalidHostedCompanionStanza: 493,
  MissingMessageSecret: 495,
  SignalErrorOldCounter: 496,
  MessageDeletedOnPeer: 499,
  UnhandledError: 500,
  UnsupportedAdminRevoke: 550,
  UnsupportedLIDGroup: 551,
  DBOperationFailed: 552,
} as const

/** Errors with which the service refuses a message of ours, as its ack says them. */
export const SERVER_ERROR_CODES = {
  /** The contact is protected from strangers, and their token was missing. */
  MessageAccountRestriction: '463',
  SmaxInvalid: '479',
} as const

export const ACCOUNT_RESTRICTED_TEXT = 'Your account has been restricted'

/** What a message that can't be shown says of itself, as the first parameter of its stub. */
export const NO_MESSAGE_FOUND_ERROR_TEXT = 'Message absent from node'
export const MISSING_KEYS_ERROR_TEXT = 'Key used already or never filled'

/** The same for group messages; the numbers of the message and of the next one follow. */
const OLD_GROUP_MESSAGE = 'Received message with old counter'

/** The message was decrypted before: the service didn't hear of it and delivers it again. */
export const isKeyUsed = (failure: string): boolean =>
  failure === MISSING_KEYS_ERROR_TEXT || failure.startsWith(OLD_GROUP_MESSAGE)

export const DECRYPTION_RETRY_CONFIG = {
  /** What a session library says when it knows nothing of the sender. */
  sessionRecordErrors: ['No session record', 'SessionError: No session record'],
} as const

export const isSessionRecordError = (error: unknown): boolean =>
  DECRYPTION_RETRY_CONFIG.sessionRecordErrors.some(text => `${error}`.includes(text))
