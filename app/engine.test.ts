import fs from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'
import { expect, it, vi } from 'vitest'
import { makeEngineLogger } from './engine'

it('the logger survives failed writes to standard error', () => {
  const write = vi.spyOn(fs, 'writeSync').mockImplementation(() => {
    throw new Error('ENOSPC')
  })
  syncBuiltinESMExports()
  const logger = makeEngineLogger()
  for (const line of ['first', 'second']) logger.warn(line)
  const attempts = write.mock.calls.map(([, line]) => JSON.parse(String(line)).msg)
  write.mockRestore()
  syncBuiltinESMExports()
  expect(attempts).toEqual(['first', 'second'])
})
