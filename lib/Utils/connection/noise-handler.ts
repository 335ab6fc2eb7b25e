import { setImmediate as yieldToEventLoop } from 'node:timers/promises'
import type { CurveKeyPair } from '../../Types/auth'
import type { Logger } from '../../Types/logger'
import { decodeBinaryNode } from '../../WABinary/decode'
import type { BinaryNode } from '../../WABinary/types'
import { makeHandshake } from './noise-handshake'
import { LENGTH_BYTES, makeFrameReader, makeTransport, writeFrame } from './noise-transport'

const NO_BYTES = new Uint8Array()
/** A backlog arrives in one chunk, so reading yields to the event loop after this many frames. */
const FRAMES_PER_TURN = 100

export interface NoiseOptions {
  /** The connection's ephemeral key pair. */
  keyPair: CurveKeyPair
  /** Sent before the first frame; also the Noise prologue. */
  NOISE_HEADER: Uint8Array
  logger: Logger
  /** Received from the service on an earlier connection; routes this one to the same server. */
  routingInfo?: Uint8Array
}

/** Receives raw bytes during the handshake and stanzas after it. */
export type FrameListener = (frame: Uint8Array | BinaryNode) => void

export type NoiseHandler = ReturnType<typeof makeNoiseHandler>

/** The encrypted channel of one connection: first the handshake, after `finishInit` the transport. */
export function makeNoiseHandler({ keyPair, NOISE_HEADER, logger: parentLogger, routingInfo }: NoiseOptions) {
  const logger = parentLogger.child({ class: 'ns' })
  const handshake = makeHandshake(keyPair, NOISE_HEADER)
  const frames = makeFrameReader()
  let transport: ReturnType<typeof makeTransport> | undefined
  let intro = introHeader(NOISE_HEADER, routingInfo)
  let reading = Promise.resolve()
  let framesRead = 0

  async function readFrames(onFrame: FrameListener, onUnreadable?: (error: unknown) => void): Promise<void> {
    for (let payload = frames.next(); payload; payload = frames.next()) {
      if (++framesRead % FRAMES_PER_TURN === 0) await yieldToEventLoop()
      try {
        if (!transport) {
          onFrame(payload)
          continue
        }
        const node = await decodeBinaryNode(transport.open(payload))
        logger.trace({ id: node.attrs.id }, 'recv frame')
        onFrame(node)
      } catch (error) {
        if (!onUnreadable) throw error
        onUnreadable(error)
      }
    }
  }

  return {
    processHandshake: handshake.processHandshake,
    authenticate: handshake.authenticate,
    mixIntoKey: handshake.mixIntoKey,
    encrypt: (plaintext: Uint8Array): Uint8Array =>
      transport ? transport.seal(plaintext).subarray(LENGTH_BYTES) : handshake.encrypt(plaintext),
    decrypt: (ciphertext: Uint8Array): Uint8Array =>
      transport ? transport.open(ciphertext) : handshake.decrypt(ciphertext),

    /** True once `finishInit` has been called. */
    get isTransportOn(): boolean {
      return transport !== undefined
    },

    /** Switches to the transport. Call it in the same tick that sends the client finish: the reply is encrypted. */
    finishInit(): void {
      transport = makeTransport(...handshake.split())
      logger.trace('Noise handler transitioned to Transport state')
    },

    /** The bytes for the WebSocket. They must be sent in call order: the frame counter is the nonce. */
    encodeFrame(data: Uint8Array): Uint8Array {
      if (transport) return transport.seal(data)
      const frame = Buffer.concat([intro, writeFrame(data)])
      intro = NO_BYTES
      return frame
    },

    /**
     * Takes newly received bytes. Reads are serialised, so a stanza that inflates slowly is not overtaken. A broken
     * frame goes to `onUnreadable` and reading continues; without that callback this call rejects, and the next
     * resumes.
     */
    decodeFrame(received: Uint8Array, onFrame: FrameListener, onUnreadable?: (error: unknown) => void): Promise<void> {
      frames.push(received)
      const read = () => readFrames(onFrame, onUnreadable)
      reading = reading.then(read, read)
      return reading
    },
  }
}

/** The bytes before the first frame: any routing info, with a 3-byte length, then the header. */
function introHeader(header: Uint8Array, routingInfo: Uint8Array | undefined): Uint8Array {
  if (!routingInfo) return header
  return Buffer.concat([Buffer.from('ED'), Buffer.from([0, 1]), writeFrame(routingInfo), header])
}
