import { expect, it, onTestFinished, vi } from 'vitest'
import { makeUploads } from './uploads'

it('reuses an upload for an hour, also after others were added', () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  onTestFinished(() => void vi.useRealTimers())
  const uploads = makeUploads().cache
  uploads.set('card', 'first')
  vi.advanceTimersByTime(59 * 60_000)
  uploads.set('map', 'second')
  expect(uploads.get('card')).toBe('first')
  vi.advanceTimersByTime(60_000)
  expect([uploads.get('card'), uploads.get('map')]).toEqual([undefined, 'second'])
  uploads.set('card', 'third')
  expect([uploads.get('card'), uploads.get('map')]).toEqual(['third', 'second'])
})
