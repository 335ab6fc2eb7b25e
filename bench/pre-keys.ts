import { execFileSync } from 'node:child_process'
import { mkdtempSync, readdirSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { pino } from 'pino'
import { INITIAL_PREKEY_COUNT } from '../lib/Defaults/constants'
import { addTransactionCapability } from '../lib/Utils/keys/key-store'
import { generateOrGetPreKeys, getNextPreKeysNode } from '../lib/Utils/keys/signal'
import { useMultiFileAuthState } from '../lib/Utils/keys/use-multi-file-auth-state'
import { type Measurement, monitorStalls } from './measure'

const OPEN_FILES = 256
const RUNS = 9

/** A new device generates all its initial pre-keys at once, while the user is looking at the app. */
export default async function measurePreKeys(): Promise<Measurement[]> {
  const program = `import { storeFirstPreKeys } from ${JSON.stringify(import.meta.url)}
    console.log(await storeFirstPreKeys())`
  const node = [process.execPath, ...process.execArgv, '--input-type=module', '--eval', program]
  const run = ['-c', `ulimit -n ${OPEN_FILES} && exec "$@"`, 'sh', ...node]
  // The median: one run may be preempted in the middle, and the best one is too lenient on a fast machine
  const stalls = Array.from({ length: RUNS }, () => Number(execFileSync('sh', run, { encoding: 'utf8' })))
  const median = stalls.sort((a, b) => a - b)[RUNS >> 1]!
  return [
    { name: 'event loop stall by 812 pre-keys, in ms', value: median, limit: 50 },
    { name: 'longest stall / time of key generation', value: await longestStallShare(), limit: 0.5 },
  ]
}

/**
 * The longest stall as a share of the time that generating the keys takes, which hardly depends on the machine's speed.
 * The best run counts, since other processes interfere.
 */
async function longestStallShare(): Promise<number> {
  const shares: number[] = []
  for (let run = 0; run < RUNS; run++) {
    const start = performance.now()
    const stopMonitor = monitorStalls()
    await generateOrGetPreKeys({ nextPreKeyId: 1, firstUnuploadedPreKeyId: 1 }, INITIAL_PREKEY_COUNT)
    shares.push(stopMonitor() / (performance.now() - start))
  }
  return Math.min(...shares)
}

/** Returns the longest event loop stall, in milliseconds. */
export async function storeFirstPreKeys(): Promise<number> {
  const folder = mkdtempSync(join(tmpdir(), 'pre-keys-'))
  try {
    const { state } = await useMultiFileAuthState(folder)
    const keys = addTransactionCapability(state.keys, pino({ level: 'silent' }), { maxCommitRetries: 1 })
    await sleep(100)

    const stopMonitor = monitorStalls()
    await keys.transaction(() => getNextPreKeysNode({ creds: state.creds, keys }, INITIAL_PREKEY_COUNT), 'pre-keys')
    const longestStall = stopMonitor()
    if (readdirSync(folder).length !== INITIAL_PREKEY_COUNT) throw new Error('not every pre-key was stored')
    return longestStall
  } finally {
    rmSync(folder, { recursive: true })
  }
}
