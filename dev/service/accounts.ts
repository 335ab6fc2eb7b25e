import { randomBytes } from 'node:crypto'
import type { PrivateKey } from '@signalapp/libsignal-client'
import { USER_SERVER } from '../../lib/Defaults/settings'
import { type BinaryNode, jidDecode, jidEncode } from '../../lib/WABinary'
import type { proto } from '../../ZIZidur'
import { createAppState } from './app-state'
import { Arrivals } from './arrivals'
import { ClientDevice } from './client-device'
import { sealForDevice, vouchForDevice } from './device-identity'
import type { Chat, Device, Owner, Received } from './devices'
import { type DeviceNetwork, type Failure, PlayedDevice, type Reading } from './played-device'
import { readPairingCode } from './qr-code'
import { type RetryOptions, retryReceipt } from './retry-receipts'
import { agreeByCode, type CodeExchange } from './typed-code'

export interface AccountOptions {
  /** International form, digits only. */
  phone: string
  name?: string
  /** How many devices the service plays: the phone, and linked ones. */
  devices?: number
  /** The user part of the address that does not tell the number. Null for an account that has none. */
  lid?: string | null
}

/** A new device that waits for a phone to scan its code. */
export interface PairingOffer {
  /** Resolves once the device has answered with its own signature. */
  accept(account: Account, keyIndex: number, sealedIdentity: Uint8Array): Promise<ClientDevice>
}
/** A new device that shows a code and waits for its owner to type it on the phone. */
export interface CodeOffer extends PairingOffer, CodeExchange {
  ref: Buffer
}
/** By the ref in the code. */
export type PairingOffers = Map<string, PairingOffer>

/** What people need of the service. */
export interface Network extends DeviceNetwork {
  offers: PairingOffers
}

/** A person with an account: what their devices read, and what they do on their phone. */
export class Account implements Owner, Chat {
  readonly phone: string
  readonly name: string
  readonly pn: string
  readonly lid: string | undefined
  readonly devices = new Map<number, Device>()
  /** Set while a new device shows a code for this person's phone. */
  codeOffer?: CodeOffer
  /** Whether the service names this person by LID also when asked by phone number. */
  answersByLid = false
  /** Whether the service refuses messages that don't carry this person's token. */
  requiresToken = false
  /** What this person gives to those whom they trust. */
  readonly token = randomBytes(12)
  /** The products that this person sells, by id. */
  readonly catalog = new Map<string, BinaryNode>()
  /** Chat settings, contacts and labels. */
  readonly appState = createAppState({
    tell: protocolMessage => this.write(this, { protocolMessage }, { category: 'peer' }),
    notify: (attrs, content) => this.notify({ from: USER_SERVER, ...attrs }, content),
  })
  readonly #reports = { read: new Arrivals<Reading>(), unreadable: new Arrivals<Failure>() }
  readonly #network: Network
  readonly #phoneKey: PrivateKey

  constructor({ phone, name = `Person ${phone}`, devices = 1, lid }: AccountOptions, network: Network) {
    this.phone = phone
    this.name = name
    this.pn = jidEncode(phone, USER_SERVER)
    this.lid = lid === null ? undefined : jidEncode(lid ?? `7${phone.padStart(14, '0')}`, 'lid')
    this.#network = network
    const phoneDevice = new PlayedDevice(this, 0, this.#reports, network)
    this.#phoneKey = phoneDevice.signal.identity.privateKey
    this.devices.set(0, phoneDevice)
    for (let number = 1; number < devices; number++) {
      this.devices.set(number, new PlayedDevice(this, number, this.#reports, network, this.#phoneKey))
    }
  }

  get jid(): string {
    return this.pn
  }
  get readers(): Device[] {
    return [...this.devices.values()]
  }

  /** What each device has read, in the order of reading. */
  get read(): Reading[] {
    return this.#reports.read.all
  }
  /** What a device received and could not read. */
  get unreadable(): Failure[] {
    return this.#reports.unreadable.all
  }
  /** Waits until so many messages were read, each device's counted. */
  hasRead(count: number): Promise<Reading[]> {
    return this.#reports.read.reach(count)
  }

  /** Links a new device with the phone: takes the picture that it shows, or the text in it. */
  async scan(pictureOrText: string): Promise<ClientDevice> {
    const { ref, identityKey, secret } = readPairingCode(pictureOrText)
    const offer = this.#network.offers.get(ref)
    if (!offer) throw new Error('this code is not, or no longer, valid')
    return this.#link(offer, identityKey, secret)
  }

  /** The same with the code that the new device shows as text. */
  async typeCode(code: string): Promise<ClientDevice> {
    if (!this.codeOffer) throw new Error('no device waits for a code')
    const { identityKey, secret } = await agreeByCode(code, this.codeOffer, this.#phoneKey)
    return this.#link(this.codeOffer, identityKey, secret)
  }

  #link(offer: PairingOffer, identityKey: Uint8Array, secret: Uint8Array): Promise<ClientDevice> {
    const keyIndex = 1 + Math.max(...this.devices.keys())
    const identity = vouchForDevice(this.#phoneKey, identityKey, keyIndex)
    return offer.accept(this, keyIndex, sealForDevice(identity, secret))
  }

  /** Removes a linked device from the phone's list. A client is told and logged out. */
  unlink(number: number): void {
    const device = this.devices.get(number)
    this.devices.delete(number)
    if (device instanceof ClientDevice) {
      device.link?.streamError({ code: 401, reason: 'conflict', type: 'device_removed' })
    }
  }

  /**
   * Writes to another person or to a group, from the phone or a linked device. Gives the id of the message.
   * To the own account goes, in the category "peer", what devices have to tell each other.
   */
  async write(
    to: Chat,
    message: proto.Message,
    { device = 0, id = newMessageId(), category }: { device?: number; id?: string; category?: 'peer' } = {},
  ): Promise<string> {
    const author = this.#played(device)
    const readers = to.readers.filter(device => device !== author)
    const stanza = await author.compose(message, id, to.jid, readers)
    this.#network.send({ ...stanza, attrs: { ...stanza.attrs, category } }, author)
    return id
  }

  /** Tells the author what became of a message: that it has arrived, or with a type such as "read". */
  confirm({ device, id, from, group }: Received, type?: string): void {
    const participant = group && from
    this.#network.send(
      { tag: 'receipt', attrs: { id, type, to: group ?? from, participant } },
      this.devices.get(device)!,
    )
  }

  /** Has a device ask the author for a message again that it could not read. */
  askAgain(message: Received, options: RetryOptions = {}): void {
    const device = this.#played(message.device)
    this.#network.send(retryReceipt(message, device.takeKeyBundle(), options), device)
  }

  /** A device forgets what it had agreed on with others, as a restored phone does. */
  loseSessions(device = 0): void {
    this.#played(device).signal.forgetSessions()
  }

  /** Switches off the devices that the service plays. What comes meanwhile they read once the returned function is called. */
  switchOff(): () => void {
    let switchOn = () => {}
    const on = new Promise<void>(resolve => {
      switchOn = resolve
    })
    for (const device of this.devices.values()) if (device instanceof PlayedDevice) device.rest(on)
    return switchOn
  }

  /** Has the service tell this person's clients something. */
  notify(attrs: BinaryNode['attrs'], content?: BinaryNode[]): void {
    const t = `${Math.floor(Date.now() / 1000)}`
    for (const device of this.devices.values()) {
      if (device instanceof ClientDevice) {
        device.deliver({ tag: 'notification', attrs: { id: newMessageId(), t, ...attrs }, content })
      }
    }
  }

  #played(number: number): PlayedDevice {
    const device = this.devices.get(number)
    if (device instanceof PlayedDevice) return device
    throw new Error(`the service does not play device ${number} of ${this.name}`)
  }

  /** Rings at another person's devices. Gives what hangs up before anyone has answered. */
  call(to: Chat, { isVideo = false } = {}): () => void {
    const id = randomBytes(16).toString('hex').toUpperCase()
    const say = (tag: string, attrs: BinaryNode['attrs'], content?: BinaryNode[]) =>
      this.#network.send(
        {
          tag: 'call',
          attrs: { id: newMessageId(), to: to.jid },
          content: [{ tag, attrs: { 'call-id': id, 'call-creator': this.pn, ...attrs }, content }],
        },
        this.devices.get(0)!,
      )
    say('offer', {}, isVideo ? [{ tag: 'video', attrs: {} }] : undefined)
    return () => say('terminate', { reason: 'timeout' })
  }
}

const newMessageId = () => `3A${randomBytes(9).toString('hex').toUpperCase()}`

/** Every account, found by either address of any of its devices. */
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
