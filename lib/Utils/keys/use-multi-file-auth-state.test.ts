import { spawn } from 'node:child_process'
import { mkdir, mkdtemp, readdir, readFile, rm, symlink, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { build } from 'esbuild'
import { pino } from 'pino'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { seededRandom } from '../../../dev/random'
import { proto } from '../../../ZIZidur'
import { addTransactionCapability } from './key-store'
import { useMultiFileAuthState } from './use-multi-file-auth-state'

const random = seededRandom()

const logger = pino({ level: 'silent' })
const syncKey = proto.Message.AppStateSyncKeyData.fromObject({
  keyData: Buffer.of(1, 2),
  fingerprint: { rawId: 3, deviceIndexes: [0, 1] },
  timestamp: '1700000000000',
})

let home = ''
beforeEach(async () => {
  home = await mkdtemp(join(tmpdir(), 'auth-state-'))
})
afterEach(() => rm(home, { recursive: true, force: true }))

test('credentials and entries survive a second opening, each in its file', async () => {
  const folder = join(home, 'not', 'there', 'yet')
  const first = await useMultiFileAuthState(folder)
  expect(await readdir(folder)).toEqual([])

  first.state.creds.me = { id: '1:2@s.whatsapp.net' }
  await first.saveCreds()
  await first.state.keys.set({
    'pre-key': { 17: { private: Buffer.of(3), public: Buffer.of(4) } },
    'app-state-sync-key': { 'AA/B': syncKey },
    'sender-key': { 'group@g.us::1::0': Buffer.of(5) },
  })
  expect((await readdir(folder)).sort()).toEqual([
    'app-state-sync-key-AA__B.json',
    'creds.json',
    'pre-key-17.json',
    'sender-key-group@g.us--1--0.json',
  ])
  expect(await readFile(join(folder, 'pre-key-17.json'), 'utf8')).toBe(
    '{"private":{"type":"Buffer","data":"Aw=="},"public":{"type":"Buffer","data":"BA=="}}',
  )
  expect(await readFile(join(folder, 'app-state-sync-key-AA__B.json'), 'utf8')).toBe(
    '{"keyData":"AQI=","fingerprint":{"rawId":3,"deviceIndexes":[0,1]},"timestamp":"1700000000000"}',
  )
  expect(await readFile(join(folder, 'sender-key-group@g.us--1--0.json'), 'utf8')).toBe(
    '{"type":"Buffer","data":"BQ=="}',
  )

  const { state } = await useMultiFileAuthState(folder)
  expect(state.creds).toEqual(first.state.creds)
  expect(await state.keys.get('app-state-sync-key', ['AA/B'])).toEqual({ 'AA/B': syncKey })

  await state.keys.set({ 'pre-key': { 17: null, 18: null } })
  expect(await state.keys.get('pre-key', ['17', '18'])).toEqual({ 17: null, 18: null })
})

test('reads an app-state key as earlier versions stored it', async () => {
  await writeFile(
    join(home, 'app-state-sync-key-old.json'),
    '{"keyData":{"type":"Buffer","data":"AQI="},"fingerprint":{"rawId":3,"deviceIndexes":[0,1]},' +
      '"timestamp":{"low":-807049216,"high":395,"unsigned":false}}',
  )
  const { state } = await useMultiFileAuthState(home)
  expect(await state.keys.get('app-state-sync-key', ['old'])).toEqual({ old: syncKey })
})

test('reads and writes of one entry run in call order', async () => {
  const { keys } = (await useMultiFileAuthState(home)).state
  const many = Object.fromEntries(Array.from({ length: 100 }, (_, id) => [id, Buffer.of(0)]))
  const read = async () => (await keys.get('session', ['x'])).x
  const steps = await Promise.all([
    keys.set({ session: { ...many, x: Buffer.of(1) } }),
    read(),
    keys.set({ session: { x: null } }),
    read(),
    keys.set({ session: { x: Buffer.of(2) } }),
  ])
  expect([steps[1], steps[3], await read()]).toEqual([Buffer.of(1), null, Buffer.of(2)])
})

test('moving an entry to another id leaves only the old file if the new one cannot be written', async () => {
  const { keys } = (await useMultiFileAuthState(home)).state
  await keys.set({ session: { old: Buffer.of(1) } })
  await mkdir(join(home, 'session-new.json'))
  await expect(keys.set({ session: { old: null, new: Buffer.of(1) } })).rejects.toMatchObject({ syscall: 'rename' })
  expect(await keys.get('session', ['old'])).toEqual({ old: Buffer.of(1) })
  expect((await readdir(home)).sort()).toEqual(['session-new.json', 'session-old.json'])
})

test('sockets on one folder share their row locks, by whatever path they opened it', async () => {
  await mkdir(join(home, 'auth'))
  await symlink(join(home, 'auth'), join(home, 'link'), 'junction')
  const open = async (name: string) => {
    const { state } = await useMultiFileAuthState(join(home, name))
    return addTransactionCapability(state.keys, logger, { maxCommitRetries: 1 })
  }
  const sockets = [await open('auth'), await open('link')]
  const ratchets = sockets.map(keys =>
    keys.withRowLock('session', 'x', async () => {
      const { x } = await keys.get('session', ['x'])
      await keys.set({ session: { x: Buffer.of((x?.[0] ?? 0) + 1) } })
    }),
  )
  await Promise.all(ratchets)
  expect(await sockets[0]!.get('session', ['x'])).toEqual({ x: Buffer.of(2) })
})

test('no id leads out of the folder or is too long for a file', async () => {
  const { state } = await useMultiFileAuthState(join(home, 'auth'))
  const ids = ['../../x', '..\\x', 'x\0', 'é'.repeat(200), 'é'.repeat(201), '__proto__']
  for (const id of ids) await state.keys.set({ 'device-list': { [id]: [id] } })
  const found = await state.keys.get('device-list', ids)
  expect(Object.entries(found)).toEqual(ids.map(id => [id, [id]]))
  expect(await readdir(home)).toEqual(['auth'])
})

test('only a missing file or invalid JSON counts as absent, other read errors are thrown', async () => {
  await writeFile(join(home, 'creds.json'), '{"me":')
  await writeFile(join(home, 'session-x.json'), 'x')
  const { state } = await useMultiFileAuthState(home)
  expect(state.creds.me).toBeUndefined()
  expect(await state.keys.get('session', ['x'])).toEqual({ x: null })

  const blocked = join(home, 'blocked')
  await useMultiFileAuthState(join(blocked, 'creds.json'))
  await expect(useMultiFileAuthState(blocked)).rejects.toThrow('EISDIR')
  await expect(useMultiFileAuthState(join(home, 'creds.json'))).rejects.toThrow(
    'found something that is not a directory',
  )
})

/** A program that saves in a loop, and prints the counter after each save. */
const saver = (folder: string) => `
  import { useMultiFileAuthState } from './lib/Utils/keys/use-multi-file-auth-state'
  const { state: { creds }, saveCreds } = await useMultiFileAuthState(${JSON.stringify(folder)})
  creds.me ??= { id: 'paired' }
  creds.lastPropHash = 'x'.repeat(1_000_000)
  for (;;) {
    creds.accountSyncCounter++
    await saveCreds()
    console.log(creds.accountSyncCounter)
  }`

test('a process killed while it saves leaves whole credentials', async () => {
  const kills = Number(process.env.KILLS ?? 20)
  const folder = join(home, 'auth')
  const program = join(home, 'saver.mjs')
  await build({
    stdin: { contents: saver(folder), resolveDir: process.cwd() },
    outfile: program,
    bundle: true,
    platform: 'node',
    format: 'esm',
    banner: { js: "import { createRequire } from 'node:module'; const require = createRequire(import.meta.url)" },
  })

  for (let kill = 0; kill < kills; kill++) {
    const child = spawn(process.execPath, [program], { stdio: ['ignore', 'pipe', 'inherit'] })
    let output = ''
    child.stdout.on('data', text => {
      // Kill it a few saves after the first, at a random point within one
      if (!output) setTimeout(() => child.kill('SIGKILL'), random.fraction() * 20)
      output += text
    })
    await new Promise(resolve => child.on('close', resolve))

    const creds = JSON.parse(await readFile(join(folder, 'creds.json'), 'utf8'))
    expect(creds.me).toEqual({ id: 'paired' })
    expect(creds.accountSyncCounter).toBeGreaterThanOrEqual(Number(output.trim().split('\n').at(-1)))
  }
})
