/*
 * Checks the life of a session against a scripted engine: pairing, reconnecting, stopping, logging
 * out and wiping credentials. The tests write a credentials folder, boot, and then play the
 * service by opening, closing or updating the current socket. Timers are advanced by hand, to just
 * the delays that the runtime uses: 1 s after a pairing, 4 s after a lost connection, 7 s before a
 * pairing code. Sockets, updates and the files left in the folder show the result. The random test
 * at the end mixes all of this.
 */
import { existsSync, mkdirSync, readdirSync, rmSync } from 'node:fs'
import fsPromises from 'node:fs/promises'
import { syncBuiltinESMExports } from 'node:module'
import { join } from 'node:path'
import { describe, expect, it, vi } from 'vitest'
import { seededRandom } from '../dev/random'
import {
  advanceTime,
  auth,
  boot,
  connected,
  currentSocket,
  engine,
  home,
  liveSockets,
  PAIRED,
  replaceEngine,
  SEND_FAILURES,
  settle,
  write,
} from './test-runtime'

/** Blocks `saveCreds` until the returned function is called. */
const holdSaves = () => {
  let release = () => {}
  const released = new Promise<void>(resolve => {
    release = resolve
  })
  engine.beforeSave = () => released
  return release
}

describe('pairing', () => {
  it('shows the QR code, reconnects after the restart that ends a pairing, and sends "ready"', async () => {
    const { command, updates, last } = boot()
    command('start')
    await settle()
    engine.sockets[0]?.update({ qr: 'first' })
    await settle()
    expect(last('connection-update')).toEqual({ state: 'qr', qrDataUrl: 'data:first' })

    // Puts the finished pairing on disk, where the next socket gets its credentials from.
    write(auth, PAIRED)
    engine.sockets[0]?.close(515)
    // The restart must come after exactly 1 s, not at once and not after the 4 s of a lost
    // connection.
    await advanceTime(999)
    expect(engine.sockets).toHaveLength(1)
    await advanceTime(1)
    engine.sockets[1]?.open()
    expect(updates()).toEqual(['connecting', 'qr', 'connecting: completing pairing', 'connecting', 'connected'])
    expect(last('ready')).toEqual({ phoneNumber: '972501234567' })
  })

  it.each<[string, (runtime: ReturnType<typeof boot>) => void]>([
    ['a second "start"', ({ command }) => command('start')],
    ['a lost link', () => currentSocket().close(428)],
  ])('keeps a new pairing when %s comes while the credentials are being saved', async (_, interrupt) => {
    const runtime = boot()
    runtime.command('start')
    await settle()
    const saved = holdSaves()
    // The pairing is complete in memory only, and its save is blocked. Whatever interrupts it has
    // to wait for the save before it reads the folder, or it would load blank credentials and lose
    // the pairing.
    Object.assign(currentSocket().authState.creds, PAIRED['creds.json'])
    currentSocket().ev.emit('creds.update', {})
    interrupt(runtime)
    await settle()
    saved()
    // Covers the reconnect delay of the lost link; the second "start" doesn't need it.
    await advanceTime(4000)
    expect(engine.sockets).toHaveLength(2)
    expect(currentSocket().config.auth.creds).toEqual(PAIRED['creds.json'])
  })

  it.each(['+972-50-1234567', '00972501234567', '972501234567.0'])(
    '"start" with the number %s shows a pairing code after 7 s, no QR code, and logs no code',
    async phoneNumber => {
      const { command, updates, last, logs } = boot()
      command('start', { phoneNumber })
      await settle()
      // The engine offers a QR code in this mode too, and it must not reach the page.
      currentSocket().update({ qr: 'unwanted' })
      await advanceTime(7000)
      expect(last('connection-update')).toEqual({
        state: 'pairing-code',
        pairingCode: 'ABCD1234',
        phoneNumber: '972501234567',
      })
      expect(updates()).not.toContain('qr')
      expect(logs().join()).not.toContain('ABCD1234')
    },
  )

  // Lets a frame arrive before the close, then waits out the reconnect delay, so that a second
  // call breaks off the login of the next socket.
  const breakOffLogin = async (code: number | undefined, data?: object) => {
    currentSocket().ws.emit('frame')
    currentSocket().close(code, 'gone', data)
    await advanceTime(4000)
  }
  // The last column tells whether the pairing survives. It is wiped for another account's number,
  // after a refusal by the service, or after two broken logins in a row. One broken login, or
  // errors that the runtime raised itself, must not cost the host the pairing.
  it.each<[string, string, (runtime: ReturnType<typeof boot>) => unknown, boolean]>([
    ['the linked number in international form keeps the pairing', '+972-50-1234567', () => {}, true],
    ['the linked number in national form keeps the pairing', '050-123-4567', () => {}, true],
    ['the linked number, written with 011 in place of 00, keeps the pairing', '011972501234567', () => {}, true],
    [
      'the linked number keeps the pairing after one login that broke off',
      '972501234567',
      () => breakOffLogin(428),
      true,
    ],
    [
      'the linked number keeps the pairing if a refused login was followed by a successful one',
      '972501234567',
      async ({ command }) => {
        currentSocket().close(401)
        command('start')
        await settle()
        // The successful login has to cancel the refusal noted before; otherwise the "start" that
        // follows would wipe the pairing.
        currentSocket().ws.emit('CB:success')
        command('stop')
      },
      true,
    ],
    [
      'the linked number wipes the pairing when the service has refused the login',
      '972501234567',
      () => currentSocket().close(401),
      false,
    ],
    [
      'the linked number wipes the pairing when two logins in a row broke off',
      '972501234567',
      () => breakOffLogin(428).then(() => breakOffLogin(428)),
      false,
    ],
    [
      'the linked number wipes a damaged pairing, with which two handshakes broke off by an error without a code',
      '972501234567',
      () => breakOffLogin(undefined).then(() => breakOffLogin(undefined)),
      false,
    ],
    [
      'the linked number keeps the pairing when the runtime itself has rejected two handshakes, as with a wrong root key',
      '972501234567',
      () => breakOffLogin(400).then(() => breakOffLogin(400)),
      true,
    ],
    [
      'the linked number wipes the pairing when the service has refused two logins with 400',
      '972501234567',
      () => breakOffLogin(400, { reason: '400' }).then(() => breakOffLogin(400, { reason: '400' })),
      false,
    ],
    ['the number of another account wipes the pairing', '972507654321', () => {}, false],
  ])('"start" with %s', async (_, phoneNumber, before, keepsPairing) => {
    write(auth, PAIRED)
    const runtime = boot()
    await settle()
    await before(runtime)
    runtime.command('start', { phoneNumber })
    await settle()
    // Blank credentials mean that the folder was wiped before the new socket was made.
    expect(currentSocket().config.auth.creds).toEqual(keepsPairing ? PAIRED['creds.json'] : { registered: false })
    const wiped = 'wiped AUTH_DIR for fresh session (hasValidCreds=true, phoneMode=true)'
    expect(runtime.logs().includes(wiped)).toBe(!keepsPairing)
  })

  it("fails the start with another number when the old account's credentials cannot be wiped", async () => {
    write(auth, PAIRED)
    const { command, last } = boot()
    await settle()
    const remove = vi.spyOn(fsPromises, 'rm').mockRejectedValue(new Error('EPERM'))
    // Carries the mock over to modules that import `rm` by name; they would otherwise keep the
    // real function. The same call after `mockRestore` undoes it.
    syncBuiltinESMExports()
    command('start', { phoneNumber: '972507654321' })
    await settle()
    remove.mockRestore()
    syncBuiltinESMExports()
    expect(last('start-result')).toEqual({ status: 'failed', error: 'EPERM' })
    // With the old credentials still on disk, a socket would connect the old account although
    // another number was asked for.
    expect(liveSockets()).toEqual([])
  })

  it('reports why the service gave no pairing code', async () => {
    const { command, last } = boot()
    command('start', { phoneNumber: '972501234567' })
    await settle()
    currentSocket().answers.requestPairingCode = () => Promise.reject(new Error('refused'))
    await advanceTime(7000)
    // The page gets a Hebrew text that ends with the engine's own reason.
    expect(last('connection-update')).toEqual({ state: 'failed', error: 'בקשת קוד צימוד נכשלה: refused' })
  })

  it('logs that the credentials could not be saved', async () => {
    const { command, logs } = boot()
    command('start')
    await settle()
    // The rejected save has to end in the log, since nobody awaits the event that caused it.
    engine.beforeSave = () => Promise.reject(new Error('ENOSPC'))
    currentSocket().ev.emit('creds.update', {})
    await settle()
    expect(logs().at(-1)).toBe('saving the credentials failed: ENOSPC')
  })

  it('requests no pairing code while an account is linked', async () => {
    write(auth, PAIRED)
    const { command } = boot()
    await settle()
    // `skipWipe` keeps the linked account despite the other number, so there is nothing to pair.
    command('start', { phoneNumber: '972507654321', skipWipe: true })
    await advanceTime(7000)
    // After the 7 s the only call is the one that ended the first socket; a pairing code would
    // have added another.
    expect(engine.sockets.flatMap(({ calls }) => calls)).toEqual(['end restart'])
  })
})

describe('the end of a session', () => {
  // After the close code come: whether an account is paired, the updates after the first
  // "connecting", the final status, and the number of sockets made.
  it.each<[string, number | undefined, boolean, unknown[], string, number]>([
    ['a lost connection reconnects after 4 s', 428, true, ['disconnected', 'connecting'], 'connecting', 2],
    [
      'an error without a status reconnects after 4 s',
      undefined,
      true,
      ['disconnected', 'connecting'],
      'connecting',
      2,
    ],
    ['a timeout without a pairing does not reconnect', 408, false, ['disconnected'], 'disconnected', 1],
    [
      'a logout by the service keeps the credentials and does not reconnect',
      401,
      true,
      ['logged-out'],
      'logged-out',
      1,
    ],
  ])('%s', async (_, code, paired, updates, status, sockets) => {
    if (paired) write(auth, PAIRED)
    const runtime = boot()
    // Without a pairing the runtime doesn't connect at boot, so a command has to start it.
    if (!paired) runtime.command('start')
    await settle()
    engine.sockets[0]?.close(code)
    expect(runtime.last('connection-update')?.error).toBe('gone')
    await advanceTime(4000)
    expect(runtime.updates().slice(1)).toEqual(updates)
    runtime.command('status')
    expect(runtime.last('status-result')).toEqual({ status, phoneNumber: null })
    expect(engine.sockets).toHaveLength(sockets)
    // Ending a session by itself neither deletes nor creates credentials, even after a logout by
    // the service.
    expect(existsSync(join(auth, 'creds.json'))).toBe(paired)
  })

  it.each(SEND_FAILURES)('reconnects while the page is closed and "send" %s', async (_, closed) => {
    write(auth, PAIRED)
    const { page } = boot()
    await settle()
    // The close below makes the runtime send an update that fails. That failure must not stop it
    // from scheduling the reconnect.
    page.closed = closed
    currentSocket().close(428)
    await advanceTime(4000)
    expect(engine.sockets).toHaveLength(2)
  })

  it('"stop" sends no connection update and cancels the pending reconnect', async () => {
    write(auth, PAIRED)
    const { command, last, updates } = boot()
    await settle()
    engine.sockets[0]?.close(428)
    // Comes within the 4 s before the reconnect; the 10 s afterwards would reveal a timer that was
    // left running.
    command('stop')
    await advanceTime(10_000)
    expect(last('stop-result')).toEqual({ ok: true })
    expect(updates()).toEqual(['connecting', 'disconnected'])
    expect(engine.sockets).toHaveLength(1)
    // A "stop" without `logout` keeps the pairing.
    expect(readdirSync(auth)).toEqual(['creds.json'])
  })

  it("a reconnected socket shares the old one's locks on the saved keys", async () => {
    write(auth, PAIRED)
    boot()
    await settle()
    currentSocket().close(428)
    await advanceTime(4000)
    expect(engine.sockets.map(({ config }) => config.auth.keys.place)).toEqual([auth, auth])
  })

  it('a logout wipes the credentials after a save in progress, not before', async () => {
    write(auth, PAIRED)
    const { command, last } = boot()
    await settle()
    const saved = holdSaves()
    // Starts a save that hangs. If the logout wiped the folder right away, the save would finish
    // later and write the credentials back.
    currentSocket().ev.emit('creds.update', {})
    command('stop', { logout: true })
    await settle()
    saved()
    await settle()
    expect(last('stop-result')).toEqual({ ok: true })
    expect(readdirSync(auth)).toEqual([])
  })

  it('credentials that cannot be read fail the start, and are not wiped', async () => {
    write(auth, PAIRED)
    const { command, last } = boot()
    await settle()
    // A refused login would otherwise lead the next "start" to wipe the pairing.
    engine.sockets[0]?.close(401)
    rmSync(join(auth, 'creds.json'))
    // A directory in place of the file makes reading fail with EISDIR, whatever the permissions
    // are.
    mkdirSync(join(auth, 'creds.json'))
    command('start')
    await settle()
    expect(last('start-result')).toMatchObject({ status: 'failed', error: expect.stringContaining('EISDIR') })
    expect(readdirSync(auth)).toEqual(['creds.json'])
  })

  it('a reconnect that fails is retried', async () => {
    write(auth, PAIRED)
    const { logs } = boot()
    await settle()
    rmSync(join(auth, 'creds.json'))
    mkdirSync(join(auth, 'creds.json'))
    engine.sockets[0]?.close(428)
    await advanceTime(4000)
    // The failure happens before a socket is made, which is why the total below is 2 and not 3.
    expect(logs().at(-1)).toContain('startSession failed: EISDIR')
    rmSync(join(auth, 'creds.json'), { recursive: true })
    write(auth, PAIRED)
    // The failed attempt has scheduled another after the same 4 s, and that one finds the repaired
    // file.
    await advanceTime(4000)
    expect(currentSocket().config.auth.creds).toEqual(PAIRED['creds.json'])
    expect(engine.sockets).toHaveLength(2)
  })

  it.each([
    ['the automatic start at boot is retried', false, 1],
    ['a "start" command is not retried', true, 0],
  ])('after a failure, %s', async (_, byCommand, sockets) => {
    if (!byCommand) write(auth, PAIRED)
    engine.beforeAuth = () => Promise.reject(new Error('not now'))
    const { command, logs } = boot()
    // Nothing is paired here, so only the command can start a session. Its failure is reported to
    // the page, which may order again.
    if (byCommand) command('start', { phoneNumber: '972501234567', skipWipe: true })
    await settle()
    expect(logs().at(-1)).toBe('startSession failed: not now')
    // Lets the next attempt succeed, so that the number of sockets shows whether there was one.
    engine.beforeAuth = async () => {}
    await advanceTime(4000)
    expect(engine.sockets).toHaveLength(sockets)
  })
})

it('keeps at most one live socket and answers each start, under random commands and events', async () => {
  // A fixed seed repeats the same sequence on each run, so a failing round can be reproduced.
  const random = seededRandom(7).below
  for (let round = 0; round < 60; round++) {
    replaceEngine()
    engine.beforeAuth = async () => {
      // Delays each start by 0 to 3 turns of the event loop, so that commands and events hit it at
      // different points.
      for (let i = random(4); i > 0; i--) await new Promise(resolve => setImmediate(resolve))
    }
    rmSync(home, { recursive: true, force: true })
    // About half of the rounds begin with a linked account, the others with an empty folder.
    write(auth, random(2) ? PAIRED : {})
    const { command, sent, updates } = boot()
    let starts = 0
    const moves = [
      () => {
        starts++
        command('start', random(2) ? {} : { phoneNumber: '123' })
      },
      () => command('stop', { logout: random(2) === 1 }),
      () => liveSockets()[0]?.open(),
      () => liveSockets()[0]?.close([428, 401, 515, undefined][random(4)]),
      () => liveSockets()[0]?.update({ qr: 'text' }),
      () => vi.advanceTimersByTimeAsync([10, 1000, 4000, 7000][random(4)] ?? 0),
      () => new Promise(resolve => setImmediate(resolve)),
    ]
    for (let step = 0; step < 25; step++) await moves[random(moves.length)]?.()
    await advanceTime(0)
    expect(liveSockets().length, `round ${round}`).toBeLessThanOrEqual(1)
    // A start that was overtaken by a "stop" or by another start has to be answered too, and none
    // twice.
    expect(sent.filter(({ name }) => name === 'start-result')).toHaveLength(starts)

    command('stop', { logout: true })
    await settle()
    const said = updates().length
    // Events from sockets that are long over must be ignored: they may send no update, schedule no
    // reconnect and save no credentials into the wiped folder.
    for (const socket of engine.sockets) {
      socket.open()
      socket.close(428)
      socket.ev.emit('creds.update', {})
    }
    // Longer than the delays of 1, 4 and 7 s, so any timer left over would have fired.
    await advanceTime(10_000)
    expect(liveSockets(), `round ${round}`).toEqual([])
    expect(updates()).toHaveLength(said)
    expect(readdirSync(auth)).toEqual([])
  }
})

it('answers "start" with the connected number while connected', async () => {
  const { ask, updates } = await connected()
  // The given number is ignored while connected: no wipe, no new socket, and the reply names the
  // account that is linked.
  expect(await ask('start', { phoneNumber: '1' })).toEqual({ status: 'connected', phoneNumber: '972501234567' })
  expect(updates()).toEqual(['connecting', 'connected'])
})
