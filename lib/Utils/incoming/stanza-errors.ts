/** The error codes of a nack. */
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

/** The error codes in the service's ack when it rejects one of our messages. */
export const SERVER_ERROR_CODES = {
  /** The contact restricts messages from strangers, and their trusted-contact token was missing. */
  MessageAccountRestriction: '463',
  SmaxInvalid: '479',
} as const

export const ACCOUNT_RESTRICTED_TEXT = 'Your account has been restricted'

/** Reasons for a CIPHERTEXT stub, in its first parameter. */
export const NO_MESSAGE_FOUND_ERROR_TEXT = 'Message absent from node'
export const MISSING_KEYS_ERROR_TEXT = 'Key used already or never filled'

/** The group counterpart of `MISSING_KEYS_ERROR_TEXT`; the chain's iteration and the message's follow. */
export const OLD_COUNTER_ERROR_TEXT = 'Received message with old counter'

/** True for a duplicate: the message was decrypted before, and redelivered because the service missed our ack. */
export const isKeyUsed = (failure: string): boolean =>
  failure === MISSING_KEYS_ERROR_TEXT || failure.startsWith(OLD_COUNTER_ERROR_TEXT)

export const NO_SESSION_ERROR_TEXT = 'No session record'

export const DECRYPTION_RETRY_CONFIG = {
  /** The error texts of a Signal repository that has no session with the sender. */
  sessionRecordErrors: [NO_SESSION_ERROR_TEXT, `SessionError: ${NO_SESSION_ERROR_TEXT}`],
} as const

export const isSessionRecordError = (error: unknown): boolean =>
  DECRYPTION_RETRY_CONFIG.sessionRecordErrors.some(text => `${error}`.includes(text))
