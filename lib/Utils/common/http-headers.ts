import type { HttpHeaders } from '../../Types/http'

/** For `node:http`, which takes no pairs. Converting through `Headers` would load `fetch` and cost its memory. */
export const headersByName = (headers: HttpHeaders = {}): Record<string, string> =>
  Array.isArray(headers) ? Object.fromEntries(headers) : headers
