import type {
  CatalogPage,
  CatalogProduct,
  OrderDetails,
  OrderedProduct,
  ProductCollection,
  ProductInput,
} from '../../Types/business'
import type { WAMediaUpload } from '../../Types/message-content'
import { StatusError } from '../../Types/status-error'
import { trimUndefined } from '../../Utils/common/generics'
import {
  getBinaryNodeChild as child,
  getBinaryNodeChildren as children,
  getBinaryNodeChildString as text,
} from '../../WABinary/generic-utils'
import type { BinaryNode } from '../../WABinary/types'
import { node, numberIn } from '../nodes'
import { bytesNode } from './request'

/** Serialises the fields that are set. The images must already be uploaded. */
export function toProductNode(productId: string | undefined, product: ProductInput): BinaryNode {
  const { name, description, retailerId, images, price, currency, originCountryCode, isHidden } = product
  const isExempt = 'originCountryCode' in product && originCountryCode == null
  const attrs = trimUndefined({
    compliance_category: isExempt ? 'COUNTRY_ORIGIN_EXEMPT' : undefined,
    is_hidden: isHidden?.toString(),
  })
  return node('product', attrs, [
    ...field('id', productId),
    ...field('name', name),
    ...field('description', description),
    ...field('retailer_id', retailerId),
    ...unlessEmpty('media', images?.map(imageNode)),
    ...field('price', price),
    ...field('currency', currency),
    ...unlessEmpty('compliance_info', field('country_code_origin', originCountryCode)),
  ])
}

const field = (tag: string, value: string | number | null | undefined) => (value == null ? [] : [bytesNode(tag, value)])

const unlessEmpty = (tag: string, content: BinaryNode[] | undefined) =>
  content?.length ? [node(tag, {}, content)] : []

function imageNode(image: WAMediaUpload): BinaryNode {
  if (!('url' in image)) throw new StatusError('Expected img for product to already be uploaded', { statusCode: 400 })
  return node('image', {}, [bytesNode('url', `${image.url}`)])
}

export function parseProductNode(product: BinaryNode): CatalogProduct {
  const image = child(child(product, 'media'), 'image')
  return trimUndefined<CatalogProduct>({
    id: text(product, 'id'),
    imageUrls: trimUndefined({
      requested: text(image, 'request_image_url'),
      original: text(image, 'original_image_url'),
    }),
    reviewStatus: trimUndefined({ whatsapp: parseStatusInfo(product).status }),
    availability: 'in stock',
    name: text(product, 'name'),
    retailerId: text(product, 'retailer_id'),
    url: text(product, 'url'),
    description: text(product, 'description'),
    price: numberIn(text(product, 'price')),
    currency: text(product, 'currency'),
    isHidden: product.attrs.is_hidden === 'true',
  })
}

export function parseCatalogNode(reply: BinaryNode | undefined): CatalogPage {
  const catalog = child(reply, 'product_catalog')
  return trimUndefined({
    products: children(catalog, 'product').map(parseProductNode),
    nextPageCursor: text(child(catalog, 'paging'), 'after'),
  })
}

export function parseCollectionsNode(reply: BinaryNode | undefined): { collections: ProductCollection[] } {
  return { collections: children(child(reply, 'collections'), 'collection').map(parseCollection) }
}

const parseCollection = (collection: BinaryNode): ProductCollection =>
  trimUndefined({
    id: text(collection, 'id'),
    name: text(collection, 'name'),
    products: children(collection, 'product').map(parseProductNode),
    status: parseStatusInfo(collection),
  })

/** The review status of a product or collection. */
function parseStatusInfo(reviewed: BinaryNode): ProductCollection['status'] {
  const info = child(reviewed, 'status_info')
  return trimUndefined({ status: text(info, 'status'), canAppeal: text(info, 'can_appeal') === 'true' })
}

export function parseOrderDetailsNode(reply: BinaryNode | undefined): OrderDetails {
  const order = child(reply, 'order')
  const price = child(order, 'price')
  return {
    price: trimUndefined({ total: numberIn(text(price, 'total')), currency: text(price, 'currency') }),
    products: children(order, 'product').map(parseOrderedProduct),
  }
}

const parseOrderedProduct = (product: BinaryNode): OrderedProduct =>
  trimUndefined({
    id: text(product, 'id'),
    name: text(product, 'name'),
    imageUrl: text(child(product, 'image'), 'url'),
    price: numberIn(text(product, 'price')),
    currency: text(product, 'currency'),
    quantity: numberIn(text(product, 'quantity')),
  })
