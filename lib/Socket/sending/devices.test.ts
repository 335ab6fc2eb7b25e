import { expect, test } from 'vitest'
import { startService } from '../../../dev/service'
import { getBinaryNodeChild, getBinaryNodeChildren } from '../../WABinary/generic-utils'
import { linkHost, newAuth } from './test-host'

test('devices are looked up once, and their sessions lie under the LID', async () => {
  const service = await startService()
  const host = service.addAccount({ phone: '491' })
  const guest = service.addAccount({ phone: '492', lid: '72', devices: 2 })
  const withoutLid = service.addAccount({ phone: '493', lid: null, devices: 2 })
  const auth = newAuth()
  const connect = await linkHost(service, host, auth)
  const socket = await connect()
  const lookUps = () => service.received('usync/usync').length
  let seen = service.received('encrypt/key').length
  /** The key bundles requested since the last call, each with its reason. */
  const keysAsked = () => {
    const requests = service.received('encrypt/key').slice(seen)
    seen += requests.length
    const users = requests.flatMap(request => getBinaryNodeChildren(getBinaryNodeChild(request, 'key'), 'user'))
    return users.map(({ attrs: { jid, reason = 'lacking' } }) => `${jid} ${reason}`).sort()
  }

  const devices = ['494:3', '492', '492:1', '493', '493:1'].map(user => `${user}@s.whatsapp.net`)
  const find = async (useCache: boolean) => {
    const found = await socket.getUSyncDevices([guest.pn, devices[0]!, withoutLid.pn], useCache, false)
    expect(found.map(({ jid }) => jid)).toEqual(devices)
  }
  await find(true)
  expect(keysAsked()).toEqual(['72@lid identity'])
  expect(await auth.keys.get('device-list', ['492', '493'])).toEqual({ 492: ['0', '1'], 493: ['0', '1'] })
  const asked = lookUps()
  await find(true)
  expect(lookUps()).toBe(asked)
  service.refuse('encrypt/key', 503, { times: 1 })
  await find(false)
  expect(lookUps()).toBe(asked + 1)
  expect(keysAsked()).toEqual(['72@lid identity'])

  const found = devices.slice(1)
  expect(await socket.assertSessions(found, false)).toBe(true)
  expect(keysAsked()).toEqual(['493:1@s.whatsapp.net', '493@s.whatsapp.net', '72:1@lid'].map(jid => `${jid} lacking`))
  expect(await socket.assertSessions(found, false)).toBe(false)
  expect(await socket.assertSessions(found, true)).toBe(true)
  expect(keysAsked()).toEqual(
    ['493:1@s.whatsapp.net', '493@s.whatsapp.net', '72:1@lid', '72@lid'].map(jid => `${jid} identity`),
  )

  await socket.end()
  expect(service.complaints).toEqual([])
  await service.stop()
})
