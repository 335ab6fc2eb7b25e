import { getBinaryNodeChild } from '../../WABinary/generic-utils'
import type { CoreSocket } from '../core'

/** Creates a call link, optionally for a scheduled event. Returns the link's token. */
export async function createCallLink(
  { query, generateMessageTag }: CoreSocket,
  media: 'audio' | 'video',
  event?: { startTime: number },
  timeoutMs?: number,
): Promise<string | undefined> {
  const content = event && [{ tag: 'event', attrs: { start_time: event.startTime.toString() } }]
  const answer = await query(
    {
      tag: 'call',
      attrs: { id: generateMessageTag(), to: '@call' },
      content: [{ tag: 'link_create', attrs: { media }, content }],
    },
    timeoutMs,
  )
  return getBinaryNodeChild(answer, 'link_create')?.attrs.token
}
