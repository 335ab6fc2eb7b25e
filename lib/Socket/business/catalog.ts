import type { CatalogOptions, CatalogPage, OrderDetails, ProductCollection } from '../../Types/business'
import { assertMeId } from '../../Utils/keys/auth-utils'
import { jidNormalizedUser } from '../../WABinary/jid-utils'
import type { CoreSocket } from '../core'
import { node } from '../nodes'
import type { MessagesSocket } from '../sending'
import { parseCatalogNode, parseCollectionsNode, parseOrderDetailsNode } from './catalog-nodes'
import { businessRequest, bytesNode, imageSize, textNode } from './request'

const PAGE_SIZE = 10
const COLLECTION_LIMIT = 51

export async function getCatalog(
  socket: MessagesSocket,
  { jid, limit, cursor }: CatalogOptions = {},
): Promise<CatalogPage> {
  const catalog = node('product_catalog', { jid: businessJid(socket, jid), allow_shop_source: 'true' }, [
    bytesNode('limit', limit || PAGE_SIZE),
    ...imageSize(bytesNode),
    ...(cursor ? [textNode('after', cursor)] : []),
  ])
  return parseCatalogNode(await socket.query(businessRequest({ type: 'get', xmlns: 'w:biz:catalog' }, catalog)))
}

/** `limit` applies both to the collections and to the products in each. */
export async function getCollections(
  socket: MessagesSocket,
  jid?: string,
  limit = COLLECTION_LIMIT,
): Promise<{ collections: ProductCollection[] }> {
  const collections = node('collections', { biz_jid: businessJid(socket, jid) }, [
    bytesNode('collection_limit', limit),
    bytesNode('item_limit', limit),
    ...imageSize(bytesNode),
  ])
  const request = businessRequest({ type: 'get', xmlns: 'w:biz:catalog', smax_id: '35' }, collections)
  return parseCollectionsNode(await socket.query(request))
}

/** The token is the one in the order message. The service wants its base64 text, not the decoded bytes. */
export async function getOrderDetails(
  { query }: CoreSocket,
  orderId: string,
  tokenBase64: string,
): Promise<OrderDetails> {
  const order = node('order', { op: 'get', id: orderId }, [
    node('image_dimensions', {}, imageSize(bytesNode)),
    bytesNode('token', tokenBase64),
  ])
  return parseOrderDetailsNode(
    await query(businessRequest({ type: 'get', xmlns: 'fb:thrift_iq', smax_id: '5' }, order)),
  )
}

const businessJid = ({ authState }: MessagesSocket, jid?: string) =>
  jidNormalizedUser(jid || assertMeId(authState.creds))
