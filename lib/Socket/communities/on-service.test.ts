import { expect, onTestFinished, test, vi } from 'vitest'
import { startService } from '../../../dev/service'
import { node } from '../nodes'
import { linkHost } from '../sending/test-host'
import { logger } from '../test-core'

test('a community is made and groups are linked to it', async () => {
  const service = await startService()
  onTestFinished(service.stop)
  const connect = await linkHost(service, service.addAccount({ phone: '4917000001' }))
  const socket = await connect()

  const community = (await socket.communityCreate('Club', 'Há festa'))!
  expect(community).toMatchObject({ subject: 'Club', isCommunity: true })
  const choir = await socket.groupCreate('Choir', [])
  await socket.communityLinkGroup(choir.id, community.id)
  expect(await socket.communityCreateGroup('Band', [], community.id)).toMatchObject({ linkedParent: community.id })
  await expect(socket.communityLinkGroup(community.id, choir.id)).rejects.toMatchObject({ data: 400 })

  expect(await socket.communityFetchLinkedGroups(choir.id)).toMatchObject({
    communityJid: community.id,
    isCommunity: false,
    linkedGroups: [{ id: choir.id, subject: 'Choir' }, { subject: 'Band' }],
  })
  expect(await socket.communityFetchAllParticipating()).toEqual({
    [community.id]: await socket.communityMetadata(community.id),
  })

  // A refetch that fails is reported, and only the one after it cleans the dirty bit
  const markDirty = () => service.connection?.send(node('ib', {}, [node('dirty', { type: 'communities' })]))
  const reported = new Promise(resolve => vi.spyOn(logger, 'error').mockImplementationOnce(resolve))
  service.refuse('w:g2/participating', 429, { times: 1 })
  markDirty()
  expect(await reported).toMatchObject({ err: { data: 429 } })
  markDirty()
  await service.untilReceived('urn:xmpp:whatsapp:dirty/clean')
  expect(service.received('w:g2/participating')).toHaveLength(3)

  await socket.end()
  expect(service.complaints).toEqual([])
})
