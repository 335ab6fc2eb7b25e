/**
 * `npm run bench` runs every subject of this folder in a process of its own; `npm run bench schema` only that one.
 * A subject is a file whose default export returns its measurements.
 */
import { spawnSync } from 'node:child_process'
import { readdirSync } from 'node:fs'
import { basename } from 'node:path'
import { fileURLToPath } from 'node:url'
import type { Measurement } from './measure'

const notSubjects = ['index.ts', 'measure.ts']

function runAll(): boolean {
  const files = readdirSync(new URL('.', import.meta.url)).filter(
    name => name.endsWith('.ts') && !notSubjects.includes(name),
  )
  const runtime = [...process.execArgv, fileURLToPath(import.meta.url)]
  const failed = files
    .map(file => basename(file, '.ts'))
    .filter(subject => spawnSync(process.execPath, [...runtime, subject], { stdio: 'inherit' }).status !== 0)
  console.log(failed.length ? `\nLimits do not hold: ${failed.join(', ')}` : '\nAll limits hold')
  return failed.length === 0
}

async function runOne(subject: string): Promise<boolean> {
  const { default: measure } = (await import(`./${subject}.ts`)) as { default: () => Promise<Measurement[]> }
  console.log(`\n${subject}`)
  const measurements = await measure()
  for (const { name, ratio, limit } of measurements)
    console.log(
      `  ${name.padEnd(40)} ${ratio.toFixed(3).padStart(8)}  of at most ${limit}  ${ratio <= limit ? 'holds' : 'DOES NOT HOLD'}`,
    )
  return measurements.length > 0 && measurements.every(({ ratio, limit }) => ratio <= limit)
}

const [subject] = process.argv.slice(2)
process.exitCode = (subject ? await runOne(subject) : runAll()) ? 0 : 1
