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
  // Taken as plain fields, since a record owns its lists even when they are empty and would lay them over full ones
  if (content) content.contextInfo = { ...content.contextInfo, ...proto.ContextInfo.toObject(context) }
}
