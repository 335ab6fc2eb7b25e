export { proto } from '../ZIZidur'
export * from './Defaults/config'
export * from './Defaults/constants'
export * from './Defaults/media'
export { settings } from './Defaults/settings'
export { default, makeWASocket, type WASocket } from './Socket'
export {
  parseCatalogNode,
  parseCollectionsNode,
  parseOrderDetailsNode,
  parseProductNode,
  toProductNode,
} from './Socket/business/catalog-nodes'
export { uploadingNecessaryImages, uploadingNecessaryImagesOfProduct } from './Socket/business/pictures'
export { extractCommunityMetadata } from './Socket/communities/metadata'
export { extractGroupMetadata } from './Socket/groups/metadata'
export type { MembershipAction, ParticipantResult } from './Socket/groups/participants'
export { GROUP_SERVER_JID } from './Socket/groups/request'
export { executeWMexQuery, QueryIds, XWAPaths } from './Socket/mex'
export { parseNewsletterCreateResponse, parseNewsletterMetadata } from './Socket/newsletters/metadata'
export { buildAckStanza } from './Socket/receiving/acks'
export * from './Types'
export * from './Utils'
export * from './WABinary'
export * from './WAM'
export * from './WAUSync'
