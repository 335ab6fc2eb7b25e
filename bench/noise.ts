import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'
import { makeFrameReader, makeTransport } from '../lib/Utils/connection/noise-transport'
import type { Measurement } from './measure'

const LIMIT = 1.5
const FRAMES = 1000

/** Sealing and opening a 1 kB Noise frame, framing included, against plain AES-GCM on the same bytes. */
export default async function measureNoise(): Promise<Measurement[]> {
  const [key, iv, stanza] = [randomBytes(32), randomBytes(12), randomBytes(1024)]
  const options = { authTagLength: 16 }

  const sender = makeTransport(key, key)
  const sending = compare(
    () => sender.seal(stanza),
    () => {
      const cipher = createCipheriv('aes-256-gcm', key, iv, options)
      return [cipher.update(stanza), cipher.final(), cipher.getAuthTag()]
    },
  )

  // The same frames are replayed in a loop, so the receiver's nonce counter has to restart with them
  const first = makeTransport(key, key)
  const frames = Array.from({ length: FRAMES }, () => first.seal(stanza))
  const reader = makeFrameReader()
  let receiver = makeTransport(key, key)
  let arrived = 0
  const ciphertext = frames[0]!.subarray(3, -16)
  const tag = frames[0]!.subarray(-16)
  const firstNonce = Buffer.alloc(12)
  const receiving = compare(
    () => {
      if (arrived === FRAMES) {
        receiver = makeTransport(key, key)
        arrived = 0
      }
      reader.push(frames[arrived++]!)
      return receiver.open(reader.next()!)
    },
    () => {
      const decipher = createDecipheriv('aes-256-gcm', key, firstNonce, options).setAuthTag(tag)
      return [decipher.update(ciphertext), decipher.final()]
    },
  )

  return [
    { name: 'send a frame of 1 kB', value: sending, limit: LIMIT },
    { name: 'receive a frame of 1 kB', value: receiving, limit: LIMIT },
  ]
}

/** Microsecond timings are noisy, so this alternates many short batches and sums them all. */
function compare(ours: () => unknown, theirs: () => unknown): number {
  let ourTime = 0
  let theirTime = 0
  for (let turn = 0; turn < 500; turn++) {
    ourTime += timeOfBatch(ours)
    theirTime += timeOfBatch(theirs)
  }
  return ourTime / theirTime
}

function timeOfBatch(work: () => unknown): number {
  const start = performance.now()
  for (let run = 0; run < 300; run++) work()
  return performance.now() - start
}
