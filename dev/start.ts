/**
 * `npm start`: runs the built runtime as on the phone, with the terminal in place of the shell's channel. Without
 * ZODADEZ_CHAT_URL it starts the loopback service too, pairs with it, and invites three guests.
 */
import { rmSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { inviteGuests, showAbridged, showEngineLog } from './demo'
import { startRuntimeProcess } from './runtime-process'
import { startService } from './service'

const home = process.env.ZODADEZ_HOME || resolve(import.meta.dirname, '../.home')
const service = process.env.ZODADEZ_CHAT_URL ? undefined : await startService()

// The loopback service keeps its state in memory, so a pairing from an earlier run would be stale.
const place = join(home, service ? 'loopback' : 'account')
if (service) rmSync(place, { recursive: true, force: true })

const runtime = startRuntimeProcess(place, service?.environment, service && showEngineLog)
// Abridge only for a person watching the demo: a program, or a host who has to scan the QR code, needs whole lines
runtime.lines.on('line', service && process.stdout.isTTY ? showAbridged : line => console.log(line))
runtime.ended.then(async ([code]) => {
  await service?.stop()
  process.exit(code ?? 1)
})

if (service) await inviteGuests(service, runtime)
// Dan's number in the demo. On the real service it may be a stranger's
const payload = service ? { phone: '972500000000', text: 'Dear Dan, it begins at eight' } : { phone: '…', text: '…' }
const example = JSON.stringify({ name: 'sendText', payload })
console.error(`\nNow type commands, one a line: {"name":"status"} or ${example}`)
process.stdin.pipe(runtime.child.stdin)
