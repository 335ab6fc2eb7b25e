/*
 * Logs 300 entries through a command, so the oldest one kept shows that the boot lines were
 * dropped first.
 */
import { expect, it } from 'vitest'
import { boot } from './test-runtime'

it('answers "getRecentLogs" with the last 200 entries', async () => {
  const { command, last } = boot()
  for (let i = 0; i < 300; i++) command('setImage', {})
  command('getRecentLogs')
  const { logs } = last('recent-logs') as { logs: { msg: string }[] }
  expect(logs).toHaveLength(200)
  expect(logs[0]?.msg).toBe('cached image null')
})
