import { deflateSync } from 'node:zlib'
import type { WebSocket } from 'ws'
import { USER_SERVER } from '../../lib/Defaults/settings'
import { type BinaryNode, encodeBinaryNode } from '../../lib/WABinary'
import type { PairingOffer } from './accounts'
import type { ClientDevice } from './client-device'
import type { DeviceConnection } from './devices'

/** Stanzas of at least this many bytes are sent compressed. */
const COMPRESS_FROM = 1024
/** The flags byte before a compressed stanza. */
const COMPRESSED = Buffer.of(2)

/** A client's connection after the Noise handshake: sends stanzas, closes the stream and injects faults. */
export class Connection implements DeviceConnection {
  /** Set at login. */
  device?: ClientDevice
  /** Set for a client that connected unpaired. */
  offer?: PairingOffer
  readonly #pendingReplies = new Map<string, (reply: BinaryNode) => void>()
  #isSilent = false

  constructor(
    readonly socket: WebSocket,
    /** The routing info from an earlier login, if the client sent any. */
    readonly routingInfo: Uint8Array | undefined,
    /** Writes one frame, already encrypted. */
    readonly write: (payload: Uint8Array) => void,
    readonly seal: (plaintext: Uint8Array) => Buffer,
  ) {}

  send(stanza: BinaryNode): void {
    if (this.#isSilent) return
    const plain = encodeBinaryNode(stanza)
    const isLong = plain.length >= COMPRESS_FROM
    this.write(this.seal(isLong ? Buffer.concat([COMPRESSED, deflateSync(plain.subarray(1))]) : plain))
  }

  /** Runs `work` and discards the stanzas that it sends. */
  silently(work: () => void): void {
    this.#isSilent = true
    work()
    this.#isSilent = false
  }

  /** Sends an IQ and waits for the client's reply. */
  ask(request: BinaryNode): Promise<BinaryNode> {
    const id = `service-${this.#pendingReplies.size + 1}`
    return new Promise((answered, failed) => {
      this.#pendingReplies.set(id, answered)
      this.socket.once('close', () => failed(new Error(`the client left without answering ${id}`)))
      this.send({ ...request, attrs: { from: USER_SERVER, id, ...request.attrs } })
    })
  }

  /** Resolves the pending `ask` that this IQ replies to. */
  answer(reply: BinaryNode): void {
    this.#pendingReplies.get(`${reply.attrs.id}`)?.(reply)
  }

  /** Sends a stream error, with a code, a reason such as "conflict" or both, and closes. */
  streamError({ code, reason, type }: { code?: number; reason?: string; type?: string }): void {
    const content = reason ? [{ tag: reason, attrs: { type } }] : undefined
    this.send({ tag: 'stream:error', attrs: { code: code?.toString() }, content })
    this.close()
  }

  /** Refuses a login. */
  fail(reason: number): void {
    this.send({ tag: 'failure', attrs: { reason: `${reason}`, location: 'loopback' } })
    this.close()
  }

  /** Sends a frame that fails authentication. It consumes a nonce, so the next frame decrypts again. */
  sendBrokenFrame(): void {
    const frame = this.seal(encodeBinaryNode({ tag: 'ib', attrs: {} }))
    frame[0]! ^= 1
    this.write(frame)
  }

  /** Sends a frame that decrypts, but holds no valid stanza. */
  sendBrokenStanza(): void {
    this.write(this.seal(Buffer.from([0, 248, 5, 255])))
  }

  /** Closes cleanly, after the queued frames are flushed. */
  close(): void {
    queueMicrotask(() => this.socket.close())
  }

  /** Drops the connection without a close frame, like a network failure. */
  cut(): void {
    this.socket.terminate()
  }
}
