import { setImmediate as nextTurn } from 'node:timers/promises'
import { NOISE_WA_HEADER } from '../../Defaults/constants'
import type { CurveKeyPair } from '../../Types/auth'
import type { Logger } from '../../Types/logger'
import { decodeBinaryNode } from '../../WABinary/decode'
import type { BinaryNode } from '../../WABinary/types'
import { makeHandshake } from './noise-handshake'
import { makeFrameReader, makeTransport, writeFrame } from './noise-transport'

const NOTHING = new Uint8Array()
/** A backlog arrives in one piece. Everything else gets a turn after so many frames. */
const MOST_FRAMES_IN_A_ROW = 100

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
  let intro = introHeader(routingInfo)
  let reading = Promise.resolve()
  let framesRead = 0

  async function readFrames({ onFrame, onUnreadable }: FrameListener): Promise<void> {
    for (let payload = frames.next(); payload; payload = frames.next()) {
      if (++framesRead % MOST_FRAMES_IN_A_ROW === 0) await nextTurn()
      try {
        if (!transport) {
          onFrame(payload)
          continue
        }
        const node = await decodeBinaryNode(transport.open(payload))
        logger.trace({ id: node.attrs.id }, 'recv frame')
        onFrame(node)
      } catch (error) {
        onUnreadable(error)
      }
    }
  }

  return {
    processHandshake: handshake.processHandshake,
    encrypt: handshake.encrypt,

    /** Whether what goes out is encrypted by now. */
    get isTransportOn(): boolean {
      return transport !== undefined
    },

    /** Switches to the transport. Call it in the step that sends the client finish: the answer is encrypted already. */
    finishInit(): void {
      transport = makeTransport(...handshake.split())
      logger.trace('Noise handler transitioned to Transport state')
    },

    /** The bytes for the WebSocket. They must go out in the order of the calls: the service counts the frames. */
    encodeFrame(data: Uint8Array): Uint8Array {
      if (transport) return transport.seal(data)
      const frame = Buffer.concat([intro, writeFrame(data)])
      intro = NOTHING
      return frame
    },

    /** Takes newly received bytes. One chain reads them all, so a stanza that inflates slowly is not overtaken. */
    decodeFrame(received: Buffer, listener: FrameListener): Promise<void> {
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
