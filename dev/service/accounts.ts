import { randomBytes } from 'node:crypto'
import { USER_SERVER } from '../../lib/Defaults/settings'
import { jidDecode, jidEncode } from '../../lib/WABinary'
import { Arrivals } from './arrivals'
import type { ClientDevice } from './client-device'
import { sealForDevice, vouchForDevice } from './device-identity'
import type { Device, Owner } from './devices'
import { type Failure, type OpenMedia, PlayedDevice, type Reading } from './played-device'
import { readPairingCode } from './qr-code'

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
/** By the ref in the code. */
export type PairingOffers = Map<string, PairingOffer>

/** A person with an account: what their devices read, and what they do on their phone. */
export class Account implements Owner {
  readonly phone: string
  readonly name: string
  readonly pn: string
  readonly lid: string | undefined
  readonly devices = new Map<number, Device>()
  /** Whether the service names this person by LID also when asked by phone number. */
  answersByLid = false
  /** Whether the service refuses messages that don't carry this person's token. */
  requiresToken = false
  /** What this person gives to those whom they trust. */
  readonly token = randomBytes(12)
  readonly #reports = { read: new Arrivals<Reading>(), unreadable: new Arrivals<Failure>() }
  readonly #offers: PairingOffers

  constructor(
    { phone, name = `Person ${phone}`, devices = 1, lid }: AccountOptions,
    { offers, openMedia }: { offers: PairingOffers; openMedia: OpenMedia },
  ) {
    this.phone = phone
    this.name = name
    this.pn = jidEncode(phone, USER_SERVER)
    this.lid = lid === null ? undefined : jidEncode(lid ?? `7${phone.padStart(14, '0')}`, 'lid')
    this.#offers = offers
    for (let number = 0; number < devices; number++) {
      this.devices.set(number, new PlayedDevice(this, number, this.#reports, openMedia))
    }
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
    const offer = this.#offers.get(ref)
    const phone = this.devices.get(0)
    if (!offer || !(phone instanceof PlayedDevice)) throw new Error('this code is not, or no longer, valid')
    const keyIndex = 1 + Math.max(...this.devices.keys())
    const identity = vouchForDevice(phone.signal.identity.privateKey, identityKey, keyIndex)
    return offer.accept(this, keyIndex, sealForDevice(identity, secret))
  }
}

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
