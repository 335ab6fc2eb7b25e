import { proto } from '../../../ZIZidur'
import { getContentType } from '../records/message-records'

interface ContextOwner {
  contextInfo?: proto.ContextInfo | null
}

/** The record of what a message says; a bare conversation has none. */
export function contextOwner(message: proto.Message): ContextOwner | undefined {
  const kind = getContentType(message)
  const content = kind && message[kind]
  return typeof content === 'object' ? (content as ContextOwner) : undefined
}

/** Lays context over what the content has already. The encoding leaves it out of kinds that can't carry any. */
export function addContext(message: proto.Message, context: proto.ContextInfo): void {
  const content = contextOwner(message)
  if (!content) return
  // An empty list in a plain object is meant and replaces; a schema record has one for every list that is unset
  const isEmptyList = (value: unknown) => Array.isArray(value) && !value.length
  const emptied =
    context instanceof proto.ContextInfo ? [] : Object.entries(context).filter(([, value]) => isEmptyList(value))
  content.contextInfo = {
    ...content.contextInfo,
    ...Object.fromEntries(emptied),
    ...proto.ContextInfo.toObject(context),
  }
}
