/*
 * Starts the built runtime in two ways, each time beside a bare Node process that shows what Node
 * itself costs. The first way exits at "boot" and yields a ratio of times; the second pairs with a
 * local service, idles, and yields a difference in memory. They run one after the other, so
 * neither disturbs the other's figures.
 */
import { execFileSync, spawn } from 'node:child_process'
import { copyFileSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join, resolve } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { startRuntimeProcess } from '../dev/runtime-process'
import { startService } from '../dev/service'
import { type Measurement, memoryOf, timeRatio } from './measure'

/** The built runtime's start-up time and idle memory. */
export default async function measureRuntime(): Promise<Measurement[]> {
  const place = mkdtempSync(join(tmpdir(), 'runtime-'))
  try {
    return [
      { name: 'start to "boot", beside a bare Node', value: await bootRatio(place), limit: 2 },
      { name: 'MB above a bare Node, 10 s after "open"', value: await megabytesAfterOpen(place), limit: 40 },
    ]
  } finally {
    rmSync(place, { recursive: true, force: true })
  }
}

function bootRatio(place: string): Promise<number> {
  const shell = join(place, 'exits-at-boot.cjs')
  // Stands in for the channel and ends the process as soon as the runtime sends "boot", so the
  // time of a run is the time to boot.
  writeFileSync(shell, `exports.channel = { on() {}, send: name => name === 'boot' && process.exit() }`)
  const run = (...args: string[]) =>
    execFileSync(process.env.PHONE_NODE!, args, { env: { ...process.env, ZODADEZ_CHANNEL: shell } })
  // Nested, because the runtime keeps its credentials two levels above its own folder
  const runtime = join(place, 'app', 'boot', 'runtime.cjs')
  mkdirSync(dirname(runtime), { recursive: true })
  copyFileSync(resolve(import.meta.dirname, '../dist/runtime.cjs'), runtime)
  return timeRatio(
    () => run(runtime),
    () => run('-e', '0'),
  )
}

async function megabytesAfterOpen(place: string): Promise<number> {
  const service = await startService()
  // The timer keeps this process alive until its memory is read, so booting, pairing and the pause
  // must fit into 60 seconds.
  const bare = spawn(process.env.PHONE_NODE!, ['-e', 'setTimeout(() => {}, 60_000)'])
  const runtime = startRuntimeProcess(place, service.environment)
  try {
    await runtime.event('boot')
    await runtime.pair(service.addAccount({ phone: '972501234567' }))
    await sleep(10_000)
    // Resident sizes of 80,000,000 and 45,000,000 bytes give 35, within the limit of 40.
    return (memoryOf(runtime.child.pid, 'VmRSS') - memoryOf(bare.pid, 'VmRSS')) / 1e6
  } finally {
    bare.kill()
    await runtime.kill()
    await service.stop()
  }
}
