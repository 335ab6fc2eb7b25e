import { proto } from '../../../ZIZidur'
import { TimeMs } from '../../Defaults/constants'
import type { MediaRequestOptions } from '../../Types/http'
import { StatusError } from '../../Types/status-error'
import { readUpTo } from '../media/http-download'
import { downloadContentFromMessage } from '../media/media-download'

/** All other app-state work is blocked while a blob downloads. */
const DOWNLOAD_LIMIT_MS = 5 * TimeMs.Minute
/** A snapshot of 5,000 contacts is about 1 MB. */
const MAX_BLOB_BYTES = 64 * 1024 * 1024

/** Snapshots and long lists of mutations are stored on the media hosts. */
export async function downloadExternalBlob(
  { mediaKey, directPath }: proto.ExternalBlobReference,
  options: MediaRequestOptions = {},
): Promise<Buffer> {
  try {
    const file = await downloadContentFromMessage({ mediaKey, directPath }, 'md-app-state', {
      options: { ...options, timeLimitMs: DOWNLOAD_LIMIT_MS },
    })
    const blob = await readUpTo(file, MAX_BLOB_BYTES + 1)
    if (blob.length > MAX_BLOB_BYTES) throw new StatusError('The app-state blob is too large', { statusCode: 413 })
    return blob
  } catch (error) {
    // `fetch` reports a network error as a TypeError, which the resync would treat as irrecoverable
    if (error instanceof TypeError) throw new Error('Failed to download an app-state blob', { cause: error })
    throw error
  }
}

export const downloadExternalPatch = async (
  blob: proto.ExternalBlobReference,
  options?: MediaRequestOptions,
): Promise<proto.SyncdMutations> => proto.SyncdMutations.decode(await downloadExternalBlob(blob, options))
