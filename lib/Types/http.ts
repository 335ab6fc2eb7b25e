/** A record, or name-value pairs. */
export type HttpHeaders = Record<string, string> | [string, string][]

/** Options for HTTP downloads. */
export interface MediaRequestOptions {
  headers?: HttpHeaders
  signal?: AbortSignal
  dispatcher?: RequestInit['dispatcher']
  /** Size limit in bytes for outgoing media that is fetched from a URL. */
  maxContentLength?: number
  /** Timeout for a whole download, including its body. */
  timeLimitMs?: number
  /** Timeout for reading a linked page, in milliseconds. The page's picture has its own. */
  timeout?: number
}
