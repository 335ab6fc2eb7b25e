import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { expect, onTestFinished, test } from 'vitest'
import { startService } from '../dev/service'

const [example = '', serviceLines = ''] = [...readFileSync('docs/engine.md', 'utf8').matchAll(/```ts\n(.*?)```/gs)].map(
  ([, code]) => code,
)

/** Runs code as a file in the checkout. */
function run(code: string, environment: Record<string, string> = {}) {
  const folder = mkdtempSync(join('dist', 'example-'))
  writeFileSync(join(folder, 'lib.ts'), "export * from '../../lib'")
  mkdirSync(join(folder, 'dev'))
  writeFileSync(join(folder, 'dev', 'service.ts'), "export * from '../../../dev/service'")
  writeFileSync(join(folder, 'invite.ts'), code)
  const child = spawn(process.execPath, ['--import', 'tsx', 'invite.ts'], {
    cwd: folder,
    env: { ...process.env, ...environment },
    stdio: ['ignore', 'pipe', 'inherit'],
  })
  const exit = once(child, 'exit')
  onTestFinished(async () => {
    child.kill()
    await exit
    rmSync(folder, { recursive: true })
  })
  return { exit, lines: createInterface({ input: child.stdout }) }
}

test("the engine's example pairs, invites the guests, passes over a wrong number and ends by itself", async () => {
  const service = await startService()
  onTestFinished(() => service.stop())
  const host = service.addAccount({ phone: '972501234567' })
  const guest = service.addAccount({ phone: '972500000000' })

  const withWrongNumber = example.replace('guests = [', "guests = ['1@s.whatsapp.net', ")
  const { exit, lines } = run(withWrongNumber, service.environment)
  const printed: string[] = []
  for await (const line of lines) {
    const qr = /^Scan as a QR code: (.+)/.exec(line)?.[1]
    if (qr) await host.scan(qr)
    else printed.push(line)
  }
  expect([printed, await exit]).toEqual([
    ['1@s.whatsapp.net failed: 1@s.whatsapp.net has no device to write to', '972500000000@s.whatsapp.net confirmed'],
    [0, null],
  ])
  const [reading] = await guest.untilRead(1)
  expect(reading?.message.extendedTextMessage?.text).toBe('Anna and Levi are getting married!')
})

test("the engine's example runs against its own loopback service when the documented lines are added", async () => {
  const { lines } = run(
    example.replace('\n\n', `\n${serviceLines}\n`).replace(/console\.log\(`Scan.*?`\)/, 'host.scan(qr)'),
  )
  expect(await once(lines, 'line')).toEqual(['972500000000@s.whatsapp.net confirmed'])
})
