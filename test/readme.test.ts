/*
 * Takes the first TypeScript block out of README.md and runs it as a child process against a local
 * service, with the test playing both people's phones. The child's printed lines drive the host's
 * scan, and its exit status is checked once its output has closed.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { expect, onTestFinished, test } from 'vitest'
import { startService } from '../dev/service'

test("the README's example pairs, invites a guest and ends by itself", async () => {
  const folder = mkdtempSync(join('dist', 'readme-'))
  // The folder lies two levels below the working directory, so this path leads back to the
  // project's own lib.
  writeFileSync(join(folder, 'lib.ts'), "export * from '../../lib'")
  writeFileSync(join(folder, 'invite.ts'), /```ts\n(.*?)```/s.exec(readFileSync('README.md', 'utf8'))![1]!)
  const service = await startService()
  const host = service.addAccount({ phone: '972501234567' })
  const guest = service.addAccount({ phone: '972500000000' })

  const example = spawn(process.execPath, ['--import', 'tsx', 'invite.ts'], {
    cwd: folder,
    env: { ...process.env, ...service.environment },
    stdio: ['ignore', 'pipe', 'inherit'],
  })
  // Listened for before the output is read, because the event is not repeated for a listener added
  // after the exit.
  const exit = once(example, 'exit')
  onTestFinished(async () => {
    example.kill()
    await service.stop()
    rmSync(folder, { recursive: true })
  })

  const printed: string[] = []
  for await (const line of createInterface({ input: example.stdout })) {
    const qr = /^Scan as a QR code: (.+)/.exec(line)?.[1]
    if (qr) await host.scan(qr)
    else printed.push(line)
  }
  // The pair is exit code and signal: a null signal means that the process was not killed.
  expect([printed, await exit]).toEqual([['Confirmed'], [0, null]])
  const [reading] = await guest.untilRead(1)
  expect(reading?.message.extendedTextMessage?.text).toBe('Anna and Levi are getting married!')
})
