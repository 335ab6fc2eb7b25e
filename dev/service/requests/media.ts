/*
 * Tells a logged-in client which hosts take its media, with a credential for them and the size
 * limit.
 */
import { type Handlers, loggedIn } from './handler'

const CREDENTIAL_SECONDS = 300
const LARGEST_FILE = 100 * 1024 * 1024

export const mediaRequests: Handlers = {
  /** The media hosts and an upload auth token. */
  'w:m/media_conn'(_, connection, { media }) {
    // Called only for its 401; the device itself is not needed.
    loggedIn(connection)
    return [
      {
        tag: 'media_conn',
        attrs: { auth: media.issueCredential(), ttl: `${CREDENTIAL_SECONDS}` },
        content: media.hosts.map(({ hostname }) => ({
          tag: 'host',
          attrs: { hostname, maxContentLengthBytes: `${LARGEST_FILE}` },
        })),
      },
    ]
  },
}
