import { type ChildProcessByStdio, spawn } from 'node:child_process'
import { once } from 'node:events'
import { copyFileSync, mkdirSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { createInterface } from 'node:readline'
import type { Readable, Writable } from 'node:stream'

export type Payload = Record<string, unknown>
export type RuntimeProcess = ReturnType<typeof startRuntimeProcess>

const DIST = resolve(import.meta.dirname, '../dist')
const WITHOUT_ICU = join(import.meta.dirname, 'without-icu.cjs')
const SHELL = join(import.meta.dirname, 'shell.cjs')

/**
 * Spawns the built runtime as the phone does, with `dev/shell.cjs` as its shell, on the Node that PHONE_NODE names. The
 * runtime's folder may be replaced at any time, as by an update; the pairing is kept in `place`, two levels above it.
 */
export function startRuntimeProcess(
  place: string,
  environment: Record<string, string> = {},
  onEngineLog?: (line: string) => void,
) {
  const folder = join(place, 'app', 'runtime')
  mkdirSync(folder, { recursive: true })
  copyFileSync(join(DIST, 'runtime.cjs'), join(folder, 'runtime.cjs'))

  const node = process.env.PHONE_NODE || process.execPath
  const child = spawn(node, ['--require', WITHOUT_ICU, join(folder, 'runtime.cjs')], {
    env: { ...process.env, ...environment, ZODADEZ_CHANNEL: SHELL },
    stdio: ['pipe', 'pipe', onEngineLog ? 'pipe' : 'inherit'],
  }) as ChildProcessByStdio<Writable, Readable, Readable | null>
  const ended = once(child, 'exit')
  const lines = createInterface({ input: child.stdout })
  if (child.stderr && onEngineLog) createInterface({ input: child.stderr }).on('line', onEngineLog)
  // Each pending reply adds a listener, and a batch has many
  lines.setMaxListeners(0)
  let asked = 0

  /** Resolves with the payload of the next reply or event that matches. */
  const next = (wanted: (name: string, payload: Payload) => boolean): Promise<Payload> =>
    new Promise(done => {
      const listen = (line: string) => {
        const { name, payload } = JSON.parse(line)
        if (!wanted(name, payload)) return
        lines.off('line', listen)
        done(payload)
      }
      lines.on('line', listen)
    })

  const command = (name: string, payload?: Payload) => child.stdin.write(`${JSON.stringify({ name, payload })}\n`)

  /** Resolves with the next event of that name and, if given, that `state`. */
  const event = (name: string, state?: string) =>
    next((said, payload) => said === name && (state === undefined || payload.state === state))

  return {
    child,
    lines,
    ended,
    command,
    next,
    event,
    /** Starts a session and has the host's phone scan its QR code. Resolves with the payload of "ready". */
    async pair(host: { scan(picture: string): Promise<unknown> }): Promise<Payload> {
      const shown = event('connection-update', 'qr')
      const ready = event('ready')
      command('start')
      await host.scan((await shown).qrDataUrl as string)
      return ready
    },
    /** Sends a command and waits for the reply with its `requestId`. */
    ask(name: string, payload: Payload = {}): Promise<Payload> {
      const requestId = `request-${++asked}`
      const reply = next((_, { requestId: answered }) => answered === requestId)
      command(name, { ...payload, requestId })
      return reply
    },
    async kill(): Promise<void> {
      child.kill('SIGKILL')
      await ended
    },
  }
}
