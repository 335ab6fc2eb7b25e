/**
 * `npm run bench` runs every subject of this folder in a process of its own; `npm run bench schema noise` only these.
 * A subject is a file whose default export returns its measurements.
 */
import { spawnSync } from 'node:child_process'
import { readdirSync } from 'node:fs'
import { basename } from 'node:path'
import { fileURLToPath } from 'node:url'
import findPhoneNode from '../dev/phone-node'
import type { Measurement } from './measure'

const notSubjects = ['index.ts', 'measure.ts', 'service-process.ts', 'watch.ts']
/** Ends a subject that hangs, whatever it waits for. The slowest takes under two minutes. */
const TIME_LIMIT_MS = 5 * 60_000
/** Tells a child process to run its subject itself. */
const IN_PROCESS = '--in-process'

const allSubjects = () =>
  readdirSync(new URL('.', import.meta.url))
    .filter(name => name.endsWith('.ts') && !notSubjects.includes(name))
    .map(name => basename(name, '.ts'))

function runEach(subjects: string[]): boolean {
  findPhoneNode()
  const runtime = [...process.execArgv, fileURLToPath(import.meta.url), IN_PROCESS]
  const failed = subjects.filter(subject => {
    const options = { stdio: 'inherit', timeout: TIME_LIMIT_MS, killSignal: 'SIGKILL' } as const
    const { status, error } = spawnSync(process.execPath, [...runtime, subject], options)
    if (error) console.log(`  did not finish: ${error.message}`)
    return status !== 0
  })
  console.log(failed.length ? `\nLimits do not hold: ${failed.join(', ')}` : '\nAll limits hold')
  return failed.length === 0
}

async function runOne(subject: string): Promise<boolean> {
  const { default: measure } = (await import(`./${subject}.ts`)) as { default: () => Promise<Measurement[]> }
  console.log(`\n${subject}`)
  const measurements = await measure()
  for (const { name, value, limit } of measurements)
    console.log(
      `  ${name.padEnd(40)} ${value.toFixed(3).padStart(8)}  of at most ${limit}  ${value <= limit ? 'holds' : 'DOES NOT HOLD'}`,
    )
  return measurements.length > 0 && measurements.every(({ value, limit }) => value <= limit)
}

const subjects = process.argv.slice(2)
const [first, only = ''] = subjects
const allHold = first === IN_PROCESS ? await runOne(only) : runEach(first ? subjects : allSubjects())
process.exitCode = allHold ? 0 : 1
