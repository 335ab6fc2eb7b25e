/** Everything about the files that go with messages. */
export { getAudioDuration, getAudioWaveform } from './media/audio-metadata'
export { getImageProcessingLibrary } from './media/image-library'
export { downloadContentFromMessage, downloadEncryptedContent, getUrlFromDirectPath } from './media/media-download'
export { type EncryptedMediaFile, encryptedStream, getRawMediaUploadData } from './media/media-encryption'
export { getMediaKeys, hkdfInfoKey, type MediaCipherKeys } from './media/media-keys'
export * from './media/media-naming'
export {
  decodeMediaRetryNode,
  decryptMediaRetryData,
  encryptMediaRetryRequest,
  getStatusCodeForMediaRetry,
  MEDIA_RETRY_STATUS_MAP,
  type MediaRetryUpdate,
} from './media/media-retry'
export { getHttpStream, getStream, toBuffer, toReadable } from './media/media-source'
export {
  encodeBase64EncodedStringForUpload,
  getWAUploadToServer,
  uploadMedia,
  uploadWithFetch,
  uploadWithStreamingHttp,
} from './media/media-upload'
export { prepareWAMessageMedia } from './media/prepare-media-message'
export { getTmpFilesDirectory } from './media/temporary-files'
export { extractImageThumb, extractVideoThumb, generateProfilePicture, generateThumbnail } from './media/thumbnails'
export { getUrlInfo } from './preview/link-preview'
