import { randomBytes } from 'node:crypto'
import type { PrivateKey } from '@signalapp/libsignal-client'
import { USER_SERVER } from '../../lib/Defaults/settings'
import { type BinaryNode, jidDecode, jidEncode } from '../../lib/WABinary'
import type { proto } from '../../ZIZidur'
import { createAppState } from './app-state'
import { AwaitableList } from './awaitable-list'
import { ClientDevice } from './client-device'
import { addIdentityHmac, createAccountSignature } from './device-identity'
import type { Chat, Device, Owner, Received } from './devices'
import { agreeByCode, type CodeExchange } from './pairing-code'
import { readQrCode } from './qr-code'
import { type RetryOptions, retryReceipt } from './retry-receipts'
import { type DeviceNetwork, type Failure, type Reading, SimulatedDevice } from './simulated-device'

export interface AccountOptions {
  /** International form, digits only. */
  phone: string
  name?: string
  /** How many devices the service simulates, the phone included. */
  devices?: number
  /** The user part of the LID, or `null` for an account without one. */
  lid?: string | null
}

/** An unpaired client, waiting for a phone to scan its QR code. */
export interface PairingOffer {
  /** Resolves once the device has answered with its own signature. */
  accept(account: Account, keyIndex: number, identityWithHmac: Uint8Array): Promise<ClientDevice>
}
/** An unpaired client that shows a pairing code, waiting for its owner to type it on the phone. */
export interface CodeOffer extends PairingOffer, CodeExchange {
  ref: Buffer
}
/** Keyed by the ref in the QR code. */
export type PairingOffers = Map<string, PairingOffer>

/** What an account needs from the service. */
export interface Network extends DeviceNetwork {
  offers: PairingOffers
}

/** A simulated user: what their devices have decrypted, and the actions that they can take on their phone. */
export class Account implements Owner, Chat {
  readonly phone: string
  readonly name: string
  readonly pn: string
  readonly lid: string | undefined
  readonly devices = new Map<number, Device>()
  /** Set once a client has requested a pairing code for this account. */
  codeOffer?: CodeOffer
  /** Whether USync replies identify this user by LID, even when queried by PN. */
  answersByLid = false
  /** Whether the service nacks messages that lack this user's `tctoken`. */
  requiresToken = false
  /** The `tctoken` that this user issues to trusted contacts. */
  readonly token = randomBytes(12)
  /** The products that this person sells, by id. */
  readonly catalog = new Map<string, BinaryNode>()
  /** Chat settings, contacts and labels. */
  readonly appState = createAppState({
    sendPeerMessage: protocolMessage => this.write(this, { protocolMessage }, { category: 'peer' }),
    notify: (attrs, content) => this.notify({ from: USER_SERVER, ...attrs }, content),
  })
  readonly #reports = { read: new AwaitableList<Reading>(), unreadable: new AwaitableList<Failure>() }
  readonly #network: Network
  readonly #phoneKey: PrivateKey

  constructor({ phone, name = `Person ${phone}`, devices = 1, lid }: AccountOptions, network: Network) {
    this.phone = phone
    this.name = name
    this.pn = jidEncode(phone, USER_SERVER)
    this.lid = lid === null ? undefined : jidEncode(lid ?? `7${phone.padStart(14, '0')}`, 'lid')
    this.#network = network
    const phoneDevice = new SimulatedDevice(this, 0, this.#reports, network)
    this.#phoneKey = phoneDevice.signal.identity.privateKey
    this.devices.set(0, phoneDevice)
    for (let number = 1; number < devices; number++) {
      this.devices.set(number, new SimulatedDevice(this, number, this.#reports, network, this.#phoneKey))
    }
  }

  get jid(): string {
    return this.pn
  }
  get readers(): Device[] {
    return [...this.devices.values()]
  }

  /** The messages that the devices have decrypted, in order. */
  get read(): Reading[] {
    return this.#reports.read.all
  }
  /** The messages that a device failed to decrypt or verify. */
  get unreadable(): Failure[] {
    return this.#reports.unreadable.all
  }
  /** Waits until `count` messages have been decrypted, summed over all devices. */
  untilRead(count: number): Promise<Reading[]> {
    return this.#reports.read.untilCount(count)
  }

  /** Pairs a new device by its QR code, given as a PNG data URL or as the decoded string. */
  async scan(pictureOrText: string): Promise<ClientDevice> {
    const { ref, identityKey, secret } = readQrCode(pictureOrText)
    const offer = this.#network.offers.get(ref)
    if (!offer) throw new Error('this code is not, or no longer, valid')
    return this.#link(offer, identityKey, secret)
  }

  /** Pairs a new device by its pairing code. */
  async typeCode(code: string): Promise<ClientDevice> {
    if (!this.codeOffer) throw new Error('no device waits for a code')
    const { identityKey, secret } = await agreeByCode(code, this.codeOffer, this.#phoneKey)
    return this.#link(this.codeOffer, identityKey, secret)
  }

  #link(offer: PairingOffer, identityKey: Uint8Array, secret: Uint8Array): Promise<ClientDevice> {
    const keyIndex = 1 + Math.max(...this.devices.keys())
    const identity = createAccountSignature(this.#phoneKey, identityKey, keyIndex)
    return offer.accept(this, keyIndex, addIdentityHmac(identity, secret))
  }

  /** Removes a linked device. A connected client gets a 401 stream error. */
  unlink(number: number): void {
    const device = this.devices.get(number)
    this.devices.delete(number)
    if (device instanceof ClientDevice) {
      device.connection?.streamError({ code: 401, reason: 'conflict', type: 'device_removed' })
    }
  }

  /**
   * Sends a message to a user or group, from the phone or a linked device, and returns its id. Protocol messages
   * between the account's own devices take the category "peer".
   */
  async write(
    to: Chat,
    message: proto.Message,
    { device = 0, id = newMessageId(), category }: { device?: number; id?: string; category?: 'peer' } = {},
  ): Promise<string> {
    const author = this.#simulated(device)
    const readers = to.readers.filter(device => device !== author)
    const stanza = await author.compose(message, id, to.jid, readers)
    this.#network.send({ ...stanza, attrs: { ...stanza.attrs, category } }, author)
    return id
  }

  /** Sends a receipt for a message: a delivery receipt, or one of the given type, such as "read". */
  confirm({ device, id, from, group }: Received, type?: string): void {
    const participant = group && from
    this.#network.send(
      { tag: 'receipt', attrs: { id, type, to: group ?? from, participant } },
      this.devices.get(device)!,
    )
  }

  /** Sends a retry receipt for a message. */
  askAgain(message: Received, options: RetryOptions = {}): void {
    const device = this.#simulated(message.device)
    this.#network.send(retryReceipt(message, device.takeKeyBundle(), options), device)
  }

  /** Drops a device's Signal sessions, as on a restored phone. */
  loseSessions(device = 0): void {
    this.#simulated(device).signal.forgetSessions()
  }

  /** Pauses the simulated devices. They process what has arrived meanwhile once the returned function is called. */
  pauseDevices(): () => void {
    let resume = () => {}
    const resumed = new Promise<void>(resolve => {
      resume = resolve
    })
    for (const device of this.devices.values()) if (device instanceof SimulatedDevice) device.pauseUntil(resumed)
    return resume
  }

  /** Sends a notification stanza to this account's clients. */
  notify(attrs: BinaryNode['attrs'], content?: BinaryNode[]): void {
    const t = `${Math.floor(Date.now() / 1000)}`
    for (const device of this.devices.values()) {
      if (device instanceof ClientDevice) {
        device.deliver({ tag: 'notification', attrs: { id: newMessageId(), t, ...attrs }, content })
      }
    }
  }

  #simulated(number: number): SimulatedDevice {
    const device = this.devices.get(number)
    if (device instanceof SimulatedDevice) return device
    throw new Error(`the service does not simulate device ${number} of ${this.name}`)
  }

  /** Sends a call offer to a user's devices. Returns a function that terminates the call unanswered. */
  call(to: Chat, { isVideo = false } = {}): () => void {
    const id = randomBytes(16).toString('hex').toUpperCase()
    const sendCall = (tag: string, attrs: BinaryNode['attrs'], content?: BinaryNode[]) =>
      this.#network.send(
        {
          tag: 'call',
          attrs: { id: newMessageId(), to: to.jid },
          content: [{ tag, attrs: { 'call-id': id, 'call-creator': this.pn, ...attrs }, content }],
        },
        this.devices.get(0)!,
      )
    sendCall('offer', {}, isVideo ? [{ tag: 'video', attrs: {} }] : undefined)
    return () => sendCall('terminate', { reason: 'timeout' })
  }
}

const newMessageId = () => `3A${randomBytes(9).toString('hex').toUpperCase()}`

/** The account registry. Look-ups take a PN or LID JID, of any device. */
export function createAccounts() {
  const byUser = new Map<string, Account>()
  const find = (jid: string | undefined) => byUser.get(jidDecode(jid)?.user ?? '')

  return {
    add(account: Account): void {
      for (const jid of [account.pn, account.lid]) if (jid) byUser.set(jidDecode(jid)!.user, account)
    },
    find,
    findDevice: (jid: string | undefined): Device | undefined => find(jid)?.devices.get(jidDecode(jid)?.device ?? 0),
  }
}
export type Accounts = ReturnType<typeof createAccounts>
