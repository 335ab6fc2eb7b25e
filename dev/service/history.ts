/*
 * Turns a history chunk into the protocol message that announces it, with the compressed chunk
 * either embedded or replaced by the reference fields that `publish` returns.
 */
import { deflateSync } from 'node:zlib'
import { proto } from '../../ZIZidur'
import type { MediaFiles } from './media-files'

/** Builds a history sync notification. Without `files` the chunk is sent inline. */
export function packHistory(history: proto.HistorySync, files?: MediaFiles): proto.Message.ProtocolMessage {
  const { syncType, chunkOrder, progress } = history
  // Compressed before publishing, so the published length and hashes describe the deflated bytes.
  const chunk = deflateSync(proto.HistorySync.encode(history).finish())
  return {
    type: proto.Message.ProtocolMessage.Type.HISTORY_SYNC_NOTIFICATION,
    historySyncNotification: {
      syncType,
      chunkOrder,
      progress,
      ...(files ? files.publish(chunk, 'History') : { initialHistBootstrapInlinePayload: chunk }),
    },
  }
}
