/** For each media type, its part of the HKDF info. */
export const MEDIA_HKDF_KEY_MAPPING = {
  audio: 'Audio',
  document: 'Document',
  gif: 'Video',
  image: 'Image',
  ppic: '',
  product: 'Image',
  ptt: 'Audio',
  sticker: 'Image',
  video: 'Video',
  'thumbnail-document': 'Document Thumbnail',
  'thumbnail-image': 'Image Thumbnail',
  'thumbnail-video': 'Video Thumbnail',
  'thumbnail-link': 'Link Thumbnail',
  'md-msg-hist': 'History',
  'md-app-state': 'App State',
  'product-catalog-image': '',
  'payment-bg-image': 'Payment Background',
  ptv: 'Video',
  'biz-cover-photo': 'Image',
} as const

export type MediaType = keyof typeof MEDIA_HKDF_KEY_MAPPING

/** The upload path of each media type. */
export const MEDIA_PATH_MAP = {
  image: '/mms/image',
  video: '/mms/video',
  document: '/mms/document',
  audio: '/mms/audio',
  sticker: '/mms/image',
  'thumbnail-link': '/mms/image',
  'product-catalog-image': '/product/image',
  'md-app-state': '',
  'md-msg-hist': '/mms/md-app-state',
  'biz-cover-photo': '/pps/biz-cover-photo',
} as const satisfies Partial<Record<MediaType, string>>

/** The media types that can be uploaded. */
export type UploadType = keyof typeof MEDIA_PATH_MAP
export const MEDIA_KEYS = Object.keys(MEDIA_PATH_MAP) as UploadType[]

/** The default MIME type, when the sender sets none. */
export const MIMETYPE_MAP = {
  image: 'image/jpeg',
  video: 'video/mp4',
  document: 'application/pdf',
  audio: 'audio/ogg; codecs=opus',
  sticker: 'image/webp',
  'product-catalog-image': 'image/jpeg',
} as const satisfies Partial<Record<UploadType, string>>
