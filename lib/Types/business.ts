import type { WAMediaUpload } from './message-content'

/** Omitted or `null` fields are left unchanged. */
export interface BusinessProfileUpdate {
  address?: string | null
  email?: string | null
  description?: string | null
  websites?: string[]
  hours?: { timezone: string; days: BusinessDay[] }
}

export interface BusinessDay {
  day: string
  /** Only "specific_hours" has an opening and a closing time. */
  mode: string
  /** Since midnight. */
  openTimeInMinutes?: number
  closeTimeInMinutes?: number
}

export interface ProductInput {
  name?: string
  description?: string
  retailerId?: string
  price?: number
  currency?: string
  images?: WAMediaUpload[]
  /** Present as `null` or `undefined`, it declares the product exempt from stating its country of origin. */
  originCountryCode?: string | null | undefined
  isHidden?: boolean
}

export interface CatalogProduct {
  id?: string
  imageUrls: { requested?: string; original?: string }
  reviewStatus: { whatsapp?: string }
  availability: 'in stock'
  name?: string
  retailerId?: string
  url?: string
  description?: string
  price?: number
  currency?: string
  isHidden: boolean
}

export interface CatalogOptions {
  /** The business's JID; defaults to our own. */
  jid?: string
  /** Page size; defaults to 10. */
  limit?: number
  /** The `nextPageCursor` of the previous page. */
  cursor?: string
}

export interface CatalogPage {
  products: CatalogProduct[]
  nextPageCursor?: string
}

export interface ProductCollection {
  id?: string
  name?: string
  products: CatalogProduct[]
  status: { status?: string; canAppeal: boolean }
}

export interface OrderDetails {
  price: { total?: number; currency?: string }
  products: OrderedProduct[]
}

export interface OrderedProduct {
  id?: string
  name?: string
  imageUrl?: string
  price?: number
  currency?: string
  quantity?: number
}
