import { Semaphore } from 'async-mutex'
import type { Engine } from './engine'
import type { Log } from './log'
import type { SentMessages } from './sent-messages'
import type { Session, Socket } from './session'

const DEFAULT_IMAGE_TYPE = 'image/jpeg'
/** How long a sent invitation waits for the service's word on it. */
const ACK_WAIT_MS = 10_000
/** So many invitations go out ahead of the service's word: on a dead link only these are lost, and not the whole batch. */
const UNANSWERED_AT_ONCE = 20
/** A dead link is found out by then. One message that is never answered must not hold up the others for longer. */
const LINK_CHECKED_MS = 70_000

type Payload = Record<string, unknown>
type Content = Parameters<Socket['sendMessage']>[1]

/** The app's main job: one invitation to one phone number, and the check which numbers have an account at all. */
export const makeInvitations = ({
  log,
  session,
  loadZodadez,
  sentMessages,
}: {
  log: Log
  session: Session
  loadZodadez: () => Promise<Engine>
  sentMessages: SentMessages
}) => {
  /** One image for a whole batch, so that its bytes cross the channel once. */
  let cachedImage: { bytes: Buffer; mimetype: string } | undefined
  const unanswered = new Semaphore(UNANSWERED_AT_ONCE)

  const ensureConnected = (): Socket => {
    const socket = session.connected
    if (!socket) throw new Error('WhatsApp לא מחובר')
    return socket
  }

  const send = async (socket: Socket, phone: unknown, content: Content) => {
    const engine = await loadZodadez()
    const jid = phoneToJid(phone, engine)
    const [, release] = await unanswered.acquire()
    const messageId = engine.generateMessageIDV2(socket.user?.id)
    // The answer can come before the send has returned, so the waiting begins first.
    const answer = socket.waitForMessage(messageId, 0).catch(() => undefined)
    const sending = socket.sendMessage(jid, content, { messageId })
    const sent = sending.then(message => message?.message ?? undefined).catch(() => undefined)
    sentMessages.add(messageId, sent, [jid, socket.user?.id, socket.user?.lid])
    sending.then(() => Promise.race([answer, engine.delay(LINK_CHECKED_MS)])).then(release, release)
    await sending
    const refusal = (await Promise.race([answer, engine.delay(ACK_WAIT_MS)]))?.attrs.error
    // Without an answer the invitation may have arrived, and a second one would be worse than none.
    if (refusal) throw new Error(`the service refused the message (${refusal})`)
    return { ok: true, messageId }
  }

  const chooseImage = (payload: Payload) => {
    if (payload.useCachedImage && cachedImage) return cachedImage
    if (payload.imageBase64) return decodeImage(payload)
    throw new Error('no image data')
  }

  return {
    async sendText(payload?: Payload) {
      const socket = ensureConnected()
      const { phone, text } = required(payload)
      return send(socket, phone, { text: text as string })
    },

    async sendImage(payload?: Payload) {
      const socket = ensureConnected()
      const { phone, text: caption } = required(payload)
      const { bytes: image, mimetype } = chooseImage(required(payload))
      return send(socket, phone, { image, caption: caption as string | undefined, mimetype })
    },

    setImage(payload: Payload = {}) {
      cachedImage = payload.imageBase64 ? decodeImage(payload) : undefined
      log('info', `cached image ${cachedImage ? `${cachedImage.bytes.length} bytes` : 'null'}`)
      return { ok: true }
    },

    clearImage() {
      cachedImage = undefined
    },

    async checkOnWA(payload?: Payload) {
      const socket = ensureConnected()
      const { phones = [] } = required(payload)
      const numbers = (phones as unknown[]).map(withoutPlus)
      const found = await socket.onWhatsApp(...numbers.filter(userPart))
      if (!found) throw new Error('the service did not answer')
      const registered = new Set(found.filter(({ exists }) => exists).map(({ jid }) => userPart(jid)))
      return { map: Object.fromEntries(numbers.map(number => [number, registered.has(userPart(number))])) }
    },
  }
}

export type Invitations = ReturnType<typeof makeInvitations>

const required = (payload: Payload | undefined): Payload => {
  if (!payload) throw new Error('no payload')
  return payload
}

const withoutPlus = (phone: unknown): string => String(phone).replace(/^\+/, '')

const phoneToJid = (phone: unknown, { USER_SERVER_JID }: Engine): string => withoutPlus(phone) + USER_SERVER_JID

const userPart = (text: string): string => text.split(/[@:]/)[0] ?? ''

const decodeImage = ({ imageBase64, mimeType }: Payload) => ({
  bytes: Buffer.from(imageBase64 as string, 'base64'),
  mimetype: (mimeType as string) || DEFAULT_IMAGE_TYPE,
})
