/** Everything about the files that go with messages. */
export { getAudioDuration, getAudioWaveform } from './audio-metadata'
export { getImageProcessingLibrary } from './image-library'
export { getUrlInfo } from './link-preview'
export { downloadContentFromMessage, downloadEncryptedContent, getUrlFromDirectPath } from './media-download'
export { type EncryptedMediaFile, encryptedStream, getRawMediaUploadData } from './media-encryption'
export { getMediaKeys, hkdfInfoKey, type MediaCipherKeys } from './media-keys'
export * from './media-naming'
export {
  decodeMediaRetryNode,
  decryptMediaRetryData,
  encryptMediaRetryRequest,
  getStatusCodeForMediaRetry,
  type MediaRetryUpdate,
} from './media-retry'
export { getHttpStream, getStream, toBuffer, toReadable } from './media-source'
export {
  encodeBase64EncodedStringForUpload,
  getWAUploadToServer,
  uploadMedia,
  uploadWithFetch,
  uploadWithStreamingHttp,
} from './media-upload'
export { prepareWAMessageMedia } from './prepare-media-message'
export { extractImageThumb, extractVideoThumb, generateProfilePicture, generateThumbnail } from './thumbnails'
