import { expect, test } from 'vitest'
import { proto } from '../../../ZIZidur'
import type { SocketOptions } from '../../Types/config'
import { unpadRandomMax16 } from '../../Utils/records/message-plaintext'
import { getBinaryNodeChildBuffer } from '../../WABinary/generic-utils'
import { logger, scriptedCore } from '../test-core'
import { createParticipantNodes } from './participants'

test.each<[string, SocketOptions['patchMessageBeforeSending'], string[]]>([
  ['the same', message => message, ['Come!', 'Come!']],
  [
    'its own',
    (_, jids = []) => jids.map(recipientJid => ({ recipientJid, message: { conversation: recipientJid } })),
    ['200@s.whatsapp.net', '200:1@s.whatsapp.net'],
  ],
])('a device that is listed twice gets one copy, %s', async (_, patchMessageBeforeSending, texts) => {
  const core = scriptedCore()
  Object.assign(core.signalRepository, {
    encryptMessage: async ({ data }: { data: Uint8Array }) => ({ type: 'msg', ciphertext: data }),
  })
  const sending = { inner: core, config: { logger, patchMessageBeforeSending } } as never
  const devices = ['200@s.whatsapp.net', '200:1@s.whatsapp.net', '200@s.whatsapp.net']
  const { nodes } = await createParticipantNodes(sending, devices, { conversation: 'Come!' })
  expect(nodes.map(({ attrs }) => attrs.jid)).toEqual(devices.slice(0, 2))
  const copies = nodes.map(node => proto.Message.decode(unpadRandomMax16(getBinaryNodeChildBuffer(node, 'enc')!)))
  expect(copies.map(({ conversation }) => conversation)).toEqual(texts)
})
