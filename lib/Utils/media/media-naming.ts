import type { proto } from '../../../ZIZidur'
import { extractMessageContent, getContentType } from '../records/message-records'

/** Message types that have a picture but no MIME type. */
const WITHOUT_MIMETYPE: ReadonlySet<string | undefined> = new Set<keyof proto.Message>([
  'locationMessage',
  'liveLocationMessage',
  'productMessage',
])

const fileOf = (message: proto.Message): proto.Message.DocumentMessage => {
  const kind = getContentType(message)
  return (kind && (message[kind] as proto.Message.DocumentMessage)) ?? {}
}

/** The file extension of a message's media: "ogg" for "audio/ogg; codecs=opus", but ".jpeg" without a MIME type. */
export function extensionForMediaMessage(message: proto.Message): string {
  const content = extractMessageContent(message) ?? {}
  if (WITHOUT_MIMETYPE.has(getContentType(content))) return '.jpeg'
  const extension = fileOf(content).mimetype?.split(';')[0]?.split('/')[1]
  if (!extension) throw new Error('The message tells no file type')
  return extension
}

export function mediaMessageSHA256B64(message: proto.Message): string | undefined {
  const { fileSha256 } = fileOf(message)
  return fileSha256 ? Buffer.from(fileSha256).toString('base64') : undefined
}
