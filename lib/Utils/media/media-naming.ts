import type { proto } from '../../../ZIZidur'
import { getContentType } from '../records/message-records'

/** Kinds that show a picture but tell no file type of it. */
const PICTURED: ReadonlySet<string | undefined> = new Set<keyof proto.Message>([
  'locationMessage',
  'liveLocationMessage',
  'productMessage',
])

const fileOf = (message: proto.Message): proto.Message.DocumentMessage => {
  const kind = getContentType(message)
  return (kind && (message[kind] as proto.Message.DocumentMessage)) ?? {}
}

/** How the name of a message's file may end: "ogg" for "audio/ogg; codecs=opus". */
export function extensionForMediaMessage(message: proto.Message): string {
  if (PICTURED.has(getContentType(message))) return '.jpeg'
  const extension = fileOf(message).mimetype?.split(';')[0]?.split('/')[1]
  if (!extension) throw new Error('The message tells no file type')
  return extension
}

export function mediaMessageSHA256B64(message: proto.Message): string | undefined {
  const { fileSha256 } = fileOf(message)
  return fileSha256 ? Buffer.from(fileSha256).toString('base64') : undefined
}
