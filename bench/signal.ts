import { ourParty, type Party, theirParty } from '../lib/Signal/Session/test-parties'
import type { Measurement } from './measure'

const RUN = 20
const TURNS = 300
const text = 'Are you coming on Saturday? We start at eight. '.repeat(4)

/** 1:1 encryption and decryption, against an independent native library. */
export default async function measureSignal(): Promise<Measurement[]> {
  const [ours, theirs] = [await converse(ourParty), await converse(theirParty)]
  // Alternating, so that machine load affects both
  for (let turn = 0; turn < TURNS; turn++) {
    await ours.takeTurn()
    await theirs.takeTurn()
  }
  return [
    { name: 'encrypt a message', value: ours.best.encrypt / theirs.best.encrypt, limit: 1 },
    { name: 'decrypt a message', value: ours.best.decrypt / theirs.best.decrypt, limit: 1 },
  ]
}

/** In each turn both parties send a run of messages. `best` holds the shortest times for a run. */
async function converse(makeParty: () => Party) {
  const [one, other] = [makeParty(), makeParty()]
  await one.begin(other.publishKeys())
  await other.decrypt(await one.encrypt(text))

  const best = { encrypt: Number.POSITIVE_INFINITY, decrypt: Number.POSITIVE_INFINITY }
  async function run(writer: Party, reader: Party): Promise<void> {
    const sent = []
    const start = performance.now()
    for (let message = 0; message < RUN; message++) sent.push(await writer.encrypt(text))
    const written = performance.now()
    for (const message of sent) await reader.decrypt(message)
    best.encrypt = Math.min(best.encrypt, written - start)
    best.decrypt = Math.min(best.decrypt, performance.now() - written)
  }
  return {
    best,
    async takeTurn() {
      await run(other, one)
      await run(one, other)
    },
  }
}
