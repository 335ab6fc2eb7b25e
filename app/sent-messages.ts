import type { SocketConfig } from '../lib'

/** More than there are guests at a wedding. */
const KEPT = 2000

type GetMessage = SocketConfig['getMessage']

/**
 * The invitations that this process has sent. A guest's device that could not read its one asks for it again, maybe
 * days later, when it is next switched on. Only they and the host get to see it.
 */
export const makeSentMessages = () => {
  const sent = new Map<string, { content: ReturnType<GetMessage>; readers: (string | undefined)[] }>()

  const getMessage: GetMessage = async ({ id }, asker = []) => {
    const message = sent.get(id ?? '')
    return message && asker.some(jid => message.readers.includes(userOf(jid))) ? message.content : undefined
  }
  return {
    getMessage,
    /** Takes the content while it is still under way: a device may ask before the sending is over. */
    add(id: string, content: ReturnType<GetMessage>, readers: (string | undefined)[]) {
      sent.set(id, { content, readers: readers.map(userOf) })
      const [oldest] = sent.keys()
      if (oldest !== undefined && sent.size > KEPT) sent.delete(oldest)
    },
    clear: () => sent.clear(),
  }
}

export type SentMessages = ReturnType<typeof makeSentMessages>

/** The address without its device. */
const userOf = (jid: string | undefined) => jid?.replace(/:\d+@/, '@')
