import { createHash } from 'node:crypto'
import { Semaphore } from 'async-mutex'
import type { Engine } from './engine'
import type { Log } from './log'
import { finalAnswer, type Order, type Orders, waitForAnswer } from './orders'
import { normalizePhoneNumber, userPart } from './phone-number'
import type { SentMessages } from './sent-messages'
import type { Connected, Session, Socket } from './session'
import type { Uploads } from './uploads'

const DEFAULT_IMAGE_TYPE = 'image/jpeg'
const NO_IMAGE = 'no image data'
const NOT_CONNECTED = 'WhatsApp לא מחובר'
/** The timeout for an invitation's ack or receipt. The keep-alive has detected a dead connection by then. */
const ANSWER_WAIT_MS = 70_000
/** Backpressure: the most invitations in flight without an ack, so a dead connection leaves only these in doubt. */
const UNANSWERED_AT_ONCE = 20

type Payload = Record<string, unknown>
type Content = Parameters<Socket['sendMessage']>[1]
type Sent = { ok: true; messageId: string }
/** The fields by which a repeated order is recognised, besides the number. Each command names its own. */
type IdempotencyFields = { kind: string; fileSha256B64?: string; [field: string]: unknown }
interface Invitation {
  jid: string
  content: Content
  fileSha256B64?: string
}

/** The app's main job: sending an invitation to a phone number, and checking which numbers have an account. */
export const makeInvitations = ({
  log,
  session,
  sentMessages,
  orders,
  uploads,
}: {
  log: Log
  session: Session
  sentMessages: SentMessages
  orders: Orders
  uploads: Uploads
}) => {
  /** One image for a whole batch, so that its bytes cross the channel once. */
  let cachedImage: ReturnType<typeof decodeImage> | undefined
  const unanswered = new Semaphore(UNANSWERED_AT_ONCE, new Error(NOT_CONNECTED))
  /** The replies that are still due in each session, by the idempotency key of their order. */
  const repliesDue = new WeakMap<Socket, Map<string, Promise<Sent>>>()

  const ensureConnected = (): Connected => {
    const { connected } = session
    // The session learns that its socket has ended only when the transport has closed
    if (!connected || connected.socket.ended.aborted) throw new Error(NOT_CONNECTED)
    return connected
  }

  /**
   * Called at a session's first order. When the socket ends, its queued orders fail at once: the web application gives
   * them again at the next "ready". If one failed only after that, it would wait for another "ready", which may not come.
   */
  const trackReplies = (socket: Socket) => {
    const due = new Map<string, Promise<Sent>>()
    repliesDue.set(socket, due)
    socket.ended.addEventListener('abort', () => unanswered.cancel())
    return due
  }

  /** Sends the order's message and waits for its ack. Keeps the content for retry receipts, unless it was nacked. */
  const attempt = async (socket: Socket, order: Order, { jid, content, fileSha256B64 }: Invitation) => {
    const { messageId } = order
    const options = { messageId, fileSha256B64, mediaCache: uploads.cache }
    const sending = socket.sendMessage(jid, content, options).then(async sent => {
      order.hasLeft = true
      await waitForAnswer(order, socket.ended, ANSWER_WAIT_MS)
      return order.answer?.refusal ? undefined : (sent?.message ?? undefined)
    })
    await sentMessages.add(messageId, sending, [jid, socket.user?.id, socket.user?.lid])
    await sending
  }

  /**
   * Resolves only once an ack or receipt has confirmed the message. An order that is repeated before its
   * reply, as by a double tap, is coalesced with the first and gets the same reply.
   */
  const send = (connected: Connected, phone: unknown, content: Content, fields: IdempotencyFields): Promise<Sent> => {
    const { socket, engine } = connected
    const jid = phoneToJid(phone, engine)
    const key = sha256(JSON.stringify([jid, fields]))
    const due = repliesDue.get(socket) ?? trackReplies(socket)
    const invitation = { jid, content, fileSha256B64: fields.fileSha256B64 }
    const reply = due.get(key) ?? sendOnce(connected, invitation, key).finally(() => due.delete(key))
    due.set(key, reply)
    return reply
  }

  const sendOnce = ({ socket, engine }: Connected, invitation: Invitation, key: string): Promise<Sent> =>
    unanswered.runExclusive(async () => {
      const order = orders.begin(key, engine.generateMessageIDV2(socket.user?.id))
      let failure: unknown
      try {
        if (!finalAnswer(order)) await attempt(socket, order, invitation)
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
      const connected = ensureConnected()
      const { phone, text } = required(payload)
      return send(connected, phone, { text: (text || undefined) as string }, { kind: 'text', text })
    },

    async sendImage(payload?: Payload) {
      const connected = ensureConnected()
      const { phone, text: caption } = required(payload)
      const { bytes: image, mimetype, fileSha256B64 } = chooseImage(required(payload))
      const content = { image, caption: caption as string | undefined, mimetype }
      return send(connected, phone, content, { kind: 'image', caption: caption || '', fileSha256B64 })
    },

    async setImage(payload: Payload = {}) {
      // Before decoding: if the new picture is refused, the last batch's must not go out with the next party's text
      cachedImage = undefined
      // A media host may have lost the picture: given again, it is uploaded anew
      uploads.clear()
      if (payload.imageBase64) cachedImage = decodeImage(payload)
      log('info', `cached image ${cachedImage ? `${cachedImage.bytes.length} bytes` : 'null'}`)
      return { ok: true }
    },

    clearImage() {
      cachedImage = undefined
    },

    async checkOnWA(payload?: Payload) {
      const { socket } = ensureConnected()
      const { phones = [] } = required(payload) as { phones?: unknown[] }
      // A name among the numbers may cause an error for the whole list
      const found = await socket.onWhatsApp(...phones.map(phoneToUser).filter(user => /^\d+$/.test(user)))
      if (!found) throw new Error('the service did not answer')
      const registered = new Set(found.filter(({ exists }) => exists).map(({ jid }) => userPart(jid)))
      const map = phones.map(phone => [withoutPlus(phone), registered.has(phoneToUser(phone))])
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

/** The user part of the number's JID. */
const phoneToUser = (phone: unknown): string => userPart(normalizePhoneNumber(phone))

const phoneToJid = (phone: unknown, { USER_SERVER_JID }: Engine): string => phoneToUser(phone) + USER_SERVER_JID

const sha256 = (data: string | Buffer): string => createHash('sha256').update(data).digest('base64')

/**
 * Matches what is neither base64 nor base64url: any other character except whitespace, or padding before the end.
 * `Buffer.from` skips the former and stops at the latter, so a URL or SVG source would go out as a corrupt picture.
 */
const NOT_BASE64 = /[^\w+/=\s-]|=\s*[^=\s]/

const decodeImage = ({ imageBase64, mimeType }: Payload) => {
  // A web page has its pictures as data URLs
  const base64 = String(imageBase64).replace(/^data:[^,]*,/, '')
  const bytes = Buffer.from(NOT_BASE64.test(base64) ? '' : base64, 'base64')
  if (!bytes.length) throw new Error(NO_IMAGE)
  return { bytes, mimetype: (mimeType as string) || DEFAULT_IMAGE_TYPE, fileSha256B64: sha256(bytes) }
}
