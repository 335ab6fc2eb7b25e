import { pino } from 'pino'
import { expect, test } from 'vitest'
import { StatusError } from './status-error'

test('a log tells the code that an error carries, but no record that it was about', () => {
  const lines: string[] = []
  const logger = pino({}, { write: line => lines.push(line) })
  logger.error({ err: new StatusError('no', { data: 40477 }) })
  logger.error({ err: new StatusError('no', { data: { mediaKey: 'secret' } }) })
  expect(lines[0]).toContain('40477')
  expect(lines[1]).not.toContain('secret')
})
