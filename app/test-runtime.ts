/** For tests: the whole runtime over a fake engine and a fake shell, in a folder of its own and with fake timers. */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, vi } from 'vitest'
import type { Engine } from './engine'
import { startRuntime } from './main'
import { scriptedChannel, scriptedEngine } from './test-engine'

vi.mock('./host')

export let engine: ReturnType<typeof scriptedEngine>
/** The app's private storage, which survives updates. */
export let home: string
/** The credentials folder. */
export let auth: string
/** The credentials folder of earlier versions, in the runtime's own folder, which every update replaces. */
export let legacyAuth: string
beforeEach(() => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  engine = scriptedEngine()
  home = mkdtempSync(join(tmpdir(), 'runtime-'))
  auth = join(home, 'wa-auth')
  legacyAuth = join(home, 'app', 'runtime', 'wa-auth')
})
afterEach(() => {
  vi.useRealTimers()
  rmSync(home, { recursive: true, force: true })
})

export const replaceEngine = () => {
  engine = scriptedEngine()
}

export const write = (folder: string, files: Record<string, unknown>) => {
  mkdirSync(folder, { recursive: true })
  for (const [name, content] of Object.entries(files)) {
    writeFileSync(join(folder, name), typeof content === 'string' ? content : JSON.stringify(content))
  }
}
export const PAIRED = { 'creds.json': { registered: false, me: { id: '972501234567:1@s.whatsapp.net' }, account: {} } }

/** Starts the runtime, as when the phone loads it. */
export const boot = (shell = scriptedChannel()) => {
  startRuntime(shell.channel, join(home, 'app', 'runtime'), async () => engine as unknown as Engine)
  const updates = () =>
    shell.sent
      .filter(({ name }) => name === 'connection-update')
      .map(({ payload: { state, info } }) => (info ? `${state}: ${info}` : state))
  const logs = () => shell.sent.filter(({ name }) => name === 'log').map(({ payload }) => payload.msg)
  const last = (name: string) => shell.sent.findLast(message => message.name === name)?.payload
  return { ...shell, updates, logs, last }
}

/** Drains all work that waits for no timer: ten turns of the event loop in a row without a pending fs request. */
export const settle = async () => {
  for (let idle = 0; idle < 10; idle++) {
    await new Promise(resolve => setImmediate(resolve))
    if (process.getActiveResourcesInfo().some(name => name.startsWith('FSReq'))) idle = 0
  }
}
export const advanceTime = async (ms: number) => {
  await vi.advanceTimersByTimeAsync(ms)
  await settle()
}

export const currentSocket = () => {
  const socket = engine.sockets.at(-1)
  if (!socket) throw new Error('no socket was made')
  return socket
}
export const liveSockets = () => engine.sockets.filter(socket => !socket.ended.aborted)

/** Boots with a saved pairing and opens its connection. `ask` sends a command and returns the reply. */
export const connected = async () => {
  write(auth, PAIRED)
  const runtime = boot()
  await settle()
  const socket = currentSocket()
  socket.open()
  const ask = async (name: string, payload?: object) => {
    runtime.command(name, payload)
    await settle()
    return runtime.sent.at(-1)?.payload
  }
  return { ...runtime, socket, ask }
}

/** What a shell's `send` does while the page is closed. */
export const SEND_FAILURES: [string, () => unknown][] = [
  [
    'throws',
    () => {
      throw new Error('no page')
    },
  ],
  ['rejects', () => Promise.reject(new Error('no page'))],
]

export const ORDER = { phone: '972', text: 'hi' }
export const OK = { ok: true, messageId: 'ID1' }
export const REFUSED = { ok: false, error: 'the service refused the message (463)' }
export const NOT_CONNECTED = { ok: false, error: 'WhatsApp לא מחובר' }
export const NOT_CONFIRMED = { ok: false, error: 'the service did not confirm the message' }
/** A `sendMessage` whose stanza gets no ack. */
export const unanswered = () => {}
