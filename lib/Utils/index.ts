/** The public utilities, each by name: what a module exports only for its neighbours stays inside. */
export * from './chat-utils'
export { bindWaitForConnectionUpdate, bindWaitForEvent } from './common/connection-events'
export {
  aesDecrypt,
  aesDecryptCTR,
  aesDecryptGCM,
  aesDecryptWithIV,
  aesEncrypt,
  aesEncryptCTR,
  aesEncryptGCM,
  aesEncrypWithIV,
  Curve,
  derivePairingCodeKey,
  generateSignalPubKey,
  hkdf,
  hmacSign,
  md5,
  sha256,
  signedKeyPair,
} from './common/crypto'
export {
  getKeyAuthor,
  hasNonNullishProperty,
  isStringNullOrEmpty,
  isWABusinessPlatform,
  trimUndefined,
} from './common/generics'
export {
  generateMdTagPrefix,
  generateMessageID,
  generateMessageIDV2,
  generateParticipantHashV2,
  getDevice,
} from './common/identifiers'
export { encodeBigEndian, toNumber, unixTimestampSeconds } from './common/numbers'
export { debouncedTimeout, delay, delayCancellable, promiseTimeout } from './common/timing'
export { Browsers, getPlatformId, getPlatformType } from './connection/browser-utils'
export {
  buildPairingQRData,
  CompanionWebClientType,
  getCompanionPlatformId,
  getCompanionWebClientType,
} from './connection/companion-reg-client-utils'
export { bytesToCrockford } from './connection/crockford'
export { getCodeFromWSError, getErrorCodeFromStreamError } from './connection/disconnect-codes'
export { type FrameListener, makeNoiseHandler, type NoiseHandler, type NoiseOptions } from './connection/noise-handler'
export {
  configureSuccessfulPairing,
  encodeSignedDeviceIdentity,
  generateLoginNode,
  generateRegistrationNode,
} from './connection/validate-connection'
export { fetchLatestWaWebVersion, fetchLatestZodadezVersion, type VersionProbe } from './connection/version-probe'
export {
  type AddressingContext,
  type DecodedMessage,
  decodeMessageNode,
  extractAddressingContext,
} from './incoming/decode-wa-message'
export {
  decryptMessageNode,
  getDecryptionJid,
  type ReceivedMessage,
  storeMappingFromEnvelope,
} from './incoming/decrypt-wa-message'
export {
  ACCOUNT_RESTRICTED_TEXT,
  DECRYPTION_RETRY_CONFIG,
  isSessionRecordError,
  MISSING_KEYS_ERROR_TEXT,
  NACK_REASONS,
  NO_MESSAGE_FOUND_ERROR_TEXT,
  SERVER_ERROR_CODES,
} from './incoming/stanza-errors'
export { getCallStatusFromNode, getStatusFromReceiptType } from './incoming/stanza-status'
export { assertMeId, generateRegistrationId, initAuthCreds } from './keys/auth-utils'
export { BufferJSON } from './keys/buffer-json'
export {
  handleIdentityChange,
  type IdentityChangeContext,
  type IdentityChangeResult,
} from './keys/identity-change-handler'
export { addTransactionCapability, makeCacheableSignalKeyStore } from './keys/key-store'
export {
  createSignalIdentity,
  type DeviceAddress,
  extractDeviceJids,
  extractE2ESessionFromRetryReceipt,
  generateOrGetPreKeys,
  getNextPreKeys,
  getNextPreKeysNode,
  getPreKeys,
  type PreKeyCounters,
  parseAndInjectE2ESessions,
  xmppPreKey,
  xmppSignedPreKey,
} from './keys/signal'
export { type MultiFileAuthState, useMultiFileAuthState } from './keys/use-multi-file-auth-state'
export { LT_HASH_ANTI_TAMPERING } from './lt-hash'
export { getAudioDuration, getAudioWaveform } from './media/audio-metadata'
export { getImageProcessingLibrary, type ImageLibrary } from './media/image-library'
export { downloadContentFromMessage, downloadEncryptedContent, getUrlFromDirectPath } from './media/media-download'
export { type EncryptedMediaFile, encryptedStream, getRawMediaUploadData } from './media/media-encryption'
export { getMediaKeys, hkdfInfoKey, type MediaCipherKeys } from './media/media-keys'
export { extensionForMediaMessage, mediaMessageSHA256B64 } from './media/media-naming'
export {
  decodeMediaRetryNode,
  decryptMediaRetryData,
  encryptMediaRetryRequest,
  getStatusCodeForMediaRetry,
  MEDIA_RETRY_STATUS_MAP,
  type MediaRetryUpdate,
} from './media/media-retry'
export { getHttpStream, getStream, type MediaStream, toBuffer, toReadable } from './media/media-source'
export {
  encodeBase64EncodedStringForUpload,
  getWAUploadToServer,
  uploadMedia,
  uploadWithFetch,
  uploadWithStreamingHttp,
} from './media/media-upload'
export {
  assertMediaContent,
  downloadMediaMessage,
  REUPLOAD_REQUIRED_STATUS,
  type ReuploadContext,
} from './media/message-download'
export type { ImageSize } from './media/picture-header'
export { prepareWAMessageMedia } from './media/prepare-media-message'
export { getTmpFilesDirectory } from './media/temporary-files'
export {
  extractImageThumb,
  extractVideoThumb,
  generateProfilePicture,
  generateThumbnail,
  type Thumbnail,
} from './media/thumbnails'
export {
  extractUrlFromText,
  generateForwardMessageContent,
  generateLinkPreviewIfRequired,
  prepareDisappearingMessageSettingContent,
} from './outgoing/message-kinds'
export { MessageRetryManager, type RecentMessage, RetryReason } from './outgoing/message-retry-manager'
export { generateWAMessage, generateWAMessageContent, generateWAMessageFromContent } from './outgoing/messages'
export { getUrlInfo, type PreviewOptions } from './preview/link-preview'
export type { MessageProcessingContext } from './processing/context'
export {
  downloadAndProcessHistorySyncNotification,
  downloadHistory,
  getHistoryMsg,
  type ProcessedHistory,
  processHistoryMessage,
} from './processing/history'
export { processMessage } from './processing/process-message'
export {
  decryptEventResponse,
  decryptPollVote,
  type EncryptedAnswer,
  type EventContext,
  type PollContext,
} from './processing/secret-answers'
export {
  type EventAnswer,
  type EventTally,
  getAggregateResponsesInEventMessage,
  getAggregateVotesInPollMessage,
  type PollTally,
} from './processing/tallies'
export { type EventBatchHandler, type EventBuffer, makeEventBuffer } from './records/event-buffer'
export { cleanMessage, getChatId } from './records/message-keys'
export {
  encodeNewsletterMessage,
  encodeWAMessage,
  unpadRandomMax16,
  writeRandomPadMax16,
} from './records/message-plaintext'
export {
  aggregateMessageKeysNotFromMe,
  extractMessageContent,
  getContentType,
  isRealMessage,
  type MessageKeyGroup,
  normalizeMessageContent,
  shouldIncrementChatUnread,
  updateMessageWithEventResponse,
  updateMessageWithPollUpdate,
  updateMessageWithReaction,
  updateMessageWithReceipt,
} from './records/message-records'
export { emitSyncActionResults, processContactAction, type SyncActionResult } from './sync-action-utils'
