import { expect, it } from 'vitest'
import { boot } from './test-runtime'

it('answers "getRecentLogs" with the last 200 entries', async () => {
  const { say, last } = boot()
  for (let i = 0; i < 300; i++) say('setImage', {})
  say('getRecentLogs')
  const { logs } = last('recent-logs') as { logs: { msg: string }[] }
  expect(logs).toHaveLength(200)
  expect(logs[0]?.msg).toBe('cached image null')
})
