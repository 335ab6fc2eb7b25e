import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { type RuntimeProcess, startRuntimeProcess } from '../dev/runtime-process'

/** Starts the built runtime with the probe that `takePeaks` queries. */
export function startWatchedRuntime(place: string, environment: Record<string, string>): RuntimeProcess {
  mkdirSync(place, { recursive: true })
  const preload = join(place, 'preload.cjs')
  writeFileSync(preload, PRELOAD)
  return startRuntimeProcess(place, { ...environment, NODE_OPTIONS: `--require ${preload}` })
}

/** Preloaded into the runtime. On SIGUSR2 it prints the peak RSS and the longest event loop stall, and resets both. */
const PRELOAD = `
  let [stall, resident, last] = [0, 0, performance.now()]
  const tick = () => {
    const now = performance.now()
    stall = Math.max(stall, now - last)
    last = now
  }
  const sampleMemory = () => { resident = Math.max(resident, process.memoryUsage.rss()) }
  setInterval(tick, 1).unref()
  setInterval(sampleMemory, 10).unref()
  process.on('SIGUSR2', () => {
    tick()
    sampleMemory()
    console.log(JSON.stringify({ name: 'peaks', payload: { stall, resident: resident / 1e6 } }))
    stall = resident = 0
  })
`

/** Returns the peaks since the last call, and resets them: `resident` in MB, `stall` in ms. */
export async function takePeaks(runtime: RuntimeProcess): Promise<{ stall: number; resident: number }> {
  const answer = runtime.event('peaks')
  runtime.child.kill('SIGUSR2')
  return (await answer) as { stall: number; resident: number }
}
