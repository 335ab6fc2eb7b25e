import { proto } from '../../../ZIZidur'
import { hashOf, type SyncKey } from './ciphers'

const { SET, REMOVE } = proto.SyncdMutation.SyncdOperation

/** An app-state mutation made on the phone. */
export interface Change {
  index: unknown
  value: proto.SyncActionValue
  remove?: boolean
  /** Clients get the value without its first byte, so that it can't be decrypted. "everywhere" includes snapshots. */
  damaged?: 'in its patch' | 'everywhere'
}

/** A fault to inject into the sync replies for a collection. */
export type CollectionFault =
  /** The collection's node holds an error. */
  | 'refuse'
  /** The reply omits the collection. */
  | 'omit'
  /** The reply claims `has_more_patches` but holds none. */
  | 'stall'
  /** The external blobs are missing from the media hosts. */
  | 'lose blobs'

type Records = Map<string, proto.SyncdRecord>

/** One of an account's five collections: its patch log, with the resulting records at each version. */
export class Collection {
  fault?: CollectionFault
  /** The most patches in one reply. */
  pageSize = 10
  /** How many versions the snapshot is behind; the later patches are sent with it. */
  snapshotLag = 0
  readonly #log: { patch: proto.SyncdPatch; records: Records; asBlob: boolean }[] = []
  readonly #damage = new WeakMap<proto.SyncdRecord, Change['damaged']>()

  constructor(
    readonly name: string,
    readonly keyById: (id: Uint8Array | null | undefined) => SyncKey,
  ) {}

  get version(): number {
    return this.#log.length
  }
  /** Keyed by base64 index MAC. */
  get records(): Records {
    return this.#log.at(-1)?.records ?? new Map()
  }
  get hash(): Buffer {
    return hashOfRecords(this.records)
  }

  /** The decrypted records, keyed by their index as JSON. */
  read(): Map<string, proto.SyncActionData> {
    const actions = [...this.records.values()].map(record => this.#decrypt(record))
    return new Map(actions.map(action => [Buffer.from(action.index ?? []).toString(), action]))
  }

  /** Appends a patch made on the phone. */
  write(changes: Change[], key: SyncKey, asBlob: boolean): void {
    const mutations = changes.map(({ index, value, remove = false, damaged }) => {
      const indexText = Buffer.from(JSON.stringify(index))
      const encrypted = key.encrypt(proto.SyncActionData.encode({ index: indexText, value, version: 1 }).finish())
      const record = {
        index: { blob: key.indexMac(indexText) },
        value: { blob: Buffer.concat([encrypted, key.valueMac(remove, encrypted)]) },
        keyId: { id: key.id },
      }
      this.#damage.set(record, damaged)
      return { operation: remove ? REMOVE : SET, record }
    })
    const { records, ...macs } = this.#computeNext(mutations, key)
    this.#log.push({ patch: { mutations, ...macs, keyId: { id: key.id } }, records, asBlob })
  }

  /** Appends a client's patch. Throws when its key is unknown or one of its MACs is wrong. */
  accept(patch: proto.SyncdPatch): void {
    const key = this.keyById(patch.keyId?.id)
    const mutations = patch.mutations ?? []
    const { records, snapshotMac, patchMac } = this.#computeNext(mutations, key)
    const checks = {
      snapshotMac: isSame(snapshotMac, patch.snapshotMac),
      patchMac: isSame(patchMac, patch.patchMac),
      valueMac: mutations.every(({ operation, record }) =>
        isSame(key.valueMac(operation === REMOVE, encryptedOf(record!)), valueMacOf(record!)),
      ),
      indexMac: mutations.every(({ record }) =>
        isSame(key.indexMac(this.#decrypt(record!).index!), record!.index?.blob),
      ),
    }
    const wrong = Object.entries(checks).flatMap(([name, passed]) => (passed ? [] : [name]))
    if (wrong.length) throw new Error(`a patch of ${this.name} with a wrong ${wrong.join(', ')}`)
    this.#log.push({ patch, records, asBlob: false })
  }

  /** One page of the patches after `version`, as sent to clients. */
  patchesAfter(version: number): { patch: proto.SyncdPatch; asBlob: boolean }[] {
    return this.#log.slice(version, version + this.pageSize).map(({ patch, asBlob }, position) => {
      const mutations = patch.mutations?.map(({ operation, record }) => ({
        operation,
        record: this.#damage.get(record!) ? dropFirstByte(record!) : record,
      }))
      return { patch: { ...patch, mutations, version: { version: version + position + 1 } }, asBlob }
    })
  }

  /** Returns `undefined` while the version is not above `snapshotLag`. */
  snapshot(): { version: number; snapshot: proto.SyncdSnapshot } | undefined {
    const version = this.version - this.snapshotLag
    const entry = this.#log[version - 1]
    if (!entry) return undefined
    const { snapshotMac: mac, keyId } = entry.patch
    const records = [...entry.records.values()].map(record =>
      this.#damage.get(record) === 'everywhere' ? dropFirstByte(record) : record,
    )
    return { version, snapshot: { version: { version }, records, mac, keyId } }
  }

  /** The records after these mutations, and the MACs of a next patch made of them. */
  #computeNext(mutations: proto.SyncdMutation[], key: SyncKey) {
    const records = new Map(this.records)
    for (const { operation, record } of mutations) {
      const indexMac = Buffer.from(record?.index?.blob ?? []).toString('base64')
      records.delete(indexMac)
      if (operation !== REMOVE) records.set(indexMac, record!)
    }
    const version = this.version + 1
    const snapshotMac = key.snapshotMac(hashOfRecords(records), version, this.name)
    const valueMacs = mutations.map(({ record }) => valueMacOf(record!))
    return { records, snapshotMac, patchMac: key.patchMac(snapshotMac, valueMacs, version, this.name) }
  }

  #decrypt(record: proto.SyncdRecord): proto.SyncActionData {
    return proto.SyncActionData.decode(this.keyById(record.keyId?.id).decrypt(encryptedOf(record)))
  }
}

const encryptedOf = ({ value }: proto.SyncdRecord) => value!.blob!.subarray(0, -32)
export const valueMacOf = ({ value }: proto.SyncdRecord) => Buffer.from(value!.blob!.subarray(-32))

const hashOfRecords = (records: Records) => hashOf([...records.values()].map(valueMacOf))
const isSame = (ours: Buffer, theirs: Uint8Array | null | undefined) => !!theirs && ours.equals(theirs)
/** Leaves the MAC at the end intact. */
const dropFirstByte = (record: proto.SyncdRecord) => ({ ...record, value: { blob: record.value!.blob!.subarray(1) } })
