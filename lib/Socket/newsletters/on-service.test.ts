import { expect, onTestFinished, test } from 'vitest'
import { startService } from '../../../dev/service'
import { proto } from '../../../ZIZidur'
import { getBinaryNodeChild, getBinaryNodeChildBuffer, getBinaryNodeChildren } from '../../WABinary/generic-utils'
import { linkHost } from '../sending/test-host'

test('a newsletter is made, posted to and reacted to', async () => {
  const service = await startService()
  onTestFinished(service.stop)
  const connect = await linkHost(service, service.addAccount({ phone: '4917000001' }))
  const socket = await connect()

  const { id, ...created } = await socket.newsletterCreate('Há festa')
  expect(created).toEqual({ name: 'Há festa', subscribers: 0 })
  const latestPost = async () =>
    getBinaryNodeChild(getBinaryNodeChild(await socket.newsletterFetchMessages(id, 1), 'message_updates'), 'message')
  const reactions = async () => getBinaryNodeChildren(await latestPost(), 'reaction').map(({ attrs }) => attrs.code)

  await socket.sendMessage(id, { text: 'Saturday at eight' })
  const post = await latestPost()
  const { extendedTextMessage } = proto.Message.decode(getBinaryNodeChildBuffer(post, 'plaintext')!)
  expect(extendedTextMessage?.text).toBe('Saturday at eight')

  const serverId = post!.attrs.server_id!
  await socket.newsletterReactMessage(id, serverId, '🎉')
  expect(await reactions()).toEqual(['🎉'])
  await socket.newsletterReactMessage(id, serverId)
  expect(await reactions()).toEqual([])

  // The first refusal is an attribute of the ack, the second an error child
  await expect(socket.newsletterReactMessage(id, '99', '🎉')).rejects.toMatchObject({ data: 404 })
  await expect(socket.newsletterFetchMessages('9@newsletter', 1)).rejects.toMatchObject({ data: 404 })

  await socket.end()
  expect(service.complaints).toEqual([])
})
