import type { WAMediaUpload } from './message-content'

/** What is left out or null stays as it is. */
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
  /** Present without a value, it declares the product exempt from naming its country of origin. */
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
  /** The business; the own account by default. */
  jid?: string
  /** Products on a page; 10 by default. */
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
