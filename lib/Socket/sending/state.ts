import type { CacheStore, SocketConfig } from '../../Types/config'
import type { MediaUploadFunction } from '../../Types/message-content'
import type { makeMutex } from '../../Utils/common/make-mutex'
import { promiseTimeout, requireAnswer } from '../../Utils/common/timing'
import type { MessageRetryManager } from '../../Utils/outgoing/message-retry-manager'
import type { NewsletterSocket } from '../newsletters'

/** State shared by this layer's modules. It lives as long as the socket. */
export interface SendingState {
  readonly inner: NewsletterSocket
  readonly config: SocketConfig
  /** Each user's devices, keyed by the user part of their JID. */
  readonly userDevicesCache: CacheStore
  /** Guards writes to `userDevicesCache`. */
  readonly devicesMutex: ReturnType<typeof makeMutex>
  readonly messageRetryManager: MessageRetryManager | null
  /** Contacts to whom our tctoken is being issued. */
  readonly issuing: Set<string>
  /** The current media download host. */
  readonly getMediaHost: () => string
  readonly waUploadToServer: MediaUploadFunction
}

const REPLY_TIMEOUT_MS = 60_000

/**
 * Awaits a lookup that an outgoing message depends on. All later messages queue behind it, so it has its own timeout,
 * and rejects with 408 if no reply comes.
 */
export async function withReplyTimeout<T>(request: Promise<T | undefined>): Promise<T> {
  const answer = await promiseTimeout<T | undefined>(REPLY_TIMEOUT_MS, (resolve, reject) => {
    request.then(resolve, reject)
  })
  return requireAnswer(answer)
}
