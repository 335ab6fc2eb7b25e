import { getEventListeners } from 'node:events'
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import fsPromises from 'node:fs/promises'
import { syncBuiltinESMExports } from 'node:module'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { seededRandom } from '../dev/random'
import type { Engine } from './engine'
import { startRuntime } from './main'
import { type ScriptedSocket, scriptedChannel, scriptedEngine } from './test-engine'

vi.mock('./host', () => ({
  installCrashGuards() {},
  setupWritableTmpDir() {},
  ensureWebCrypto() {},
  ensureTextDecoder() {},
}))

let engine: ReturnType<typeof scriptedEngine>
let home: string
let auth: string
let legacy: string
beforeEach(() => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  engine = scriptedEngine()
  home = mkdtempSync(join(tmpdir(), 'runtime-'))
  auth = join(home, 'wa-auth')
  legacy = join(home, 'app', 'runtime', 'wa-auth')
})
afterEach(() => {
  vi.useRealTimers()
  rmSync(home, { recursive: true, force: true })
})

const write = (folder: string, files: Record<string, unknown>) => {
  mkdirSync(folder, { recursive: true })
  for (const [name, content] of Object.entries(files)) {
    writeFileSync(join(folder, name), typeof content === 'string' ? content : JSON.stringify(content))
  }
}
const UNFINISHED = { 'creds.json': { registered: false, me: { id: '972501234567@s.whatsapp.net' } } }
const PAIRED = { 'creds.json': { registered: false, me: { id: '972501234567:1@s.whatsapp.net' }, account: {} } }

const boot = (shell = scriptedChannel()) => {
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
const settle = async () => {
  for (let idle = 0; idle < 10; idle++) {
    await new Promise(resolve => setImmediate(resolve))
    if (process.getActiveResourcesInfo().some(name => name.startsWith('FSReq'))) idle = 0
  }
}
const pass = async (ms: number) => {
  await vi.advanceTimersByTimeAsync(ms)
  await settle()
}
const heldSocket = () => {
  const socket = engine.sockets.at(-1)
  if (!socket) throw new Error('no socket was made')
  return socket
}
/** What a shell's `send` does while the page is closed. */
const CLOSED_PAGES: [string, () => unknown][] = [
  [
    'throws',
    () => {
      throw new Error('no page')
    },
  ],
  ['rejects', () => Promise.reject(new Error('no page'))],
]
const live = () => engine.sockets.filter(socket => !socket.ended.aborted)
/** Blocks `saveCreds` until the returned function is called. */
const holdSaves = () => {
  let release = () => {}
  const released = new Promise<void>(resolve => {
    release = resolve
  })
  engine.beforeSave = () => released
  return release
}

describe('start-up', () => {
  it('says "boot" once all commands are there, and only then begins its log', () => {
    const { sent, commands, logs } = boot()
    expect([...commands.keys()]).toEqual(
      'start stop sendText sendImage setImage clearImage checkOnWA status getRecentLogs'.split(' '),
    )
    expect(sent[0]).toEqual({ name: 'boot', payload: { ready: true } })
    expect(logs()).toEqual([
      `Ondrevo Zodadez runtime booted, AUTH_DIR=${auth}`,
      'AUTH_DIR files: []',
      'no saved creds — waiting for explicit pair request',
    ])
  })

  it.each<[string, Record<string, unknown>, string, number]>([
    ['resumes a pairing by QR code', PAIRED, 'saved creds found (registered=false, me=true) — auto-connecting...', 1],
    [
      'resumes a pairing by code',
      { 'creds.json': { ...PAIRED['creds.json'], registered: true } },
      'saved creds found (registered=true, me=true) — auto-connecting...',
      1,
    ],
    ['waits when a pairing is unfinished', UNFINISHED, 'creds present but empty — waiting for explicit pair', 0],
    [
      'waits when nothing is paired',
      { 'creds.json': { registered: false } },
      'creds present but empty — waiting for explicit pair',
      0,
    ],
    ['waits when the credentials are broken', { 'creds.json': '{"me":' }, 'auto-connect check failed: ', 0],
  ])('%s', async (_, files, line, sockets) => {
    write(auth, files)
    const { logs } = boot()
    await settle()
    expect(logs().some(text => String(text).startsWith(line))).toBe(true)
    expect(engine.sockets).toHaveLength(sockets)
  })

  it('brings an older folder over, but never mixes it with a pairing that is there', () => {
    write(legacy, { ...PAIRED, 'pre-key-1.json': 'old', 'session-a.json': 'old' })
    write(auth, { 'session-a.json': 'new' })
    boot()
    expect(readdirSync(auth).sort()).toEqual(['creds.json', 'pre-key-1.json', 'session-a.json'])
    expect(readFileSync(join(auth, 'session-a.json'), 'utf8')).toBe('new')

    rmSync(join(auth, 'pre-key-1.json'))
    boot()
    expect(existsSync(join(auth, 'pre-key-1.json'))).toBe(false)
  })

  it('tells how many files there are, but not their names, which hold the numbers of guests', () => {
    const listing = () => boot().logs()[1]
    write(auth, { 'session-972500000000.0.json': '' })
    expect(listing()).toBe('AUTH_DIR files: [] and 1 more')
    write(auth, PAIRED)
    expect(listing()).toBe('AUTH_DIR files: ["creds.json"] and 1 more')
    rmSync(join(auth, 'session-972500000000.0.json'))
    expect(listing()).toBe('AUTH_DIR files: ["creds.json"]')
  })

  it('does not take a pairing for none when it could not be brought over at once', async () => {
    write(legacy, PAIRED)
    mkdirSync(join(auth, 'copy.tmp'), { recursive: true })
    const { say, last, logs } = boot()
    expect(logs()).toContain('no saved creds — waiting for explicit pair request')
    say('start')
    await settle()
    expect(last('start-result')).toMatchObject({ status: 'failed' })

    rmSync(join(auth, 'copy.tmp'), { recursive: true })
    say('start')
    await settle()
    expect(heldSocket().config.auth.creds).toEqual(PAIRED['creds.json'])
  })

  it.each([
    ['start', { phoneNumber: '972507654321' }, [{ registered: false }]],
    ['stop', undefined, []],
  ])('leaves the session to a "%s" that the shell hands over at once', async (name, payload, accounts) => {
    write(auth, PAIRED)
    const shell = scriptedChannel()
    const { on } = shell.channel
    shell.channel.on = (command, listener) => {
      on(command, listener)
      if (command === name) listener(payload)
    }
    boot(shell)
    await settle()
    expect(engine.sockets.map(({ config }) => config.auth.creds)).toEqual(accounts)
  })

  it('falls back to its own folder when the lasting one cannot be made', () => {
    write(home, { 'wa-auth': 'a file in the way' })
    expect(boot().logs()[0]).toBe(`Ondrevo Zodadez runtime booted, AUTH_DIR=${legacy}`)
  })

  it('keeps the last 200 log entries', async () => {
    const { say, last } = boot()
    for (let i = 0; i < 300; i++) say('setImage', {})
    say('getRecentLogs')
    const { logs } = last('recent-logs') as { logs: { msg: string }[] }
    expect(logs).toHaveLength(200)
    expect(logs[0]?.msg).toBe('cached image null')
  })
})

describe('pairing', () => {
  it('goes from QR code through the restart to "ready"', async () => {
    const { say, updates, last } = boot()
    say('start')
    await settle()
    engine.sockets[0]?.update({ qr: 'first' })
    await settle()
    expect(last('connection-update')).toEqual({ state: 'qr', qrDataUrl: 'data:first' })

    write(auth, PAIRED)
    engine.sockets[0]?.close(515)
    await pass(999)
    expect(engine.sockets).toHaveLength(1)
    await pass(1)
    engine.sockets[1]?.open()
    expect(updates()).toEqual(['connecting', 'qr', 'connecting: completing pairing', 'connecting', 'connected'])
    expect(last('ready')).toEqual({ phoneNumber: '972501234567' })
  })

  it.each<[string, (runtime: ReturnType<typeof boot>) => void]>([
    ['a new start', ({ say }) => say('start')],
    ['a lost link', () => heldSocket().close(428)],
  ])('outlasts %s while it is being saved', async (_, interrupt) => {
    const runtime = boot()
    runtime.say('start')
    await settle()
    const saved = holdSaves()
    Object.assign(heldSocket().authState.creds, PAIRED['creds.json'])
    heldSocket().ev.emit('creds.update', {})
    interrupt(runtime)
    await settle()
    saved()
    await pass(4000)
    expect(engine.sockets).toHaveLength(2)
    expect(heldSocket().config.auth.creds).toEqual(PAIRED['creds.json'])
  })

  it('asks for a code after 7 s, shows no QR code, and leaves the code out of the log', async () => {
    const { say, updates, last, logs } = boot()
    say('start', { phoneNumber: '+972-50-1234567' })
    await settle()
    heldSocket().update({ qr: 'unwanted' })
    await pass(7000)
    expect(last('connection-update')).toEqual({
      state: 'pairing-code',
      pairingCode: 'ABCD1234',
      phoneNumber: '972501234567',
    })
    expect(updates()).not.toContain('qr')
    expect(logs().join()).not.toContain('ABCD1234')
  })

  const breakOffLogin = async () => {
    heldSocket().ws.emit('frame')
    heldSocket().close(428)
    await pass(4000)
  }
  it.each<[string, string, (runtime: ReturnType<typeof boot>) => unknown, boolean]>([
    ['the number of the linked account keeps the pairing', '+972-50-1234567', () => {}, true],
    ['also as it is dialled at home', '050-123-4567', () => {}, true],
    ['also with the prefix for calls abroad', '00972501234567', () => {}, true],
    ['also after a link that was lost during the login', '972501234567', breakOffLogin, true],
    [
      'also after a refusal that has passed',
      '972501234567',
      async ({ say }) => {
        heldSocket().close(401)
        say('start')
        await settle()
        heldSocket().ws.emit('CB:success')
        say('stop')
      },
      true,
    ],
    ['another number begins a new pairing', '972507654321', () => {}, false],
    ['so does the same number after a refusal', '972501234567', () => heldSocket().close(401), false],
    [
      'so does the same number when the service ends each login without a word',
      '972501234567',
      () => breakOffLogin().then(breakOffLogin),
      false,
    ],
  ])('%s', async (_, phoneNumber, before, keepsPairing) => {
    write(auth, PAIRED)
    const runtime = boot()
    await settle()
    await before(runtime)
    runtime.say('start', { phoneNumber })
    await settle()
    expect(heldSocket().config.auth.creds).toEqual(keepsPairing ? PAIRED['creds.json'] : { registered: false })
    const wiped = 'wiped AUTH_DIR for fresh session (hasValidCreds=true, phoneMode=true)'
    expect(runtime.logs().includes(wiped)).toBe(!keepsPairing)
  })

  it('connects no old account in place of the new one when the folder can not be emptied', async () => {
    write(auth, PAIRED)
    const { say, last } = boot()
    await settle()
    const remove = vi.spyOn(fsPromises, 'rm').mockRejectedValue(new Error('EPERM'))
    syncBuiltinESMExports()
    say('start', { phoneNumber: '972507654321' })
    await settle()
    remove.mockRestore()
    syncBuiltinESMExports()
    expect(last('start-result')).toEqual({ status: 'failed', error: 'EPERM' })
    expect(live()).toEqual([])
  })

  it('says why there is no code', async () => {
    const { say, last } = boot()
    say('start', { phoneNumber: '972501234567' })
    await settle()
    heldSocket().answers.requestPairingCode = () => Promise.reject(new Error('refused'))
    await pass(7000)
    expect(last('connection-update')).toEqual({ state: 'failed', error: 'בקשת קוד צימוד נכשלה: refused' })
  })

  it('says when the pairing could not be saved', async () => {
    const { say, logs } = boot()
    say('start')
    await settle()
    engine.beforeSave = () => Promise.reject(new Error('ENOSPC'))
    heldSocket().ev.emit('creds.update', {})
    await settle()
    expect(logs().at(-1)).toBe('saving the credentials failed: ENOSPC')
  })

  it('asks for no code when the account is paired already', async () => {
    write(auth, PAIRED)
    const { say } = boot()
    await settle()
    say('start', { phoneNumber: '972507654321', skipWipe: true })
    await pass(7000)
    expect(engine.sockets.flatMap(({ calls }) => calls)).toEqual(['end restart'])
  })
})

describe('the end of a session', () => {
  it.each<[string, number | undefined, boolean, unknown[], string, number]>([
    ['a passing loss reconnects after 4 s', 428, true, ['disconnected', 'connecting'], 'connecting', 2],
    ['so does an error without a code', undefined, true, ['disconnected', 'connecting'], 'connecting', 2],
    ['without a pairing nothing follows', 408, false, ['disconnected'], 'disconnected', 1],
    ['logged out keeps the credentials and waits', 401, true, ['logged-out'], 'logged-out', 1],
  ])('%s', async (_, code, paired, updates, status, sockets) => {
    if (paired) write(auth, PAIRED)
    const runtime = boot()
    if (!paired) runtime.say('start')
    await settle()
    engine.sockets[0]?.close(code)
    expect(runtime.last('connection-update')?.error).toBe('gone')
    await pass(4000)
    expect(runtime.updates().slice(1)).toEqual(updates)
    runtime.say('status')
    expect(runtime.last('status-result')).toEqual({ status, phoneNumber: null })
    expect(engine.sockets).toHaveLength(sockets)
    expect(existsSync(join(auth, 'creds.json'))).toBe(paired)
  })

  it.each(CLOSED_PAGES)('reconnects while the page is closed and "send" %s', async (_, closed) => {
    write(auth, PAIRED)
    const { page } = boot()
    await settle()
    page.closed = closed
    heldSocket().close(428)
    await pass(4000)
    expect(engine.sockets).toHaveLength(2)
  })

  it('"stop" ends without a word and calls off the reconnect', async () => {
    write(auth, PAIRED)
    const { say, last, updates } = boot()
    await settle()
    engine.sockets[0]?.close(428)
    say('stop')
    await pass(10_000)
    expect(last('stop-result')).toEqual({ ok: true })
    expect(updates()).toEqual(['connecting', 'disconnected'])
    expect(engine.sockets).toHaveLength(1)
    expect(readdirSync(auth)).toEqual(['creds.json'])
  })

  it('the old and the new socket name one place for their row locks', async () => {
    write(auth, PAIRED)
    boot()
    await settle()
    heldSocket().close(428)
    await pass(4000)
    expect(engine.sockets.map(({ config }) => config.auth.keys.place)).toEqual([auth, auth])
  })

  it('a logout waits for a save under way, which would bring the credentials back', async () => {
    write(auth, PAIRED)
    const { say, last } = boot()
    await settle()
    const saved = holdSaves()
    heldSocket().ev.emit('creds.update', {})
    say('stop', { logout: true })
    await settle()
    saved()
    await settle()
    expect(last('stop-result')).toEqual({ ok: true })
    expect(readdirSync(auth)).toEqual([])
  })

  it('a logout empties the folder also when the older place makes trouble, and reports that', async () => {
    write(auth, { ...PAIRED, 'session-a.json': {} })
    write(join(legacy, 'creds.json'), { 'a-folder': 'in the way' })
    const { say, logs } = boot()
    await settle()
    say('stop', { logout: true })
    await settle()
    expect(readdirSync(auth)).toEqual([])
    expect(logs().at(-1)).toContain('failed to wipe AUTH_DIR on logout: Path is a directory')
  })

  it('a logout leaves nothing on disk, in either place, not even what comes late', async () => {
    write(legacy, PAIRED)
    const { say, last } = boot()
    await settle()
    const socket = heldSocket()
    socket.answers.logout = () => Promise.reject(new Error('no link'))
    say('stop', { logout: true })
    await settle()
    expect(last('stop-result')).toEqual({ ok: true })
    expect(socket.calls).toEqual(['logout', 'end manual stop'])
    await socket.config.auth.keys.set({})
    socket.ev.emit('creds.update', {})
    await settle()
    expect(readdirSync(auth)).toEqual([])
    expect(existsSync(legacy)).toBe(false)
  })

  it('a read error that passes wipes nothing and fails the start', async () => {
    write(auth, PAIRED)
    const { say, last } = boot()
    await settle()
    engine.sockets[0]?.close(401)
    rmSync(join(auth, 'creds.json'))
    mkdirSync(join(auth, 'creds.json'))
    say('start')
    await settle()
    expect(last('start-result')).toMatchObject({ status: 'failed', error: expect.stringContaining('EISDIR') })
    expect(readdirSync(auth)).toEqual(['creds.json'])
  })

  it('a reconnect that fails for the moment is tried again', async () => {
    write(auth, PAIRED)
    const { logs } = boot()
    await settle()
    rmSync(join(auth, 'creds.json'))
    mkdirSync(join(auth, 'creds.json'))
    engine.sockets[0]?.close(428)
    await pass(4000)
    expect(logs().at(-1)).toContain('startSession failed: EISDIR')
    rmSync(join(auth, 'creds.json'), { recursive: true })
    write(auth, PAIRED)
    await pass(4000)
    expect(heldSocket().config.auth.creds).toEqual(PAIRED['creds.json'])
    expect(engine.sockets).toHaveLength(2)
  })

  it.each([
    ['the start at boot is tried again', false, 1],
    ['a "start" command is not', true, 0],
  ])('after a failure %s', async (_, byCommand, sockets) => {
    if (!byCommand) write(auth, PAIRED)
    engine.beforeAuth = () => Promise.reject(new Error('not now'))
    const { say, logs } = boot()
    if (byCommand) say('start', { phoneNumber: '972501234567', skipWipe: true })
    await settle()
    expect(logs().at(-1)).toBe('startSession failed: not now')
    engine.beforeAuth = async () => {}
    await pass(4000)
    expect(engine.sockets).toHaveLength(sockets)
  })
})

it('keeps at most one live socket and its promises, whatever comes between', async () => {
  const random = seededRandom(7).below
  for (let round = 0; round < 60; round++) {
    engine = scriptedEngine()
    engine.beforeAuth = async () => {
      for (let i = random(4); i > 0; i--) await new Promise(resolve => setImmediate(resolve))
    }
    rmSync(home, { recursive: true, force: true })
    write(auth, random(2) ? PAIRED : {})
    const { say, sent, updates } = boot()
    let starts = 0
    const moves = [
      () => {
        starts++
        say('start', random(2) ? {} : { phoneNumber: '123' })
      },
      () => say('stop', { logout: random(2) === 1 }),
      () => live()[0]?.open(),
      () => live()[0]?.close([428, 401, 515, undefined][random(4)]),
      () => live()[0]?.update({ qr: 'text' }),
      () => vi.advanceTimersByTimeAsync([10, 1000, 4000, 7000][random(4)] ?? 0),
      () => new Promise(resolve => setImmediate(resolve)),
    ]
    for (let step = 0; step < 25; step++) await moves[random(moves.length)]?.()
    await pass(0)
    expect(live().length, `round ${round}`).toBeLessThanOrEqual(1)
    expect(sent.filter(({ name }) => name === 'start-result')).toHaveLength(starts)

    say('stop', { logout: true })
    await settle()
    const said = updates().length
    for (const socket of engine.sockets) {
      socket.open()
      socket.close(428)
      socket.ev.emit('creds.update', {})
    }
    await pass(10_000)
    expect(live(), `round ${round}`).toEqual([])
    expect(updates()).toHaveLength(said)
    expect(readdirSync(auth)).toEqual([])
  }
})

describe('invitations', () => {
  const connected = async () => {
    write(auth, PAIRED)
    const runtime = boot()
    await settle()
    const socket = heldSocket()
    socket.open()
    const ask = async (name: string, payload?: object) => {
      runtime.say(name, payload)
      await settle()
      return runtime.sent.at(-1)?.payload
    }
    return { ...runtime, socket, ask }
  }

  it('answers a start with the number when it is connected', async () => {
    const { ask, updates } = await connected()
    expect(await ask('start', { phoneNumber: '1' })).toEqual({ status: 'connected', phoneNumber: '972501234567' })
    expect(updates()).toEqual(['connecting', 'connected'])
  })

  it('sends a text, and an image from the command or the cache', async () => {
    const { ask, say, socket } = await connected()
    const sent: unknown[] = []
    socket.answers.sendMessage = (id, jid, content) => {
      sent.push([jid, content])
      socket.ack(id as string)
    }
    const image = (text: string) => Buffer.from(text)
    const imageBase64 = image('own').toString('base64')
    expect(await ask('sendText', { phone: '+972', text: 'hi', requestId: 7 })).toEqual({
      ok: true,
      messageId: 'ID1',
      requestId: 7,
    })
    expect(await ask('sendImage', { phone: 972, useCachedImage: true })).toEqual({ ok: false, error: 'no image data' })
    await ask('sendImage', { phone: 972, useCachedImage: true, imageBase64, text: 'hi' })
    await ask('setImage', { imageBase64: image('cached').toString('base64'), mimeType: 'image/png' })
    await ask('sendImage', { phone: 972, useCachedImage: true, imageBase64 })
    expect(await ask('sendImage', { phone: 972 })).toEqual({ ok: false, error: 'no image data' })
    say('clearImage')
    await ask('sendImage', { phone: 972, useCachedImage: true, imageBase64, mimeType: 'image/webp' })

    const to = '972@s.whatsapp.net'
    expect(sent).toEqual([
      [to, { text: 'hi' }],
      [to, { image: image('own'), caption: 'hi', mimetype: 'image/jpeg' }],
      [to, { image: image('cached'), caption: undefined, mimetype: 'image/png' }],
      [to, { image: image('own'), caption: undefined, mimetype: 'image/webp' }],
    ])
  })

  it('takes a data URL for a picture, and text without one for none', async () => {
    const { ask, socket } = await connected()
    const sent: unknown[] = []
    socket.answers.sendMessage = (id, _, content) => {
      sent.push((content as { image: Buffer }).image.toString())
      socket.ack(id as string)
    }
    const NO_PICTURE = { ok: false, error: 'no image data' }
    const urlOf = (text: string) => `data:image/png;base64,${Buffer.from(text).toString('base64')}`
    expect(await ask('setImage', { imageBase64: urlOf('cached') })).toEqual({ ok: true })
    for (const imageBase64 of ['data:,', 'data:image/png;base64,', '=']) {
      expect(await ask('setImage', { imageBase64 })).toEqual(NO_PICTURE)
      expect(await ask('sendImage', { phone: 972, imageBase64 })).toEqual(NO_PICTURE)
    }
    await ask('sendImage', { phone: 972, useCachedImage: true })
    await ask('sendImage', { phone: 972, imageBase64: urlOf('own') })
    expect(sent).toEqual(['cached', 'own'])
  })

  it("holds no order's base64 text until its reply: a card for each guest would fill the heap", async () => {
    const { say, socket } = await connected()
    socket.answers.sendMessage = () => new Promise(() => {})
    const order = () => {
      const payload = { phone: '972', imageBase64: 'AAAA' }
      say('sendImage', payload)
      return new WeakRef(payload)
    }
    const payload = order()
    await settle()
    setFlagsFromString('--expose-gc')
    runInNewContext('gc')()
    expect([payload.deref(), socket.messageIds]).toEqual([undefined, ['ID1']])
  })

  const ORDER = { phone: '972', text: 'hi' }
  const OK = { ok: true, messageId: 'ID1' }
  const REFUSED = { ok: false, error: 'the service refused the message (463)' }
  const NOT_CONFIRMED = { ok: false, error: 'the service did not confirm the message' }
  const swallow = () => {}
  const fail = () => Promise.reject(new Error('no upload'))
  /** What the runtime would resend after a guest's retry receipt. */
  const keptFor = (id: string, phone = 972) => {
    const remoteJid = `${phone}@s.whatsapp.net`
    return heldSocket().config.getMessage({ id, remoteJid }, [remoteJid])
  }
  /** Closes the connection, and returns the socket that the runtime reconnects with. */
  const reconnect = async () => {
    heldSocket().close(428)
    await settle()
    await pass(4000)
    heldSocket().open()
    return heldSocket()
  }

  it.each<[string, (socket: ScriptedSocket) => unknown, object]>([
    ['an ack', socket => socket.ack('ID1'), OK],
    ['a receipt', socket => socket.receipt('ID1'), OK],
    ['a receipt that lists it', socket => socket.receipt('other', 'ID1'), OK],
    ['a refusal', socket => socket.ack('ID1', '463'), REFUSED],
    ['the time limit', () => pass(1), NOT_CONFIRMED],
    ['the socket', socket => socket.close(401), NOT_CONFIRMED],
  ])('the wait for the service ends with %s, and leaves nothing behind', async (_, end, reply) => {
    const { say, last, socket } = await connected()
    socket.answers.sendMessage = swallow
    say('sendText', ORDER)
    await pass(69_999)
    socket.ack('other')
    await settle()
    expect(last('send-result')).toBeUndefined()
    await end(socket)
    await settle()
    expect(last('send-result')).toEqual(reply)
    expect([vi.getTimerCount(), getEventListeners(socket.ended, 'abort')]).toEqual([0, []])
  })

  it('goes no further ahead of the answers than a dead link may cost, and waits for none for ever', async () => {
    const { say, sent, socket } = await connected()
    socket.answers.sendMessage = swallow
    for (let guest = 0; guest < 100; guest++) say('sendText', { phone: guest, text: 'hi' })
    await pass(60_000)
    expect(socket.messageIds).toHaveLength(20)
    await pass(30_000)
    socket.close(408)
    await settle()
    expect(socket.messageIds).toHaveLength(40)
    expect(sent.filter(({ name }) => name === 'send-result').map(({ payload }) => payload.error)).toEqual([
      ...Array(40).fill(NOT_CONFIRMED.error),
      ...Array(60).fill('Connection Closed'),
    ])
  })

  it.each<[string, (socket: ScriptedSocket) => unknown, boolean]>([
    ['left unconfirmed', swallow, true],
    ['failed by the engine', fail, true],
    ['confirmed', socket => socket.ack('ID1'), false],
    ['refused', socket => socket.ack('ID1', '463'), false],
    ['refused after its reply', socket => void setTimeout(() => socket.ack('ID1', '463'), 71_000), false],
  ])('an order that was %s is given again', async (_, firstSend, keepsId) => {
    const { say, ask, socket } = await connected()
    socket.answers.sendMessage = () => firstSend(socket)
    say('sendText', ORDER)
    await pass(80_000)
    socket.answers = {}
    const again = await ask('sendText', { ...ORDER, phone: '+972' })
    expect(again).toEqual({ ok: true, messageId: socket.messageIds[1] })
    expect(again?.messageId === 'ID1').toBe(keepsId)
    expect(await ask('sendText', ORDER)).not.toEqual(again)
  })

  it('only the same number, text and picture make the same order', async () => {
    const { ask, socket } = await connected()
    const order = { ...ORDER, imageBase64: 'AAAA' }
    socket.answers.sendMessage = fail
    await ask('sendImage', order)
    socket.answers = {}
    for (const other of [{ phone: '973' }, { text: 'ho' }, { imageBase64: 'AAAB' }]) {
      expect(await ask('sendImage', { ...order, ...other })).not.toEqual(OK)
    }
    expect(await ask('sendText', order)).not.toEqual(OK)
    await ask('setImage', order)
    expect(await ask('sendImage', { ...ORDER, useCachedImage: true })).toEqual(OK)
  })

  it('an order that is given again before its reply is sent once, also when its turn comes later', async () => {
    const { say, sent, socket } = await connected()
    socket.answers.sendMessage = id => void setTimeout(() => socket.ack(id as string), 1000)
    for (const time of [1, 2]) {
      for (let phone = 0; phone < 50; phone++) say('sendText', { phone, text: 'hi', requestId: `${time}: ${phone}` })
    }
    await pass(3000)
    expect(socket.messageIds).toHaveLength(50)
    const replies = sent.filter(({ name, payload }) => name === 'send-result' && payload.ok)
    expect(new Set(replies.map(({ payload }) => payload.requestId)).size).toBe(100)
  })

  it.each<[string, () => unknown, string[]]>([
    ['answers the order given again, which sends nothing', swallow, []],
    ['is not enough when the send failed, since no content is kept for a retry receipt', fail, ['ID1']],
  ])('a late confirmation %s', async (_, firstSend, sentAgain) => {
    const { ask, socket } = await connected()
    socket.answers.sendMessage = firstSend
    await ask('sendText', ORDER)
    const next = await reconnect()
    next.receipt('ID1')
    expect(await ask('sendText', ORDER)).toEqual(OK)
    expect(next.messageIds).toEqual(sentAgain)
    expect(await keptFor('ID1')).toEqual({ text: 'hi' })
    expect(await ask('sendText', ORDER)).not.toEqual(OK)
  })

  it.each(CLOSED_PAGES)('a reply that no page got, because "send" %s, is still due', async (_, closed) => {
    const { say, ask, page, socket } = await connected()
    const orderInVain = async () => {
      page.closed = closed
      say('sendText', ORDER)
      await settle()
      page.closed = undefined
    }
    await orderInVain()
    await orderInVain()
    const next = await reconnect()
    expect(await ask('sendText', ORDER)).toEqual(OK)
    expect([socket.messageIds, next.messageIds]).toEqual([['ID1'], []])

    next.answers.sendMessage = id => next.ack(id as string, '463')
    await orderInVain()
    next.answers = {}
    expect(await ask('sendText', ORDER)).toEqual({ ok: true, messageId: next.messageIds[1] })

    await orderInVain()
    await ask('stop', { logout: true })
    await ask('start')
    heldSocket().open()
    await ask('sendText', ORDER)
    expect(heldSocket().messageIds).toHaveLength(1)
  })

  it('a reply that is lost late is not due once another has arrived, and then the same order invites again', async () => {
    const { say, ask, page, socket } = await connected()
    const losses: (() => void)[] = []
    const loseOne = () => {
      page.closed = () => {
        page.closed = undefined
        return new Promise((_, reject) => losses.push(() => reject(new Error('no page'))))
      }
    }
    loseOne()
    say('sendText', ORDER)
    await settle()
    expect(await ask('sendText', ORDER)).toEqual(OK)
    losses.pop()?.()
    await settle()
    expect(await ask('sendText', ORDER)).toEqual({ ok: true, messageId: socket.messageIds[1] })

    loseOne()
    for (const _ of [1, 2]) say('sendText', ORDER)
    await settle()
    losses.pop()?.()
    expect(await ask('sendText', ORDER)).toEqual({ ok: true, messageId: socket.messageIds[3] })
  })

  it('a second attempt that fails takes nothing from the first', async () => {
    const { ask, socket } = await connected()
    socket.answers.sendMessage = swallow
    await ask('sendText', ORDER)
    const next = await reconnect()
    next.answers.sendMessage = fail
    expect(await ask('sendText', ORDER)).toEqual({ ok: false, error: 'no upload' })
    expect(await keptFor('ID1')).toEqual({ text: 'hi' })

    next.answers.sendMessage = () => {
      next.receipt('ID1')
      return fail()
    }
    expect(await ask('sendText', ORDER)).toEqual(OK)
  })

  it.each<[string, (socket: ScriptedSocket, id: string) => unknown]>([
    ['never left', fail],
    ['were refused', (socket, id) => socket.ack(id, '463')],
  ])('batches that %s push out no invitation that may have arrived, and leave no wait', async (_, send) => {
    const { say, ask, socket } = await connected()
    socket.answers.sendMessage = swallow
    say('sendText', ORDER)
    await pass(70_000)
    socket.answers.sendMessage = id => send(socket, id as string)
    for (let guest = 0; guest < 2100; guest++) say('sendText', { phone: guest, text: 'ho' })
    await settle()
    expect([vi.getTimerCount(), getEventListeners(socket.ended, 'abort')]).toEqual([0, []])
    expect(await keptFor('ID1')).toEqual({ text: 'hi' })
    socket.answers = {}
    expect(await ask('sendText', ORDER)).toEqual(OK)
  })

  it('remembers the ids of the last 2,000 failed orders', async () => {
    const { say, ask, socket } = await connected()
    socket.answers.sendMessage = fail
    for (let guest = 0; guest <= 2000; guest++) say('sendText', { phone: guest, text: 'hi' })
    await settle()
    socket.answers = {}
    expect(await ask('sendText', { phone: 0, text: 'hi' })).not.toEqual(OK)
    expect(await ask('sendText', { phone: 1, text: 'hi' })).toEqual({ ok: true, messageId: 'ID2' })
  })

  it('the next account inherits no id and no content, not even of sends that end after the wipe', async () => {
    const { say, ask, socket } = await connected()
    const phones = Array.from({ length: 25 }, (_, guest) => 972 + guest)
    socket.answers.sendMessage = id => id === 'ID1' || new Promise(resolve => setTimeout(resolve, 1000))
    for (const phone of phones) await ask('sendText', { phone, text: 'hi' })
    await ask('stop', { logout: true })
    await ask('start')
    await pass(1000)
    const next = heldSocket()
    next.open()
    for (const [at, id] of socket.messageIds.entries()) {
      expect(await keptFor(id, phones[at])).toBeUndefined()
    }
    for (const phone of phones) say('sendText', { phone, text: 'hi' })
    await settle()
    expect(next.messageIds.filter(id => !socket.messageIds.includes(id))).toHaveLength(phones.length)
  })

  it('checks numbers by their whole user part, and reports silence as a failure', async () => {
    const { ask, socket } = await connected()
    socket.answers.onWhatsApp = () => [{ jid: '97250:3@s.whatsapp.net', exists: true }]
    expect(await ask('checkOnWA', { phones: ['+97250', 97250, '9725', ''], requestId: 'a' })).toEqual({
      map: { 97250: true, 9725: false, '': false },
      requestId: 'a',
    })
    socket.answers.onWhatsApp = () => undefined
    expect(await ask('checkOnWA', { phones: ['97250'] })).toEqual({ ok: false, error: 'the service did not answer' })
  })

  it('reaches a number however it is written, and answers under the same writing', async () => {
    const { ask, socket } = await connected()
    const jid = '972500000000@s.whatsapp.net'
    const asked: unknown[] = []
    socket.answers.onWhatsApp = (...numbers) => {
      asked.push(...numbers)
      return [{ jid, exists: true }]
    }
    /** The user part of the address that each stands for. */
    const written = {
      '+972 50-000-0000': '972500000000',
      '\u200e+972\u00a050\u2011000\u20110000\u202c': '972500000000',
      '(972) [50].000.0000': '972500000000',
      '+972 (0)50-0000000': '972500000000',
      '+972.50.000.000.0': '972500000000',
      '972500000000.0\u00a0\u200e': '972500000000',
      '00972500000000': '972500000000',
      "'972500000000": '972500000000',
      '972500000000@c.us': '972500000000',
      '++972500000000': '+972500000000',
      'tel:972500000000': 'tel',
      'Aunt Rina': 'AuntRina',
    }
    const phones = Object.keys(written)
    const users = Object.values(written)
    expect(await ask('checkOnWA', { phones })).toEqual({
      map: Object.fromEntries(phones.map((phone, at) => [phone.replace(/^\+/, ''), users[at] === '972500000000'])),
    })
    expect(asked).toEqual(Array(9).fill('972500000000'))

    const addressed: unknown[] = []
    socket.answers.sendMessage = (id, to) => {
      addressed.push(to)
      socket.ack(id as string)
    }
    for (const phone of phones) await ask('sendText', { phone, text: 'hi' })
    expect(addressed).toEqual(users.map(user => `${user}@s.whatsapp.net`))
  })

  it('does nothing without a connected session', async () => {
    const { say, last } = boot()
    for (const name of ['sendText', 'sendImage', 'checkOnWA']) say(name, { requestId: name })
    await settle()
    expect(last('check-result')).toEqual({ ok: false, error: 'WhatsApp לא מחובר', requestId: 'checkOnWA' })
    expect(last('send-result')).toEqual({ ok: false, error: 'WhatsApp לא מחובר', requestId: 'sendImage' })
  })
})
