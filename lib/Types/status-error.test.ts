import { pino } from 'pino'
import { expect, test } from 'vitest'
import { StatusError } from './status-error'

test('a logged error shows its data if that is a number, but not if it is a record', () => {
  const lines: string[] = []
  const logger = pino({}, { write: line => lines.push(line) })
  logger.error({ err: new StatusError('no', { data: 40477 }) })
  logger.error({ err: new StatusError('no', { data: { mediaKey: 'secret' } }) })
  expect(lines[0]).toContain('40477')
  expect(lines[1]).not.toContain('secret')
})
