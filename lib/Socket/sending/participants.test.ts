import { expect, test } from 'vitest'
import { proto } from '../../../ZIZidur'
import type { SocketOptions } from '../../Types/config'
import { unpadRandomMax16 } from '../../Utils/records/message-plaintext'
import { getBinaryNodeChild, getBinaryNodeChildBuffer, getBinaryNodeChildren } from '../../WABinary/generic-utils'
import type { BinaryNode } from '../../WABinary/types'
import { logger, scriptedCore } from '../test-core'
import { createParticipantNodes } from './participants'
import { encryptForResend } from './resend'

/** A sending state whose messages stay in plaintext. */
function withoutEncryption(patchMessageBeforeSending: SocketOptions['patchMessageBeforeSending']) {
  const core = scriptedCore()
  Object.assign(core.signalRepository, {
    encryptMessage: async ({ data }: { data: Uint8Array }) => ({ type: 'msg', ciphertext: data }),
  })
  return { inner: core, config: { logger, patchMessageBeforeSending } } as never
}

const messageIn = (node: BinaryNode | undefined) =>
  proto.Message.decode(unpadRandomMax16(getBinaryNodeChildBuffer(node, 'enc')!))

test.each<[string, SocketOptions['patchMessageBeforeSending'], string[]]>([
  ['a message that is the same for all devices', message => message, ['Come!', 'Come!']],
  [
    'a message patched per device',
    (_, jids = []) => jids.map(recipientJid => ({ recipientJid, message: { conversation: recipientJid } })),
    ['200@s.whatsapp.net', '200:1@s.whatsapp.net'],
  ],
])('a device that is listed twice gets one copy of %s', async (_, patchMessageBeforeSending, texts) => {
  const sending = withoutEncryption(patchMessageBeforeSending)
  const devices = ['200@s.whatsapp.net', '200:1@s.whatsapp.net', '200@s.whatsapp.net']
  const { nodes } = await createParticipantNodes(sending, devices, { conversation: 'Come!' })
  expect(nodes.map(({ attrs }) => attrs.jid)).toEqual(devices.slice(0, 2))
  expect(nodes.map(node => messageIn(node).conversation)).toEqual(texts)
})

test("a resend to the host's phone is wrapped as a copy of the message to the guest", async () => {
  const jid = '200@s.whatsapp.net'
  const message = { conversation: 'Come!' }
  const { content } = await encryptForResend(
    withoutEncryption(message => message),
    { id: 'ID', jid, message, me: { id: '100:7@s.whatsapp.net' }, options: {}, encAttrs: {} },
    { jid: '100@s.whatsapp.net', count: 1 },
  )
  const stanza = { tag: 'message', attrs: {}, content }
  const [forPhone] = getBinaryNodeChildren(getBinaryNodeChild(stanza, 'participants'), 'to')
  const copy = { deviceSentMessage: { destinationJid: jid, message } }
  expect([stanza, forPhone].map(messageIn)).toMatchObject([copy, copy])
})
