import type { SocketConfig } from '../../Types/config'
import { extendLayer, membersOf } from '../layer'
import { makeMessagesRecvSocket } from '../receiving'
import { getCatalog, getCollections, getOrderDetails } from './catalog'
import { productCreate, productDelete, productUpdate } from './products'
import { removeCoverPhoto, updateBussinesProfile, updateCoverPhoto } from './profile'

export type BusinessSocket = ReturnType<typeof makeBusinessSocket>

/** Business profiles, catalogs and orders. */
export function makeBusinessSocket(config: SocketConfig) {
  const socket = makeMessagesRecvSocket(config)

  const own = membersOf(socket)
  return extendLayer(socket, {
    updateBussinesProfile: own(updateBussinesProfile),
    updateCoverPhoto: own(updateCoverPhoto),
    removeCoverPhoto: own(removeCoverPhoto),

    getCatalog: own(getCatalog),
    getCollections: own(getCollections),
    getOrderDetails: own(getOrderDetails),

    productCreate: own(productCreate),
    productUpdate: own(productUpdate),
    productDelete: own(productDelete),
  })
}
