import { expect, onTestFinished, test, vi } from 'vitest'
import { startService } from '../../../dev/service'
import { linkHost } from '../sending/test-host'

test('a product with a picture is made, listed, changed and deleted', async () => {
  const service = await startService()
  onTestFinished(service.stop)
  vi.stubEnv('ZODADEZ_MEDIA_HOST', service.environment.ZODADEZ_MEDIA_HOST)
  const connect = await linkHost(service, service.addAccount({ phone: '4917000001' }))
  const socket = await connect()

  const picture = Buffer.from('a picture of a cake')
  const created = await socket.productCreate({ name: 'Cake', price: 1500, currency: 'EUR', images: [picture] })
  expect(created).toMatchObject({ name: 'Cake', price: 1500, isHidden: false })
  const { id = '', imageUrls } = created!
  expect(service.files.get(new URL(imageUrls.original!).pathname)).toEqual(picture)
  expect(await socket.getCatalog()).toEqual({ products: [created] })

  expect(await socket.productUpdate(id, { price: 1200 })).toEqual({ ...created, price: 1200 })
  expect(await socket.productDelete([id, 'unknown'])).toEqual({ deleted: 1 })
  expect(await socket.getCatalog()).toEqual({ products: [] })
  await expect(socket.productUpdate(id, { price: 1 })).rejects.toMatchObject({ message: 'item-not-found', data: 404 })

  await socket.end()
  expect(service.complaints).toEqual([])
})
