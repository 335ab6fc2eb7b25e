/*
 * Matches a client's payload and Noise key to a paired device, then makes the connection that
 * device's current one. A mismatch fails the connection. Otherwise an older connection is told
 * that it was replaced before the links are switched, and `success` goes out ahead of the routing
 * info.
 */
import { randomBytes } from 'node:crypto'
import type { proto } from '../../ZIZidur'
import { ClientDevice } from './client-device'
import type { Connection } from './connection'
import { deviceAddress } from './devices'
import type { ServiceState } from './state'

const LOGGED_OUT = 401

/** Logs in a linked device, if its Noise static key is the one that it paired with. */
export function logIn(
  connection: Connection,
  { username, device: number }: proto.ClientPayload,
  noiseKey: Uint8Array,
  { accounts }: ServiceState,
): void {
  const device = accounts.find(`${username}@`)?.devices.get(number ?? 0)
  if (!(device instanceof ClientDevice) || !noiseKey.every((byte, at) => byte === device.noiseKey[at])) {
    connection.fail(LOGGED_OUT)
    return
  }

  device.connection?.streamError({ reason: 'conflict', type: 'replaced' })
  device.connection = connection
  device.active = false
  connection.device = device
  // The replaced socket may close after the new login, so the link is cleared only while it still
  // points to this connection.
  connection.socket.once('close', () => {
    if (device.connection === connection) device.connection = undefined
  })

  const { lid } = device.owner
  const t = `${Math.floor(Date.now() / 1000)}`
  connection.send({ tag: 'success', attrs: { t, lid: lid && deviceAddress(lid, device.number) } })
  connection.send({
    tag: 'ib',
    attrs: {},
    content: [
      { tag: 'edge_routing', attrs: {}, content: [{ tag: 'routing_info', attrs: {}, content: randomBytes(6) }] },
    ],
  })
}
