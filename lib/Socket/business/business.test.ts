import { beforeEach, expect, test, vi } from 'vitest'
import { DEFAULT_CONNECTION_CONFIG } from '../../Defaults/config'
import type { MediaUploadFunction } from '../../Types/message-content'
import { sha256 } from '../../Utils/common/crypto'
import type { BinaryNode } from '../../WABinary/types'
import { node } from '../nodes'
import { makeMessagesRecvSocket } from '../receiving'
import { logger, type ScriptedCore, scriptedCore } from '../test-core'
import { toProductNode } from './catalog-nodes'
import { type BusinessSocket, makeBusinessSocket } from './index'

vi.mock('../receiving')

const uploaded = { directPath: '/p/1', fbid: 77, meta_hmac: 'mac', ts: 17 }
const waUploadToServer = vi.fn<MediaUploadFunction>()
let core: ScriptedCore
let socket: BusinessSocket

beforeEach(() => {
  core = scriptedCore()
  waUploadToServer.mockReset().mockResolvedValue(uploaded)
  vi.mocked(makeMessagesRecvSocket).mockReturnValue({ ...core, waUploadToServer } as never)
  socket = makeBusinessSocket({ ...DEFAULT_CONNECTION_CONFIG, auth: core.authState, logger })
})

const bytes = (fields: Record<string, string>) =>
  Object.entries(fields).map(([tag, text]) => node(tag, {}, Buffer.from(text)))
const texts = (fields: Record<string, string>) => Object.entries(fields).map(([tag, text]) => node(tag, {}, text))
const within = (tag: string, ...content: BinaryNode[]) => node(tag, {}, content)
const iq = (type: string, xmlns: string, child: BinaryNode, smax_id?: string) =>
  node('iq', { to: '@s.whatsapp.net', type, xmlns, smax_id }, [child])
const delta = (...content: BinaryNode[]) =>
  iq('set', 'w:biz', node('business_profile', { v: '3', mutation_type: 'delta' }, content))
const change = (tag: string, ...content: BinaryNode[]) => iq('set', 'w:biz:catalog', node(tag, { v: '1' }, content))
const SIZE = { width: '100', height: '100' }
const PHOTO = Buffer.from('photo')

const cakeNode = node('product', { is_hidden: 'true' }, [
  ...bytes({ id: '5', name: 'Pão', retailer_id: 'R', url: 'U', description: 'D', price: '1500', currency: 'EUR' }),
  within('media', within('image', ...bytes({ request_image_url: 'small', original_image_url: 'large' }))),
  within('status_info', ...bytes({ status: 'APPROVED' })),
])
const cake = {
  id: '5',
  imageUrls: { requested: 'small', original: 'large' },
  reviewStatus: { whatsapp: 'APPROVED' },
  availability: 'in stock',
  name: 'Pão',
  retailerId: 'R',
  url: 'U',
  description: 'D',
  price: 1500,
  currency: 'EUR',
  isHidden: true,
}
const bare = { imageUrls: {}, reviewStatus: {}, availability: 'in stock', isHidden: false }

interface Case {
  call: () => Promise<unknown>
  stanza: BinaryNode
  reply?: BinaryNode
  result: unknown
  /** What a read returns without a reply. Writes have none: they reject with 408. */
  empty?: unknown
}

const cases: Record<string, Case> = {
  'update the profile': {
    call: () =>
      socket.updateBussinesProfile({
        hours: {
          timezone: 'Europe/Lisbon',
          days: [
            { day: 'mon', mode: 'specific_hours', openTimeInMinutes: 0, closeTimeInMinutes: 1020 },
            { day: 'sun', mode: 'open_24h', openTimeInMinutes: 540 },
          ],
        },
        websites: ['a.example', 'b.example'],
        description: '',
        email: null,
        address: 'Rua 1',
      }),
    stanza: delta(
      ...texts({ address: 'Rua 1', description: '', website: 'a.example' }),
      ...texts({ website: 'b.example' }),
      node('business_hours', { timezone: 'Europe/Lisbon' }, [
        node('business_hours_config', {
          day_of_week: 'mon',
          mode: 'specific_hours',
          open_time: '0',
          close_time: '1020',
        }),
        node('business_hours_config', { day_of_week: 'sun', mode: 'open_24h' }),
      ]),
    ),
    result: within('iq'),
  },
  'set the cover photo': {
    call: () => socket.updateCoverPhoto(PHOTO),
    stanza: delta(node('cover_photo', { id: '77', op: 'update', token: 'mac', ts: '17' })),
    result: 77,
  },
  'remove the cover photo': {
    call: () => socket.removeCoverPhoto(77),
    stanza: delta(node('cover_photo', { op: 'delete', id: '77' })),
    result: within('iq'),
  },
  'fetch the own catalog': {
    call: () => socket.getCatalog({ limit: 0 }),
    stanza: iq(
      'get',
      'w:biz:catalog',
      node(
        'product_catalog',
        { jid: '100@s.whatsapp.net', allow_shop_source: 'true' },
        bytes({ limit: '10', ...SIZE }),
      ),
    ),
    reply: within('product_catalog', cakeNode, node('product'), within('paging', ...bytes({ after: 'next' }))),
    result: { products: [cake, bare], nextPageCursor: 'next' },
    empty: { products: [] },
  },
  "fetch a later page of another business's catalog": {
    call: () => socket.getCatalog({ jid: '200@c.us', limit: 3, cursor: 'next' }),
    stanza: iq(
      'get',
      'w:biz:catalog',
      node('product_catalog', { jid: '200@s.whatsapp.net', allow_shop_source: 'true' }, [
        ...bytes({ limit: '3', ...SIZE }),
        ...texts({ after: 'next' }),
      ]),
    ),
    reply: within('product_catalog', cakeNode),
    result: { products: [cake] },
    empty: { products: [] },
  },
  'fetch collections': {
    call: () => socket.getCollections(),
    stanza: iq(
      'get',
      'w:biz:catalog',
      node(
        'collections',
        { biz_jid: '100@s.whatsapp.net' },
        bytes({ collection_limit: '51', item_limit: '51', ...SIZE }),
      ),
      '35',
    ),
    reply: within(
      'collections',
      within(
        'collection',
        ...bytes({ id: '8', name: 'Cakes' }),
        cakeNode,
        within('status_info', ...bytes({ status: 'REJECTED', can_appeal: 'true' })),
      ),
    ),
    result: {
      collections: [{ id: '8', name: 'Cakes', products: [cake], status: { status: 'REJECTED', canAppeal: true } }],
    },
    empty: { collections: [] },
  },
  'fetch an order': {
    call: () => socket.getOrderDetails('3', 'AQI='),
    stanza: iq(
      'get',
      'fb:thrift_iq',
      node('order', { op: 'get', id: '3' }, [within('image_dimensions', ...bytes(SIZE)), ...bytes({ token: 'AQI=' })]),
      '5',
    ),
    reply: within(
      'order',
      within('price', ...bytes({ total: '3000', currency: 'EUR' })),
      within(
        'product',
        ...bytes({ id: '5', name: 'Pão', price: '1500', currency: 'EUR', quantity: '2' }),
        within('image', ...bytes({ url: 'small' })),
      ),
    ),
    result: {
      price: { total: 3000, currency: 'EUR' },
      products: [{ id: '5', name: 'Pão', imageUrl: 'small', price: 1500, currency: 'EUR', quantity: 2 }],
    },
    empty: { price: {}, products: [] },
  },
  'create a product': {
    call: () =>
      socket.productCreate({
        originCountryCode: 'IT',
        currency: 'EUR',
        price: 0,
        images: [PHOTO],
        retailerId: 'R',
        description: 'D',
        name: 'Pão',
        isHidden: true,
      }),
    stanza: change(
      'product_catalog_add',
      node('product', { is_hidden: 'true' }, [
        ...bytes({ name: 'Pão', description: 'D', retailer_id: 'R' }),
        within('media', within('image', ...bytes({ url: 'https://mmg.whatsapp.net/p/1' }))),
        ...bytes({ price: '0', currency: 'EUR' }),
        within('compliance_info', ...bytes({ country_code_origin: 'IT' })),
      ]),
      ...texts(SIZE),
    ),
    reply: within('product_catalog_add', cakeNode),
    result: cake,
  },
  'create a product, visible by default': {
    call: () => socket.productCreate({ name: 'Pão' }),
    stanza: change(
      'product_catalog_add',
      node('product', { is_hidden: 'false' }, bytes({ name: 'Pão' })),
      ...texts(SIZE),
    ),
    result: undefined,
  },
  'update a product that needs no country of origin': {
    call: () => socket.productUpdate('5', { originCountryCode: undefined, images: [] }),
    stanza: change(
      'product_catalog_edit',
      node('product', { compliance_category: 'COUNTRY_ORIGIN_EXEMPT' }, bytes({ id: '5' })),
      ...texts(SIZE),
    ),
    reply: within('product_catalog_edit', cakeNode),
    result: cake,
  },
  'hide a product, which the reply then lacks': {
    call: () => socket.productUpdate('5', { isHidden: true }),
    stanza: change('product_catalog_edit', node('product', { is_hidden: 'true' }, bytes({ id: '5' })), ...texts(SIZE)),
    result: undefined,
  },
  'delete products': {
    call: () => socket.productDelete(['5', '6']),
    stanza: change('product_catalog_delete', ...['5', '6'].map(id => within('product', ...bytes({ id })))),
    reply: node('product_catalog_delete', { deleted_count: '2' }),
    result: { deleted: 2 },
  },
}

test.each(Object.entries(cases))(
  'sends the request and parses the reply: %s',
  async (_name, { call, stanza, reply, result, empty }) => {
    if (empty) expect(await call()).toStrictEqual(empty)
    else await expect(call()).rejects.toMatchObject({ output: { statusCode: 408 } })

    core.answer.mockReturnValue(reply ? within('iq', reply) : within('iq'))
    expect(await call()).toStrictEqual(result)
    expect(core.sent[1]).toEqual(stanza)
  },
)

test.each(['fbid', 'meta_hmac', 'ts'])('a cover photo is not set when its upload returns no %s', async missing => {
  waUploadToServer.mockResolvedValue({ ...uploaded, [missing]: undefined })
  await expect(socket.updateCoverPhoto(PHOTO)).rejects.toThrow('Cover photo upload')
  expect(waUploadToServer.mock.lastCall?.[1]).toEqual({
    mediaType: 'biz-cover-photo',
    fileEncSha256B64: Buffer.from(sha256(PHOTO)).toString('base64'),
  })
  expect(core.sent).toEqual([])
})

test('building a product node throws for an image that is not uploaded yet', () => {
  expect(() => toProductNode(undefined, { images: [PHOTO] })).toThrow(
    expect.objectContaining({
      message: 'Expected img for product to already be uploaded',
      output: { statusCode: 400 },
    }),
  )
})
