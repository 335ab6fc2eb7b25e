import type { proto } from '../../ZIZidur'
import { NOISE_WA_HEADER } from '../Defaults/constants'
import type { CurveKeyPair } from '../Types/auth'
import type { Logger } from '../Types/logger'
import { StatusError } from '../Types/status-error'
import { decodeBinaryNode } from '../WABinary/decode'
import type { BinaryNode } from '../WABinary/types'
import { makeHandshake } from './noise-handshake'
import { MAX_FRAME_BYTES, makeFrameReader, makeTransport, writeFrame } from './noise-transport'

const TAG_BYTES = 16

export interface NoiseOptions {
  /** The connection's ephemeral key pair. */
  keyPair: CurveKeyPair
  logger: Logger
  /** Learnt from the service on an earlier connection; leads this one to the same place. */
  routingInfo?: Uint8Array
}

export interface FrameListener {
  /** Gets raw bytes during the handshake and stanzas after it. */
  onFrame: (frame: Uint8Array | BinaryNode) => void
  /** Hears of a frame that could not be read; the frames behind it follow. */
  onUnreadable: (error: unknown) => void
}

export type NoiseHandler = ReturnType<typeof makeNoiseHandler>

/** The encrypted channel of one connection: first the handshake, after `finishInit` the transport. */
export function makeNoiseHandler({ keyPair, logger: parentLogger, routingInfo }: NoiseOptions) {
  const logger = parentLogger.child({ class: 'ns' })
  const handshake = makeHandshake(keyPair)
  const frames = makeFrameReader()
  let transport: ReturnType<typeof makeTransport> | undefined
  let intro: Uint8Array | undefined = introHeader(routingInfo)
  let reading = Promise.resolve()

  async function readFrames({ onFrame, onUnreadable }: FrameListener): Promise<void> {
    for (let payload = frames.next(); payload; payload = frames.next()) {
      try {
        if (!transport) {
          onFrame(payload)
          continue
        }
        const node = await decodeBinaryNode(transport.decrypt(payload))
        logger.trace({ id: node.attrs.id }, 'recv frame')
        onFrame(node)
      } catch (error) {
        onUnreadable(error)
      }
    }
  }

  return {
    mixIntoKey: handshake.mixIntoKey,
    processHandshake: (message: proto.HandshakeMessage, noiseKey: CurveKeyPair): Uint8Array =>
      handshake.processHandshake(message, noiseKey),
    encrypt: (plaintext: Uint8Array): Uint8Array => (transport ?? handshake).encrypt(plaintext),
    decrypt: (ciphertext: Uint8Array): Uint8Array => (transport ?? handshake).decrypt(ciphertext),
    authenticate(data: Uint8Array): void {
      if (!transport) handshake.authenticate(data)
    },

    /** Switches to the transport. Call it in the step that sends the client finish: the answer is encrypted already. */
    finishInit(): void {
      transport = makeTransport(...handshake.split())
      logger.trace('Noise handler transitioned to Transport state')
    },

    /** The bytes for the WebSocket. They must go out in the order of the calls: the server counts the frames. */
    encodeFrame(data: Uint8Array): Uint8Array {
      // Checked before the encryption: a frame that is counted and never sent would end the connection.
      if (data.length + TAG_BYTES > MAX_FRAME_BYTES) {
        throw new StatusError(`a frame cannot hold ${data.length} bytes`, { statusCode: 400 })
      }
      const frame = writeFrame(transport ? transport.encrypt(data) : data, intro)
      intro = undefined
      return frame
    },

    /** Takes newly received bytes. One chain reads them all, so a stanza that inflates slowly is not overtaken. */
    decodeFrame(received: Uint8Array, listener: FrameListener): Promise<void> {
      frames.push(received)
      reading = reading.then(() => readFrames(listener))
      return reading
    },
  }
}

/** Opens the connection, before its first frame. Routing information stands in front, with its length in three bytes. */
function introHeader(routingInfo: Uint8Array | undefined): Uint8Array {
  if (!routingInfo) return NOISE_WA_HEADER
  return Buffer.concat([Buffer.from('ED'), Buffer.from([0, 1]), writeFrame(routingInfo), NOISE_WA_HEADER])
}
