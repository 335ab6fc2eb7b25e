/*
 * Keeps each account's catalog as a map from product id to product node. Listing reads the account
 * named in the request, whereas adding, editing and deleting work on the sender's own. Adding and
 * editing both build the stored node with `changed`, which lays the submitted fields over an
 * existing product.
 */
import { randomInt } from 'node:crypto'
import { node } from '../../../lib/Socket/nodes'
import {
  type BinaryNode,
  getAllBinaryNodeChildren,
  getBinaryNodeChild,
  getBinaryNodeChildren,
  getBinaryNodeChildString,
} from '../../../lib/WABinary'
import { found, type Handlers, ownAccount } from './handler'

export const catalogRequests: Handlers = {
  /** All products on one page. */
  'w:biz:catalog/product_catalog'(request, _, { accounts }) {
    const { catalog } = found(accounts.find(getBinaryNodeChild(request, 'product_catalog')?.attrs.jid))
    return [node('product_catalog', {}, [...catalog.values()])]
  },

  'w:biz:catalog/product_catalog_add'(request, connection, state) {
    // `randomInt` needs a range below 2 ** 48, and numbers of this size still print as exact
    // integers.
    const id = `${randomInt(2 ** 47)}`
    // A new product starts as a node with nothing but its id, and the submitted fields are merged
    // into it.
    const product = changed(node('product', {}, [node('id', {}, id)]), found(productsIn(request)[0]))
    ownAccount(connection, state).catalog.set(id, product)
    return [node('product_catalog_add', {}, [product])]
  },

  'w:biz:catalog/product_catalog_edit'(request, connection, state) {
    const { catalog } = ownAccount(connection, state)
    const change = found(productsIn(request)[0])
    // An unknown id ends in a 404 here, before anything is stored.
    const product = changed(found(catalog.get(idOf(change))), change)
    catalog.set(idOf(change), product)
    return [node('product_catalog_edit', {}, [product])]
  },

  'w:biz:catalog/product_catalog_delete'(request, connection, state) {
    const { catalog } = ownAccount(connection, state)
    // The filter deletes as it goes. `Map.delete` returns true only for an id that was present, so
    // unknown or repeated ids are not counted.
    const deleted = productsIn(request).filter(product => catalog.delete(idOf(product)))
    return [node('product_catalog_delete', { deleted_count: `${deleted.length}` })]
  },
}

const productsIn = (request: BinaryNode) => getBinaryNodeChildren(getAllBinaryNodeChildren(request)[0], 'product')

const idOf = (product: BinaryNode) => `${getBinaryNodeChildString(product, 'id')}`

/** The fields of the change replace those of the product; the others stay. */
function changed(product: BinaryNode, change: BinaryNode): BinaryNode {
  const fields = [...getAllBinaryNodeChildren(product), ...getAllBinaryNodeChildren(change).map(asListed)]
  // A later field with the same tag wins but keeps the earlier one's place: name, price 5 and a
  // change to price 7 give name, price 7.
  const byTag = new Map(fields.map(field => [field.tag, field]))
  return node('product', { ...product.attrs, ...change.attrs }, [...byTag.values()])
}

/** An image is submitted with a "url" and listed with an "original_image_url". */
function asListed(field: BinaryNode): BinaryNode {
  if (field.tag !== 'media') return field
  const images = getBinaryNodeChildren(field, 'image').map(image =>
    node('image', {}, [node('original_image_url', {}, getBinaryNodeChildString(image, 'url'))]),
  )
  return node('media', {}, images)
}
