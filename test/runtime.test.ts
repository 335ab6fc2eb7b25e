import { mkdtempSync, readdirSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { type RuntimeProcess, startRuntimeProcess } from '../dev/runtime-process'
import { type Service, startService } from '../dev/service'

let service: Service
let place: string
let runtime: RuntimeProcess
beforeEach(async () => {
  service = await startService()
  place = mkdtempSync(join(tmpdir(), 'phone-'))
  runtime = startRuntimeProcess(place, service.environment)
  await runtime.event('boot')
})
afterEach(async () => {
  await runtime.kill()
  await service.stop()
  rmSync(place, { recursive: true, force: true })
})

const pair = async (host: ReturnType<Service['addAccount']>) => {
  const shown = runtime.event('connection-update', 'qr')
  const ready = runtime.event('ready')
  runtime.command('start')
  await host.scan((await shown).qrDataUrl as string)
  return ready
}

it('pairs, comes back after a crash and an update, logs out for good, and pairs anew', async () => {
  const anna = service.addAccount({ phone: '972501234567' })
  expect(await pair(anna)).toEqual({ phoneNumber: anna.phone })

  await runtime.kill()
  rmSync(join(place, 'app'), { recursive: true })
  runtime = startRuntimeProcess(place, service.environment)
  expect(await runtime.event('ready')).toEqual({ phoneNumber: anna.phone })

  const stopped = runtime.event('stop-result')
  runtime.command('stop', { logout: true })
  expect(await stopped).toEqual({ ok: true })
  expect(readdirSync(join(place, 'wa-auth'))).toEqual([])
  expect([...anna.devices.keys()]).toEqual([0])

  const levi = service.addAccount({ phone: '972507654321' })
  expect(await pair(levi)).toEqual({ phoneNumber: levi.phone })
  expect(service.complaints).toEqual([])
})

it('pairs when its code is typed on the phone', async () => {
  const anna = service.addAccount({ phone: '972501234567' })
  const shown = runtime.event('connection-update', 'pairing-code')
  const ready = runtime.event('ready')
  runtime.command('start', { phoneNumber: '+972 50-123-4567' })
  await anna.typeCode((await shown).pairingCode as string)
  expect(await ready).toEqual({ phoneNumber: anna.phone })
  expect(service.complaints).toEqual([])
})
