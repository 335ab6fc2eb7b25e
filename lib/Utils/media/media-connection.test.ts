/*
 * Checks, with a fake clock and a stubbed query, when the media connection is fetched and when the
 * cached one is reused. The steps share one connection, so each expected call count builds on the
 * steps before it.
 */
import { pino } from 'pino'
import { afterEach, expect, it, vi } from 'vitest'
import type { BinaryNode } from '../../WABinary/types'
import { makeMediaConnection } from './media-connection'

afterEach(() => vi.useRealTimers())

const reply = (hostname: string): BinaryNode => ({
  tag: 'iq',
  attrs: {},
  content: [{ tag: 'media_conn', attrs: { auth: 'a', ttl: '60' }, content: [{ tag: 'host', attrs: { hostname } }] }],
})

it('fetches the media connection once for concurrent callers, and again after its TTL or a failure', async () => {
  vi.useFakeTimers()
  const query = vi.fn(async (): Promise<BinaryNode | undefined> => reply('one'))
  const { refreshMediaConn, getMediaHost, forgetMediaConn } = makeMediaConnection({
    query,
    logger: pino({ level: 'silent' }),
  })
  const before = getMediaHost()

  // Without a reply the fetch rejects. Both callers share that one failed query, and the host
  // stays the default.
  query.mockResolvedValueOnce(undefined)
  await expect(Promise.all([refreshMediaConn(), refreshMediaConn()])).rejects.toThrow('no media hosts')
  expect([query.mock.calls.length, getMediaHost()]).toEqual([1, before])

  await Promise.all([refreshMediaConn(), refreshMediaConn()])
  // An age equal to the TTL of 60 seconds hasn't expired yet; one millisecond more has.
  vi.advanceTimersByTime(60_000)
  expect(await refreshMediaConn()).toMatchObject({ auth: 'a', ttl: 60, hosts: [{ hostname: 'one' }] })
  expect([query.mock.calls.length, getMediaHost()]).toEqual([2, 'one'])

  query.mockResolvedValue(reply('two'))
  vi.advanceTimersByTime(1)
  await refreshMediaConn()
  expect([query.mock.calls.length, getMediaHost()]).toEqual([3, 'two'])
  await refreshMediaConn(true)
  expect(query).toHaveBeenCalledTimes(4)

  // Without this the unexpired connection would be returned, and nothing would reject.
  forgetMediaConn()
  query.mockRejectedValueOnce(new Error('Connection Closed'))
  await expect(refreshMediaConn()).rejects.toThrow('Connection Closed')
})
