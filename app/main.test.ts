/*
 * Checks what the runtime does unasked at start-up: the order of its first messages, and whether
 * it connects. The tests about connecting write a credentials folder before `boot`, because it is
 * read right at the start. The number of engine sockets then tells whether a connection was tried.
 */
import { expect, it } from 'vitest'
import { scriptedChannel } from './test-engine'
import { auth, boot, engine, PAIRED, settle, write } from './test-runtime'

it('sends "boot" after registering all commands and before its first log entry', () => {
  // Nothing is awaited here, so all that is expected below has to happen before `boot` returns.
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

// The first two rows differ only in `registered`, and both connect, so that flag alone must not
// decide.
it.each<[string, Record<string, unknown>, string, number]>([
  [
    'connects with the credentials of a pairing by QR code',
    PAIRED,
    'saved creds found (registered=false, me=true) — auto-connecting...',
    1,
  ],
  [
    'connects with the credentials of a pairing by code',
    { 'creds.json': { ...PAIRED['creds.json'], registered: true } },
    'saved creds found (registered=true, me=true) — auto-connecting...',
    1,
  ],
  [
    'waits for "start" while a pairing is unfinished',
    { 'creds.json': { registered: false, me: { id: '972501234567@s.whatsapp.net' } } },
    'creds present but empty — waiting for explicit pair',
    0,
  ],
  [
    'waits for "start" while no account is paired',
    { 'creds.json': { registered: false } },
    'creds present but empty — waiting for explicit pair',
    0,
  ],
  [
    'waits for "start" when the credentials can not be parsed',
    { 'creds.json': '{"me":' },
    'auto-connect check failed: ',
    0,
  ],
])('at start-up %s', async (_, files, line, sockets) => {
  write(auth, files)
  const { logs } = boot()
  await settle()
  expect(logs().some(text => String(text).startsWith(line))).toBe(true)
  expect(engine.sockets).toHaveLength(sockets)
})

it.each([
  ['start', { phoneNumber: '972507654321' }, [{ registered: false }]],
  ['stop', undefined, []],
])('does not connect by itself when the shell delivers "%s" during start-up', async (name, payload, accounts) => {
  write(auth, PAIRED)
  const shell = scriptedChannel()
  const { on } = shell.channel
  // Calls the listener from inside its own registration, which is before `startRuntime` checks
  // whether an order has come.
  shell.channel.on = (command, listener) => {
    on(command, listener)
    if (command === name) listener(payload)
  }
  boot(shell)
  await settle()
  // "start" with another number wipes the pairing, so its one socket has blank credentials. A
  // socket with the paired account would come from the automatic connection.
  expect(engine.sockets.map(({ config }) => config.auth.creds)).toEqual(accounts)
})
