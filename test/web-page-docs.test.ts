import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { PNG } from 'pngjs'
import { expect, onTestFinished, test } from 'vitest'
import { eventually } from '../dev/eventually'
import { type Payload, startRuntimeProcess } from '../dev/runtime-process'
import { startService } from '../dev/service'

const [, script = ''] = /```js\n(.*?)```/s.exec(readFileSync('docs/web-page.md', 'utf8')) ?? []
const runScript = new Function('send', 'on', 'localStorage', 'guests', 'picture', 'show', 'ask', script)

test("the guide's script invites each guest once, though it misses the first events, and the connection and the runtime break off", async () => {
  const service = await startService()
  const host = service.addAccount({ phone: '972501234567' })
  const guests = Array.from({ length: 30 }, (_, at) => service.addAccount({ phone: `${972500000000 + at}` }))
  const place = mkdtempSync(join(tmpdir(), 'phone-'))
  const listeners: Record<string, (payload: Payload) => void> = {}
  // The first ones come while the host is typing the code in another app
  const missed = new Set<unknown>(['connected', 'ready'])
  const startRuntime = () => {
    const started = startRuntimeProcess(place, service.environment)
    started.lines.on('line', line => {
      const { name, payload } = JSON.parse(line)
      if (!missed.delete(payload.state ?? name)) listeners[name]?.(payload)
    })
    return started
  }
  let runtime = startRuntime()
  onTestFinished(async () => {
    await runtime.kill()
    await service.stop()
    rmSync(place, { recursive: true })
  })

  const stored: Record<string, string> = {}
  service.cut('message', { lost: true })
  runScript(
    (name: string, payload: Payload) => runtime.command(name, payload),
    (name: string, listener: () => void) => (listeners[name] = listener),
    { getItem: (key: string) => stored[key] ?? null, setItem: (key: string, value: string) => (stored[key] = value) },
    [{ phone: '972509999999', text: 'Come!' }, ...guests.map(({ phone }) => ({ phone, text: 'Come!' }))],
    `data:image/png;base64,${PNG.sync.write(new PNG({ width: 64, height: 48 })).toString('base64')}`,
    ({ pairingCode }: { pairingCode?: string }) => pairingCode && host.typeCode(pairingCode),
    async ({ phone }: { phone: string }) => host.read.some(({ sentTo }) => sentTo === `${phone}@s.whatsapp.net`),
  )

  await service.untilReceived('message')
  const confirmAgain = service.silence('message')
  await host.untilRead(20)
  await runtime.kill()
  confirmAgain()
  runtime = startRuntime()

  const states = () => Array.from({ length: 31 }, (_, at) => JSON.parse(stored[`${at} of party`] ?? '{}').state)
  await eventually(() => expect(states()).toEqual(['left out', ...guests.map(() => 'invited')]))
  expect(guests.map(({ read }) => new Set(read.map(({ id }) => id)).size)).toEqual(guests.map(() => 1))
  expect(guests[0]?.read[0]?.message.imageMessage?.mimetype).toBe('image/png')
  expect(service.complaints).toEqual([])
})
