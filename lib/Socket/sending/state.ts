import type { CacheStore, SocketConfig } from '../../Types/config'
import type { MediaUploadFunction } from '../../Types/message-content'
import type { makeMutex } from '../../Utils/common/make-mutex'
import { promiseTimeout, requireAnswer } from '../../Utils/common/timing'
import type { MessageRetryManager } from '../../Utils/outgoing/message-retry-manager'
import type { NewsletterSocket } from '../newsletters'

/** What the subjects of this layer share. It lives as long as the socket. */
export interface SendingState {
  readonly inner: NewsletterSocket
  readonly config: SocketConfig
  /** The devices of each user, by the user part of their address. */
  readonly userDevicesCache: CacheStore
  /** Held by whoever changes an entry of that cache. */
  readonly devicesMutex: ReturnType<typeof makeMutex>
  readonly messageRetryManager: MessageRetryManager | null
  /** Contacts to whom the own token is being issued. */
  readonly issuing: Set<string>
  /** Where files are downloaded from at the moment. */
  readonly getMediaHost: () => string
  readonly waUploadToServer: MediaUploadFunction
}

const ANSWER_LIMIT_MS = 60_000

/**
 * Waits for what a message needs to know before it can leave. All later messages of the account wait behind it, so this
 * ends in any case, and silence is a failure.
 */
export async function answeredInTime<T>(request: Promise<T | undefined>): Promise<T> {
  const answer = await promiseTimeout<T | undefined>(ANSWER_LIMIT_MS, (resolve, reject) => {
    request.then(resolve, reject)
  })
  return requireAnswer(answer)
}
