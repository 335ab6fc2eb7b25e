import { mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { expect, it, onTestFinished, vi } from 'vitest'
import { encryptedStream } from '../lib'
import { installCrashGuards, setupWritableTmpDir } from './host'

it("keeps the engine's temporary files in the runtime's folder, also where Node ignores TMPDIR", async () => {
  const folder = mkdtempSync(join(tmpdir(), 'runtime-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  mkdirSync(join(folder, 'tmp'))
  writeFileSync(join(folder, 'tmp', 'left-by-a-killed-process'), '')
  setupWritableTmpDir(folder)
  expect(readdirSync(join(folder, 'tmp'))).toEqual([])
  for (const name of ['TMPDIR', 'TMP', 'TEMP']) {
    expect(process.env[name]).toBe(join(folder, 'tmp'))
    vi.stubEnv(name, undefined)
  }
  const makeFile = async () => dirname((await encryptedStream(Buffer.from('picture'), 'image')).encFilePath)
  expect(await makeFile()).toBe(join(folder, 'tmp'))
  // As an update replaces the folder of a running process
  rmSync(folder, { recursive: true })
  mkdirSync(folder)
  expect(await makeFile()).toBe(join(folder, 'tmp'))
})

it('the crash guards report the same error at most once a second, and a different one at once', () => {
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const on = vi.spyOn(process, 'on').mockReturnThis()
  const brokenPipe = new Error('write EPIPE')
  const sent: unknown[] = []
  installCrashGuards({
    on() {},
    send(_, { extra }) {
      if (sent.push(extra) < 10) fail(brokenPipe)
    },
  })
  const fail = on.mock.calls[0]?.[1] as (error: unknown) => void
  on.mockRestore()

  fail(brokenPipe)
  fail('other')
  expect(sent).toEqual([brokenPipe.stack, 'other'])
  vi.advanceTimersByTime(1000)
  fail(brokenPipe)
  expect(sent).toHaveLength(3)
})
