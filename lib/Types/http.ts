/** By name, or as pairs of name and value. */
export type HttpHeaders = Record<string, string> | [string, string][]

/** How a file is fetched from a web address. */
export interface MediaRequestOptions {
  headers?: HttpHeaders
  signal?: AbortSignal
  dispatcher?: RequestInit['dispatcher']
  /** The most bytes that a file to be sent may have when it comes from a web address. */
  maxContentLength?: number
  /** The longest that a download may take from its beginning to its end. */
  timeLimitMs?: number
  /** The longest that it may take to make the preview of a link. */
  timeout?: number
}
