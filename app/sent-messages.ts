import type { SocketConfig } from '../lib'

/** More than there are guests at a wedding. */
const KEPT = 2000

type GetMessage = SocketConfig['getMessage']

/**
 * The invitations that this process has sent. A guest's device that could not read its one asks for it again, maybe
 * days later, when it is next switched on. Only they and the host get to see it, and only in their own chat.
 */
export const makeSentMessages = () => {
  const sent = new Map<string, { content: ReturnType<GetMessage>; chat: string; readers: (string | undefined)[] }>()

  const getMessage: GetMessage = async ({ id, remoteJid, remoteJidAlt }, asker = []) => {
    const message = sent.get(id ?? '')
    if (!message || ![remoteJid, remoteJidAlt].includes(message.chat)) return undefined
    return asker.some(jid => message.readers.includes(userOf(jid))) ? message.content : undefined
  }
  return {
    getMessage,
    /** Takes the content while it is still under way: a device may ask before the sending is over. */
    add(id: string, content: ReturnType<GetMessage>, [guest, ...host]: [string, ...(string | undefined)[]]) {
      sent.set(id, { content, chat: guest, readers: [guest, ...host].map(userOf) })
      const [oldest] = sent.keys()
      if (oldest !== undefined && sent.size > KEPT) sent.delete(oldest)
    },
    clear: () => sent.clear(),
  }
}

export type SentMessages = ReturnType<typeof makeSentMessages>

/** The address without its device. */
const userOf = (jid: string | undefined) => jid?.replace(/:\d+@/, '@')
