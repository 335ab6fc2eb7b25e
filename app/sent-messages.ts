import type { SocketConfig } from '../lib'

/** More than there are guests at a wedding. */
const KEPT = 2000

type GetMessage = SocketConfig['getMessage']
type Content = ReturnType<GetMessage>
type Messages = Map<string, { content: Content; chat: string; readers: (string | undefined)[] }>

/**
 * The invitations that this process has sent, kept for retry receipts. A guest's device that failed to decrypt one may
 * ask days later, when it is next online. Only that guest and the host can get it, and only in their own chat.
 */
export const makeSentMessages = () => {
  const underWay: Messages = new Map()
  const sent: Messages = new Map()

  const getMessage: GetMessage = async ({ id, remoteJid, remoteJidAlt }, asker = []) => {
    const message = sent.get(id ?? '') ?? underWay.get(id ?? '')
    if (!message || ![remoteJid, remoteJidAlt].includes(message.chat)) return undefined
    return asker.some(jid => message.readers.includes(userOf(jid))) ? message.content : undefined
  }
  return {
    getMessage,
    /**
     * Takes the content as a promise, since a retry receipt may arrive before the send has resolved. A send that
     * rejects or yields no content is not stored, and leaves an earlier entry with its id untouched.
     */
    async add(id: string, content: Content, [guest, ...host]: [string, ...(string | undefined)[]]): Promise<void> {
      const message = { content: content.catch(() => undefined), chat: guest, readers: [guest, ...host].map(userOf) }
      underWay.set(id, message)
      const wasSent = await message.content
      if (!underWay.delete(id) || !wasSent) return
      sent.delete(id)
      sent.set(id, message)
      const [oldest] = sent.keys()
      if (oldest !== undefined && sent.size > KEPT) sent.delete(oldest)
    },
    clear(): void {
      underWay.clear()
      sent.clear()
    },
  }
}

export type SentMessages = ReturnType<typeof makeSentMessages>

/** The JID without its device. */
const userOf = (jid: string | undefined) => jid?.replace(/:\d+@/, '@')
