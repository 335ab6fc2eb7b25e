import protobuf from 'protobufjs/minimal.js'
import { equalBytes, type Session } from './ratchet'

/** All sessions with one device. */
export interface SessionRecord {
  /** The current session, used for sending. */
  open?: Session
  /** Archived sessions, serialised, latest first: messages in flight may still need them. */
  closed: Uint8Array[]
}

/** Limits on what one peer can make us store and rewrite with every message. */
const MAX_CLOSED = 20
const MAX_CLOSED_BYTES = 100_000

/** Makes a session the open one, whether it is new, an update of the open one, or a closed one. */
export function setOpenSession(record: SessionRecord, session: Session): SessionRecord {
  if (record.open && equalBytes(record.open.baseKey, session.baseKey)) return { ...record, open: session }
  // Drop sessions with another identity key: the peer has lost them, or isn't the same peer
  const others = [...sessionsOf(record)].filter(
    other => !equalBytes(other.baseKey, session.baseKey) && equalBytes(other.identityKey, session.identityKey),
  )
  return { open: session, closed: bounded(others.map(writeSession)) }
}

/**
 * Merges in the sessions that only the older record has. Its open session stays open unless the newer record has one.
 * Sessions with another identity key than the open one's are dropped, or a late message would reinstate a replaced
 * phone.
 */
export function mergeRecords(record: SessionRecord, older: SessionRecord): SessionRecord {
  const held = [...sessionsOf(record)]
  const added = [...sessionsOf(older)].filter(({ baseKey }) => !held.some(other => equalBytes(other.baseKey, baseKey)))
  const open = record.open ?? added.find(session => session === older.open)
  const closed = [...held, ...added].filter(
    session => session !== open && (!open || equalBytes(session.identityKey, open.identityKey)),
  )
  return { open, closed: bounded(closed.map(writeSession)) }
}

/** The open session, then the closed ones. */
export function* sessionsOf({ open, closed }: SessionRecord): Generator<Session> {
  if (open) yield open
  for (const bytes of closed) yield readSession(bytes)
}

export function findSession(record: SessionRecord, fits: (session: Session) => boolean): Session | undefined {
  for (const session of sessionsOf(record)) if (fits(session)) return session
  return undefined
}

function bounded(closed: Uint8Array[]): Uint8Array[] {
  let room = MAX_CLOSED_BYTES
  return closed.slice(0, MAX_CLOSED).filter(bytes => {
    room -= bytes.length
    return room >= 0
  })
}

// The storage format: untagged fields in a fixed order. Lists and optional parts are prefixed with their count.

const { Reader, Writer } = protobuf
const VERSION = 1

export function serializeRecord({ open, closed }: SessionRecord): Uint8Array {
  const writer = Writer.create().uint32(VERSION)
  writeList(writer, open ? [writeSession(open)] : [], session => writer.bytes(session))
  writeList(writer, closed, session => writer.bytes(session))
  return writer.finish()
}

/** Throws on a malformed record. */
export function deserializeRecord(bytes: Uint8Array): SessionRecord {
  const reader = Reader.create(bytes)
  if (reader.uint32() !== VERSION) throw new Error('Unknown form of session record')
  const [open] = readList(reader, () => readSession(reader.bytes()))
  return { open, closed: readList(reader, () => reader.bytes()) }
}

function writeSession(session: Session): Uint8Array {
  const { pending, ratchetKeyPair, sending } = session
  const writer = Writer.create()
  writer.bytes(session.identityKey).uint32(session.registrationId).bytes(session.baseKey)
  writeList(writer, pending ? [pending.signedPreKeyId] : [], id => writer.uint32(id))
  writeList(writer, pending?.preKeyId === undefined ? [] : [pending.preKeyId], id => writer.uint32(id))
  writer.bytes(session.rootKey).bytes(ratchetKeyPair.private).bytes(ratchetKeyPair.public)
  writer.bytes(sending.key).uint32(sending.counter).uint32(session.previousCounter)
  writeList(writer, session.receiving, ({ ratchetKey, key, counter, skipped }) => {
    writer.bytes(ratchetKey).bytes(key).uint32(counter)
    writeList(writer, skipped, ({ counter, seed }) => writer.uint32(counter).bytes(seed))
  })
  return writer.finish()
}

function readSession(bytes: Uint8Array): Session {
  const reader = Reader.create(bytes)
  const [identityKey, registrationId, baseKey] = [reader.bytes(), reader.uint32(), reader.bytes()]
  const [signedPreKeyId] = readList(reader, () => reader.uint32())
  const [preKeyId] = readList(reader, () => reader.uint32())
  return {
    identityKey,
    registrationId,
    baseKey,
    pending: signedPreKeyId === undefined ? undefined : { signedPreKeyId, preKeyId },
    rootKey: reader.bytes(),
    ratchetKeyPair: { private: reader.bytes(), public: reader.bytes() },
    sending: { key: reader.bytes(), counter: reader.uint32() },
    previousCounter: reader.uint32(),
    receiving: readList(reader, () => ({
      ratchetKey: reader.bytes(),
      key: reader.bytes(),
      counter: reader.uint32(),
      skipped: readList(reader, () => ({ counter: reader.uint32(), seed: reader.bytes() })),
    })),
  }
}

function writeList<T>(writer: protobuf.Writer, items: T[], write: (item: T) => unknown): void {
  writer.uint32(items.length)
  for (const item of items) write(item)
}

function readList<T>(reader: protobuf.Reader, read: () => T): T[] {
  const items: T[] = []
  for (let left = reader.uint32(); left > 0; left--) items.push(read())
  return items
}
