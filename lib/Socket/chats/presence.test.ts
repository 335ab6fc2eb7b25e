import { expect, test, vi } from 'vitest'
import { DEFAULT_CONNECTION_CONFIG } from '../../Defaults/config'
import type { BinaryNode } from '../../WABinary/types'
import { logger, scriptedCore } from '../test-core'
import { handlePresenceUpdate, sendPresenceUpdate } from './presence'
import type { ChatsState } from './state'

function setUp(me?: { id: string; name?: string }) {
  const core = scriptedCore(me)
  const emitted = vi.fn()
  core.ev.on('presence.update', emitted)
  core.ev.on('connection.update', emitted)
  const config = { ...DEFAULT_CONNECTION_CONFIG, logger, shouldIgnoreJid: (jid: string) => jid === 'ignored' }
  return { core, emitted, chats: { core, config } as unknown as ChatsState }
}

const presence = (attrs: BinaryNode['attrs']): BinaryNode => ({ tag: 'presence', attrs })
const chatState = (tag: string, attrs: BinaryNode['attrs'] = {}): BinaryNode => ({
  tag: 'chatstate',
  attrs: { from: '1@g.us', participant: '2@lid' },
  content: [{ tag, attrs }],
})

test.each([
  [
    'offline, last seen hidden',
    presence({ from: '2@lid', type: 'unavailable', last: 'deny' }),
    { lastKnownPresence: 'unavailable' },
  ],
  [
    'online, last seen given',
    presence({ from: '2@lid', last: '1700000000' }),
    { lastKnownPresence: 'available', lastSeen: 1700000000 },
  ],
  [
    'the number online in a group',
    presence({ from: '1@g.us', participant: '2@lid', count: '5' }),
    { lastKnownPresence: 'available', groupOnlineCount: 5 },
  ],
  ['typing', chatState('composing'), { lastKnownPresence: 'composing' }],
  ['recording', chatState('composing', { media: 'audio' }), { lastKnownPresence: 'recording' }],
  ['typing paused', chatState('paused'), { lastKnownPresence: 'available' }],
])('emits a presence update: %s', (_name, node, state) => {
  const { emitted, chats } = setUp()
  handlePresenceUpdate(chats, node)
  expect(emitted).toHaveBeenCalledExactlyOnceWith({ id: node.attrs.from, presences: { '2@lid': state } })
})

test('emits nothing for an ignored JID or a chat state without content', () => {
  const { emitted, chats } = setUp()
  handlePresenceUpdate(chats, presence({ from: 'ignored' }))
  handlePresenceUpdate(chats, { tag: 'chatstate', attrs: { from: '2@lid' } })
  expect(emitted).not.toHaveBeenCalled()
})

test('sends chat states from our LID or PN to suit the chat, and no presence without a name', async () => {
  const { core, emitted, chats } = setUp()
  await sendPresenceUpdate(chats, 'recording', '2@lid')
  await sendPresenceUpdate(chats, 'paused', '200@s.whatsapp.net')
  expect(core.sent).toEqual([
    {
      tag: 'chatstate',
      attrs: { from: '1000:7@lid', to: '2@lid' },
      content: [{ tag: 'composing', attrs: { media: 'audio' } }],
    },
    {
      tag: 'chatstate',
      attrs: { from: '100:7@s.whatsapp.net', to: '200@s.whatsapp.net' },
      content: [{ tag: 'paused', attrs: {} }],
    },
  ])
  await expect(sendPresenceUpdate(chats, 'composing')).rejects.toThrow('composing')

  await sendPresenceUpdate(chats, 'unavailable')
  expect(emitted).toHaveBeenCalledExactlyOnceWith({ isOnline: false })
  const nameless = setUp({ id: '100:7@s.whatsapp.net' })
  await sendPresenceUpdate(nameless.chats, 'available')
  expect(nameless.core.sent).toEqual([])
  expect(nameless.emitted).not.toHaveBeenCalled()
})
