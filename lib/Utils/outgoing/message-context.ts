import { proto } from '../../../ZIZidur'
import { getContentType } from '../records/message-records'

interface ContextOwner {
  contextInfo?: proto.ContextInfo | null
}

/** The content object that can carry `contextInfo`; `undefined` for a plain `conversation` string. */
export function contextOwner(message: proto.Message): ContextOwner | undefined {
  const kind = getContentType(message)
  const content = kind && message[kind]
  return typeof content === 'object' ? (content as ContextOwner) : undefined
}

/** Merges `context` over the content's `contextInfo`. Encoding drops it for message types without that field. */
export function addContext(message: proto.Message, context: proto.ContextInfo): void {
  const content = contextOwner(message)
  if (!content) return
  // An empty array in a plain object is deliberate and overrides; in a protobuf message it only means "unset"
  const isEmptyList = (value: unknown) => Array.isArray(value) && !value.length
  const emptied =
    context instanceof proto.ContextInfo ? [] : Object.entries(context).filter(([, value]) => isEmptyList(value))
  content.contextInfo = {
    ...content.contextInfo,
    ...Object.fromEntries(emptied),
    ...proto.ContextInfo.toObject(context),
  }
}
