import { createHash } from 'node:crypto'
import { Semaphore } from 'async-mutex'
import type { Engine } from './engine'
import type { Log } from './log'
import { finalAnswer, type Order, type Orders, waitForAnswer } from './orders'
import type { SentMessages } from './sent-messages'
import type { Session, Socket } from './session'

const DEFAULT_IMAGE_TYPE = 'image/jpeg'
const NO_IMAGE = 'no image data'
/** The timeout for an invitation's ack or receipt. The keep-alive has detected a dead connection by then. */
const ANSWER_WAIT_MS = 70_000
/** Backpressure: the most invitations in flight without an ack, so a dead connection leaves only these in doubt. */
const UNANSWERED_AT_ONCE = 20

type Payload = Record<string, unknown>
type Content = Parameters<Socket['sendMessage']>[1]
type Sent = { ok: true; messageId: string }

/** The app's main job: sending an invitation to a phone number, and checking which numbers have an account. */
export const makeInvitations = ({
  log,
  session,
  loadZodadez,
  sentMessages,
  orders,
}: {
  log: Log
  session: Session
  loadZodadez: () => Promise<Engine>
  sentMessages: SentMessages
  orders: Orders
}) => {
  /** One image for a whole batch, so that its bytes cross the channel once. */
  let cachedImage: ReturnType<typeof decodeImage> | undefined
  const unanswered = new Semaphore(UNANSWERED_AT_ONCE)
  /** The replies that are still due in each session, by order. */
  const repliesDue = new WeakMap<Socket, Map<string, Promise<Sent>>>()

  const ensureConnected = (): Socket => {
    const socket = session.connected
    if (!socket) throw new Error('WhatsApp לא מחובר')
    return socket
  }

  /** Sends the order's message and waits for its ack. Keeps the content for retry receipts, unless it was nacked. */
  const attempt = async (socket: Socket, order: Order, jid: string, content: Content) => {
    const { messageId } = order
    const sending = socket.sendMessage(jid, content, { messageId }).then(async sent => {
      order.hasLeft = true
      await waitForAnswer(order, socket.ended, ANSWER_WAIT_MS)
      return order.answer?.refusal ? undefined : (sent?.message ?? undefined)
    })
    await sentMessages.add(messageId, sending, [jid, socket.user?.id, socket.user?.lid])
    await sending
  }

  /**
   * Resolves only once an ack or receipt has confirmed the message. `imageDigest` identifies the content's image. An
   * order that is given again before its reply, as by a double tap, is the same invitation and gets the same reply.
   */
  const send = async (socket: Socket, phone: unknown, content: Content, imageDigest?: string): Promise<Sent> => {
    const engine = await loadZodadez()
    const jid = phoneToJid(phone, engine)
    const key = JSON.stringify([jid, content.text ?? content.caption ?? '', imageDigest])
    const due = repliesDue.get(socket) ?? new Map<string, Promise<Sent>>()
    repliesDue.set(socket, due)
    const reply = due.get(key) ?? sendOnce(engine, socket, jid, content, key).finally(() => due.delete(key))
    due.set(key, reply)
    return reply
  }

  const sendOnce = (engine: Engine, socket: Socket, jid: string, content: Content, key: string): Promise<Sent> =>
    unanswered.runExclusive(async () => {
      // The account may have been wiped while this send was queued, and the next account must not inherit the order
      socket.ended.throwIfAborted()
      const order = orders.begin(sha256(key), engine.generateMessageIDV2(socket.user?.id))
      let failure: unknown
      try {
        if (!finalAnswer(order)) await attempt(socket, order, jid, content)
      } catch (error) {
        failure = error
      }
      const answer = orders.end(order)
      if (!answer) throw failure ?? new Error('the service did not confirm the message')
      if (answer.refusal) throw new Error(`the service refused the message (${answer.refusal})`)
      return { ok: true, messageId: order.messageId }
    })

  const chooseImage = (payload: Payload) => {
    if (payload.useCachedImage && cachedImage) return cachedImage
    if (payload.imageBase64) return decodeImage(payload)
    throw new Error(NO_IMAGE)
  }

  return {
    async sendText(payload?: Payload) {
      const socket = ensureConnected()
      const { phone, text } = required(payload)
      return send(socket, phone, { text: (text || undefined) as string })
    },

    async sendImage(payload?: Payload) {
      const socket = ensureConnected()
      const { phone, text: caption } = required(payload)
      const { bytes: image, mimetype, digest } = chooseImage(required(payload))
      return send(socket, phone, { image, caption: caption as string | undefined, mimetype }, digest)
    },

    async setImage(payload: Payload = {}) {
      cachedImage = payload.imageBase64 ? decodeImage(payload) : undefined
      log('info', `cached image ${cachedImage ? `${cachedImage.bytes.length} bytes` : 'null'}`)
      return { ok: true }
    },

    clearImage() {
      cachedImage = undefined
    },

    async checkOnWA(payload?: Payload) {
      const socket = ensureConnected()
      const { phones = [] } = required(payload) as { phones?: unknown[] }
      // A name among the numbers may cause an error for the whole list
      const found = await socket.onWhatsApp(...phones.map(dialled).filter(number => /^\d+$/.test(number)))
      if (!found) throw new Error('the service did not answer')
      const registered = new Set(found.filter(({ exists }) => exists).map(({ jid }) => userPart(jid)))
      const map = phones.map(phone => [withoutPlus(phone), registered.has(dialled(phone))])
      return { map: Object.fromEntries(map) }
    },
  }
}

export type Invitations = ReturnType<typeof makeInvitations>

const required = (payload: Payload | undefined): Payload => {
  if (!payload) throw new Error('no payload')
  return payload
}

const withoutPlus = (phone: unknown): string => String(phone).replace(/^\+/, '')

/**
 * The "(0)" that is only dialled at home, blanks, dashes, brackets, a spreadsheet's "'", and the invisible direction
 * marks that copying from a right-to-left page leaves.
 */
const SEPARATORS = /\(0\)|[\s'\-()[\]\u00ad\u05be\u061c\u200b-\u2015\u202a-\u202e\u2060-\u2069\u2212]/g

/** With the 0 of the ".0" that a spreadsheet leaves, it is a stranger's number. After other dots the 0 is its own. */
const DOTS = /(?<=^\+?\d+)\.0$|\./g

const dialled = (phone: unknown): string =>
  userPart(
    String(phone)
      .replace(SEPARATORS, '')
      .replace(DOTS, '')
      .replace(/^(\+|00)/, ''),
  )

const phoneToJid = (phone: unknown, { USER_SERVER_JID }: Engine): string => dialled(phone) + USER_SERVER_JID

const userPart = (text: string): string => text.split(/[@:]/)[0] ?? ''

const sha256 = (data: string | Buffer): string => createHash('sha256').update(data).digest('base64')

const decodeImage = ({ imageBase64, mimeType }: Payload) => {
  // A web page has its pictures as data URLs
  const bytes = Buffer.from((imageBase64 as string).replace(/^data:[^,]*,/, ''), 'base64')
  if (!bytes.length) throw new Error(NO_IMAGE)
  return { bytes, mimetype: (mimeType as string) || DEFAULT_IMAGE_TYPE, digest: sha256(bytes) }
}
