import { mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { expect, it, onTestFinished, vi } from 'vitest'
import { encryptedStream } from '../lib'
import { setupWritableTmpDir } from './host'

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
