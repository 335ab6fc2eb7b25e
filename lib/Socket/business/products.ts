import type { CatalogProduct, ProductInput } from '../../Types/business'
import { getBinaryNodeChild } from '../../WABinary/generic-utils'
import type { BinaryNode } from '../../WABinary/types'
import type { CoreSocket } from '../core'
import { node, numberIn } from '../nodes'
import { queryAnswered } from '../query-answered'
import type { MessagesSocket } from '../sending'
import { parseProductNode, toProductNode } from './catalog-nodes'
import { uploadingNecessaryImagesOfProduct } from './pictures'
import { businessRequest, bytesNode, imageSize, textNode } from './request'

export const productCreate = (socket: MessagesSocket, product: ProductInput) =>
  saveProduct(socket, 'product_catalog_add', undefined, { ...product, isHidden: product.isHidden ?? false })

/** Updates only the fields that are set. */
export const productUpdate = (socket: MessagesSocket, productId: string, update: ProductInput) =>
  saveProduct(socket, 'product_catalog_edit', productId, update)

export async function productDelete(socket: CoreSocket, productIds: string[]): Promise<{ deleted: number }> {
  const products = productIds.map(id => node('product', {}, [bytesNode('id', id)]))
  const result = await changeCatalog(socket, 'product_catalog_delete', products)
  return { deleted: numberIn(result?.attrs.deleted_count) ?? 0 }
}

/** Returns the product as the server stored it, if the reply includes it. */
async function saveProduct(
  socket: MessagesSocket,
  action: string,
  productId: string | undefined,
  input: ProductInput,
): Promise<CatalogProduct | undefined> {
  const product = await uploadingNecessaryImagesOfProduct(input, socket.waUploadToServer, undefined, socket.logger)
  const result = await changeCatalog(socket, action, [toProductNode(productId, product), ...imageSize(textNode)])
  const saved = getBinaryNodeChild(result, 'product')
  return saved && parseProductNode(saved)
}

/** Returns the reply's child that has the action's tag. */
async function changeCatalog(
  socket: CoreSocket,
  action: string,
  content: BinaryNode[],
): Promise<BinaryNode | undefined> {
  const request = businessRequest({ type: 'set', xmlns: 'w:biz:catalog' }, node(action, { v: '1' }, content))
  return getBinaryNodeChild(await queryAnswered(socket, request), action)
}
