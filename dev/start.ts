/**
 * `npm start`: runs the built runtime as on the phone, with the terminal in place of the shell's channel. Without
 * ZODADEZ_CHAT_URL it starts the loopback service too, pairs with it, and invites three guests.
 */
import { spawn } from 'node:child_process'
import { copyFileSync, mkdirSync, rmSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { createInterface } from 'node:readline'
import { inviteGuests } from './demo'
import { startService } from './service'

const dist = resolve(import.meta.dirname, '../dist')
const home = resolve(process.env.ZODADEZ_HOME || resolve(import.meta.dirname, '../.home'))

const service = process.env.ZODADEZ_CHAT_URL ? undefined : await startService()
// The loopback service forgets everything with its process, so a pairing with it would be of no use the next time.
const place = join(home, service ? 'loopback' : 'account')
if (service) rmSync(place, { recursive: true, force: true })

// As on the phone: the runtime's own folder is replaced at will, the pairing lies two levels above it.
const folder = join(place, 'app', 'runtime')
mkdirSync(folder, { recursive: true })
copyFileSync(join(dist, 'runtime.cjs'), join(folder, 'runtime.cjs'))

const runtime = spawn(process.execPath, [join(folder, 'runtime.cjs')], {
  env: { ...process.env, ...service?.environment, ZODADEZ_CHANNEL: join(dist, 'shell.cjs') },
  stdio: ['pipe', 'pipe', 'inherit'],
})
runtime.on('exit', async code => {
  await service?.stop()
  process.exit(code ?? 1)
})

const events = createInterface({ input: runtime.stdout })
events.on('line', line => console.log(line))

if (service) await inviteGuests(service, { events, say: line => runtime.stdin.write(`${line}\n`) })
console.error(
  '\nType commands, one a line: {"name":"status"} or {"name":"sendText","payload":{"phone":"…","text":"…"}}',
)
process.stdin.pipe(runtime.stdin)
