import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { auth, boot, currentSocket, home, legacyAuth, PAIRED, settle, write } from './test-runtime'

it('migrates the pairing from the legacy folder, unless there is one in the new folder', () => {
  write(legacyAuth, { ...PAIRED, 'pre-key-1.json': 'old', 'session-a.json': 'old' })
  write(auth, { 'session-a.json': 'new' })
  boot()
  expect(readdirSync(auth).sort()).toEqual(['creds.json', 'pre-key-1.json', 'session-a.json'])
  expect(readFileSync(join(auth, 'session-a.json'), 'utf8')).toBe('new')

  rmSync(join(auth, 'pre-key-1.json'))
  boot()
  expect(existsSync(join(auth, 'pre-key-1.json'))).toBe(false)
})

it("logs how many files there are, but no names, which hold guests' numbers", () => {
  const listing = () => boot().logs()[1]
  write(auth, { 'session-972500000000.0.json': '' })
  expect(listing()).toBe('AUTH_DIR files: [] and 1 more')
  write(auth, PAIRED)
  expect(listing()).toBe('AUTH_DIR files: ["creds.json"] and 1 more')
  rmSync(join(auth, 'session-972500000000.0.json'))
  expect(listing()).toBe('AUTH_DIR files: ["creds.json"]')
})

it('a failed migration fails the start and wipes nothing, and the next start repeats it', async () => {
  write(legacyAuth, PAIRED)
  mkdirSync(join(auth, 'copy.tmp'), { recursive: true })
  const { command, last, logs } = boot()
  expect(logs()).toContain('no saved creds — waiting for explicit pair request')
  command('start')
  await settle()
  expect(last('start-result')).toMatchObject({ status: 'failed' })

  rmSync(join(auth, 'copy.tmp'), { recursive: true })
  command('start')
  await settle()
  expect(currentSocket().config.auth.creds).toEqual(PAIRED['creds.json'])
})

it('falls back to the legacy folder when the persistent one cannot be created', () => {
  write(home, { 'wa-auth': 'a file in the way' })
  expect(boot().logs()[0]).toBe(`Ondrevo Zodadez runtime booted, AUTH_DIR=${legacyAuth}`)
})

it('a logout wipes the credentials and logs the error when the legacy folder cannot be removed', async () => {
  write(auth, { ...PAIRED, 'session-a.json': {} })
  write(join(legacyAuth, 'creds.json'), { 'a-folder': 'in the way' })
  const { command, logs } = boot()
  await settle()
  command('stop', { logout: true })
  await settle()
  expect(readdirSync(auth)).toEqual([])
  expect(logs().at(-1)).toContain('failed to wipe AUTH_DIR on logout: Path is a directory')
})

it('a logout wipes both folders, and drops writes that come after it', async () => {
  write(legacyAuth, PAIRED)
  const { command, last } = boot()
  await settle()
  const socket = currentSocket()
  socket.answers.logout = () => Promise.reject(new Error('no link'))
  command('stop', { logout: true })
  await settle()
  expect(last('stop-result')).toEqual({ ok: true })
  expect(socket.calls).toEqual(['logout', 'end manual stop'])
  await socket.config.auth.keys.set({})
  socket.ev.emit('creds.update', {})
  await settle()
  expect(readdirSync(auth)).toEqual([])
  expect(existsSync(legacyAuth)).toBe(false)
})
