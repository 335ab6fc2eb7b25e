/** A newsletter as the GraphQL gateway returns it. Numbers are decimal strings, and any field may be `null`. */
export interface NewsletterMetadata {
  id: string
  thread_metadata?: {
    name?: { text?: string | null } | null
    description?: { text?: string | null } | null
    creation_time?: string | null
    invite?: string | null
    subscribers_count?: string | null
    verification?: string | null
    picture?: { id?: string | null; direct_path?: string | null } | null
    [field: string]: unknown
  } | null
  viewer_metadata?: { mute?: string | null; [field: string]: unknown } | null
  [field: string]: unknown
}

export interface NewsletterCreateResult {
  id: string
  /** Never set: the service does not name the owner of a new newsletter. */
  owner?: undefined
  name?: string
  /** Unix seconds. */
  creation_time?: number
  description?: string
  invite?: string
  subscribers?: number
  verification?: string
  picture?: { id?: string; directPath?: string }
  mute_state?: string
}

/** Omitted fields are left unchanged. Unknown fields are passed through to the server. */
export interface NewsletterUpdate {
  name?: string
  description?: string
  /** A JPEG in base64; empty to remove the picture. */
  picture?: string
  [field: string]: unknown
}
