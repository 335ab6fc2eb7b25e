import {
  CiphertextMessageType,
  PreKeyBundle,
  PreKeySignalMessage,
  type PrivateKey,
  ProtocolAddress,
  processPreKeyBundle,
  SignalMessage,
  signalDecrypt,
  signalDecryptPreKey,
  signalEncrypt,
} from '@signalapp/libsignal-client'
import {
  type BinaryNode,
  getBinaryNodeChildBuffer,
  getBinaryNodeChildren,
  isJidGroup,
  isPnUser,
  jidDecode,
  jidNormalizedUser,
} from '../../lib/WABinary'
import { proto } from '../../ZIZidur'
import type { AwaitableList } from './awaitable-list'
import { checkDeviceIdentity, signDeviceIdentity } from './device-identity'
import { addressOf, type Device, type ErrorReply, type KeyBundle, type Owner, type Received } from './devices'
import { keysIn } from './retry-receipts'
import { createSenderKeys } from './sender-keys'
import { createSignalStore, toPublicKey } from './signal-store'

/** A message that a device has decrypted. */
export interface Reading extends Received {
  /** The `enc` type: "pkmsg" (pre-key message), "msg" (established session) or "skmsg" (sender key). */
  kind: string
  message: proto.Message
  /** Its decrypted media file. */
  media?: Buffer
  /** For a `deviceSentMessage` from another device of the same account: the destination chat. */
  sentTo?: string
}

export interface Failure extends Received {
  reason: string
}

/** Where a user's devices record the messages that they could and could not decrypt. */
export interface Reports {
  read: AwaitableList<Reading>
  unreadable: AwaitableList<Failure>
}

/** What a device needs from the service. */
export interface DeviceNetwork {
  /** Returns the message's decrypted media, if it has any. */
  openMedia(message: proto.Message): Buffer | undefined
  send(stanza: BinaryNode, sender: Device): void
}

/** A simulated phone or linked device. Its 1:1 sessions use an independent Signal library, not the engine's code. */
export class SimulatedDevice implements Device {
  readonly signal = createSignalStore()
  readonly keyIndex: number | undefined
  keyError?: ErrorReply
  readonly #senderKeys = createSenderKeys()
  /** Its sent messages and their recipients by id, for retry receipts. */
  readonly #written = new Map<string, { message: proto.Message; devices: Device[] }>()
  /** A promise chain that serialises encryption and decryption, since each advances a ratchet. */
  #queue: Promise<unknown> = Promise.resolve()

  constructor(
    readonly owner: Owner,
    readonly number: number,
    readonly reports: Reports,
    readonly network: DeviceNetwork,
    /** For a linked device: the phone's identity key, which signs its device identity. */
    readonly phoneKey?: PrivateKey,
  ) {
    this.keyIndex = number || undefined
  }

  takeKeyBundle(): KeyBundle {
    return this.signal.takeKeyBundle()
  }

  deliver(stanza: BinaryNode): void {
    if (stanza.tag === 'message') this.#queue = this.#queue.then(() => this.#read(stanza))
    if (stanza.attrs.type === 'retry') this.#queue = this.#queue.then(() => this.#resend(stanza))
  }

  /** Pauses the device until the promise resolves. */
  pauseUntil(resumed: Promise<unknown>): void {
    this.#queue = this.#queue.then(() => resumed)
  }

  async #read(stanza: BinaryNode): Promise<void> {
    const { id = '', from = '', participant } = stanza.attrs
    const origin = { device: this.number, id, from: participant ?? from, group: participant && from }
    for (const enc of getBinaryNodeChildren(stanza, 'enc')) {
      try {
        const kind = `${enc.attrs.type}`
        const message = proto.Message.decode(unpad(await this.#decrypt(stanza, kind, enc.content)))
        if (kind === 'pkmsg') await this.#checkSender(stanza)
        const { senderKeyDistributionMessage: senderKey, messageContextInfo: _, ...content } = message
        if (senderKey?.groupId && senderKey.axolotlSenderKeyDistributionMessage) {
          this.#senderKeys.learn(senderKey.groupId, origin.from, senderKey.axolotlSenderKeyDistributionMessage)
        }
        if (Object.keys(content).length === 0) continue
        const unwrapped = this.#unwrap(message, origin.from)
        this.reports.read.add({ ...origin, kind, ...unwrapped, media: this.network.openMedia(unwrapped.message) })
      } catch (error) {
        this.reports.unreadable.add({ ...origin, reason: error instanceof Error ? error.message : `${error}` })
      }
    }
  }

  async #decrypt(stanza: BinaryNode, kind: string, content: BinaryNode['content']): Promise<Buffer> {
    if (!(content instanceof Uint8Array)) throw new Error('nothing to decrypt')
    const { sessions, identities, preKeys, signedPreKeys } = this.signal
    const bytes = Buffer.from(content)
    const sender = senderOf(stanza)
    switch (kind) {
      case 'pkmsg': {
        const message = PreKeySignalMessage.deserialize(bytes)
        return signalDecryptPreKey(message, sender, sessions, identities, preKeys, signedPreKeys)
      }
      case 'msg':
        return signalDecrypt(SignalMessage.deserialize(bytes), sender, sessions, identities)
      case 'skmsg':
        return this.#senderKeys.open(`${stanza.attrs.from}`, `${stanza.attrs.participant}`, bytes)
      default:
        throw new Error(`unknown kind of encryption: ${kind}`)
    }
  }

  /** A pre-key message from a linked device must carry a valid `device-identity`. */
  async #checkSender(stanza: BinaryNode): Promise<void> {
    const sender = senderOf(stanza)
    if (sender.deviceId() === 0) return
    const identity = getBinaryNodeChildBuffer(stanza, 'device-identity')
    const key = await this.signal.identities.getIdentity(sender)
    if (!identity || !key) throw new Error('a new session from a linked device without its identity')
    checkDeviceIdentity(proto.ADVSignedDeviceIdentity.decode(identity), key.getPublicKeyBytes())
  }

  /** Unwraps a `deviceSentMessage`, which only a device of the same account may send. */
  #unwrap(message: proto.Message, from: string): Pick<Reading, 'message' | 'sentTo'> {
    const copy = message.deviceSentMessage
    if (!copy?.message) return { message }
    const author = jidNormalizedUser(from)
    if (author !== this.owner.pn && author !== this.owner.lid) throw new Error(`a sent copy from a stranger, ${from}`)
    return { message: copy.message, sentTo: copy.destinationJid ?? undefined }
  }

  /** Builds a message stanza for these devices. In a group they share one "skmsg", and each gets the sender key. */
  compose(message: proto.Message, id: string, to: string, devices: Device[]): Promise<BinaryNode> {
    this.#written.set(id, { message, devices })
    const composing = this.#queue.then(async () => {
      const sealed = isJidGroup(to) ? this.#senderKeys.seal(to, pad(message)) : undefined
      const axolotlSenderKeyDistributionMessage = sealed?.distribution
      const content = sealed
        ? { senderKeyDistributionMessage: { groupId: to, axolotlSenderKeyDistributionMessage } }
        : message

      const participants: BinaryNode[] = []
      for (const device of devices) {
        const jid = addressOf(device, false)
        participants.push({ tag: 'to', attrs: { jid }, content: [await this.encrypt(content, device)] })
      }
      const nodes = [
        ...(sealed ? [encNode('skmsg', sealed.message)] : []),
        { tag: 'participants', attrs: {}, content: participants },
        ...this.#identity(),
      ]
      return { tag: 'message', attrs: { id, to, type: 'text' }, content: nodes }
    })
    this.#queue = composing.catch(() => undefined)
    return composing
  }

  /** Answers a retry receipt: resends in a new session, from the receipt's key bundle or else a freshly fetched one. */
  async #resend(receipt: BinaryNode): Promise<void> {
    const { id = '', from = '' } = receipt.attrs
    const { message, devices } = this.#written.get(id) ?? {}
    const asker = devices?.find(device => [true, false].some(byLid => addressOf(device, byLid) === from))
    if (!message || !asker) return
    try {
      const enc = await this.encrypt(message, asker, keysIn(receipt) ?? asker.takeKeyBundle())
      const attrs = { id, to: from, type: 'text' }
      this.network.send({ tag: 'message', attrs, content: [enc, ...this.#identity()] }, this)
    } catch (error) {
      this.reports.unreadable.add({ device: this.number, id, from, reason: `${error}` })
    }
  }

  /** The `device-identity` node of a linked device; none for the phone. */
  #identity(): BinaryNode[] {
    if (!this.phoneKey) return []
    const content = signDeviceIdentity(this.phoneKey, this.signal.identity.privateKey, this.number)
    return [{ tag: 'device-identity', attrs: {}, content }]
  }

  /** Encrypts for one device. Starts a new session when there is none, or when `newKeys` is given. */
  async encrypt(message: proto.Message, to: Device, newKeys?: KeyBundle): Promise<BinaryNode> {
    const { sessions, identities } = this.signal
    const address = ProtocolAddress.new(userOf(to.owner.pn), to.number)
    if (newKeys || !(await sessions.getSession(address))) {
      const keys = toPreKeyBundle(to.number, newKeys ?? to.takeKeyBundle())
      await processPreKeyBundle(keys, address, sessions, identities)
    }
    const sealed = await signalEncrypt(pad(message), address, sessions, identities)
    return encNode(sealed.type() === CiphertextMessageType.PreKey ? 'pkmsg' : 'msg', sealed.serialize())
  }
}

const encNode = (type: string, content: Uint8Array): BinaryNode => ({ tag: 'enc', attrs: { v: '2', type }, content })

const userOf = (jid: string | undefined) => jidDecode(jid)?.user ?? ''

/** The sender's Signal address, by PN also when it sends by LID, so that both share one session. */
function senderOf({ attrs }: BinaryNode): ProtocolAddress {
  const address = attrs.participant ?? attrs.from
  const pn = isPnUser(address) ? address : (attrs.participant_pn ?? attrs.sender_pn ?? address)
  return ProtocolAddress.new(userOf(pn), jidDecode(address)?.device ?? 0)
}

function toPreKeyBundle(device: number, keys: KeyBundle): PreKeyBundle {
  const { registrationId, identityKey, signedPreKey, preKey } = keys
  return PreKeyBundle.new(
    registrationId,
    device,
    preKey?.id ?? null,
    preKey ? toPublicKey(preKey.key) : null,
    signedPreKey.id,
    toPublicKey(signedPreKey.key),
    Buffer.from(signedPreKey.signature),
    toPublicKey(identityKey),
  )
}

/** The padding is 1 to 16 bytes, each holding the padding's length. */
function unpad(padded: Uint8Array): Uint8Array {
  const length = padded.at(-1) ?? 0
  const padding = padded.subarray(-length)
  if (length < 1 || length > 16 || padding.length < length || padding.some(byte => byte !== length)) {
    throw new Error('wrong padding')
  }
  return padded.subarray(0, -length)
}

function pad(message: proto.Message): Buffer {
  const length = 1 + Math.floor(Math.random() * 16)
  return Buffer.concat([proto.Message.encode(message).finish(), Buffer.alloc(length, length)])
}
