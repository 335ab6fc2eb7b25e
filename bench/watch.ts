import { execFileSync } from 'node:child_process'
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { type RuntimeProcess, startRuntimeProcess } from '../dev/runtime-process'

/** Builds the runtime and starts it with the probe that `takePeaks` queries. */
export function startWatchedRuntime(place: string, environment: Record<string, string>): RuntimeProcess {
  execFileSync('npm', ['run', 'build'], { stdio: 'ignore' })
  mkdirSync(place, { recursive: true })
  const watch = join(place, 'watch.cjs')
  writeFileSync(watch, WATCH)
  return startRuntimeProcess(place, { ...environment, NODE_OPTIONS: `--require ${watch}` })
}

/** Preloaded into the runtime. On SIGUSR2 it prints the peak RSS and the longest event loop stall, and resets both. */
const WATCH = `
  const delay = require('node:perf_hooks').monitorEventLoopDelay({ resolution: 1 })
  delay.enable()
  let resident = 0
  const look = () => { resident = Math.max(resident, process.memoryUsage.rss()) }
  setInterval(look, 10).unref()
  process.on('SIGUSR2', () => {
    look()
    console.log(JSON.stringify({ name: 'peaks', payload: { held: delay.max / 1e6, resident: resident / 1e6 } }))
    delay.reset()
    resident = 0
  })
`

export async function takePeaks(runtime: RuntimeProcess): Promise<{ held: number; resident: number }> {
  const answer = runtime.event('peaks')
  runtime.child.kill('SIGUSR2')
  return (await answer) as { held: number; resident: number }
}
