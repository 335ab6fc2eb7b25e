import type { WebSocket } from 'ws'
import { USER_SERVER } from '../../lib/Defaults/settings'
import { type BinaryNode, decodeBinaryNode } from '../../lib/WABinary'
import { proto } from '../../ZIZidur'
import { Connection } from './connection'
import type { ErrorReply } from './devices'
import { nameOf } from './faults'
import { frameWriter, LinkEnded, readFrames } from './frames'
import { logIn } from './login'
import { answerClientHello } from './noise'
import { offerPairing } from './pairing'
import { handlers } from './requests'
import { errorNode, Refusal } from './requests/handler'
import type { World } from './world'

/** Serves one connection: Noise handshake, pairing or login, then stanzas until it closes. */
export async function serveClient(socket: WebSocket, world: World): Promise<void> {
  const frames = readFrames(socket)
  const write = frameWriter(socket, world.wire)

  const { routingInfo } = await frames.intro()
  const { clientHello } = proto.HandshakeMessage.decode(await frames.next())
  await arrival('hello', socket, world)
  const handshake = answerClientHello(required(clientHello?.ephemeral), world.identity)
  write(proto.HandshakeMessage.encode({ serverHello: handshake.serverHello }).finish())

  const { clientFinish } = proto.HandshakeMessage.decode(await frames.next())
  const refusal = await arrival('finish', socket, world)
  const { clientStatic, clientPayload, channel } = handshake.finish({
    static: required(clientFinish?.static),
    payload: required(clientFinish?.payload),
  })
  const client = proto.ClientPayload.decode(clientPayload)

  const connection = new Connection(socket, routingInfo, write, channel.seal)
  world.connections.add(connection)
  socket.once('close', () => world.connections.delete(connection))
  if (refusal) connection.fail(refusal.code)
  else if (client.devicePairingData) offerPairing(connection, client.devicePairingData, clientStatic, world)
  else logIn(connection, client, clientStatic, world)

  for (;;) {
    const stanza = await decodeBinaryNode(channel.open(await frames.next()))
    receive(stanza, connection, world)
  }
}

function required(field: Uint8Array | null | undefined): Uint8Array {
  if (!field) throw new Error('a handshake message without its fields')
  return field
}

/** Records a handshake message and applies its fault. A refusal is returned, to be sent after the handshake. */
async function arrival(name: string, socket: WebSocket, world: World): Promise<ErrorReply | undefined> {
  world.received.add({ name })
  const fault = world.faults.strike(name)
  if (!fault || fault.kind === 'refuse') return fault
  if (fault.kind !== 'silence') socket.terminate()
  await new Promise(ended => socket.once('close', ended))
  throw new LinkEnded(`${fault.kind} at "${name}"`)
}

function receive(stanza: BinaryNode, connection: Connection, world: World): void {
  const name = nameOf(stanza)
  world.received.add({ name, stanza })
  const fault = world.faults.strike(name, stanza)
  if (fault?.kind === 'cut') connection.cut()
  if (fault?.kind === 'refuse') refuse(stanza, fault, connection)
  else if (!fault) handle(name, stanza, connection, world)
  else if (!fault.lost) connection.silently(() => handle(name, stanza, connection, world))
}

function handle(name: string, stanza: BinaryNode, connection: Connection, world: World): void {
  const { type } = stanza.attrs
  if (stanza.tag === 'iq' && (type === 'result' || type === 'error')) {
    connection.answer(stanza)
    return
  }
  try {
    const handler = handlers.get(name)
    if (!handler) throw new Refusal(501, 'feature-not-implemented')
    const content = handler(stanza, connection, world)
    if (stanza.tag === 'iq') reply(stanza, connection, content)
  } catch (error) {
    if (!(error instanceof Refusal)) throw error
    refuse(stanza, error, connection)
  }
}

function reply({ attrs }: BinaryNode, connection: Connection, content?: BinaryNode[], type = 'result'): void {
  connection.send({ tag: 'iq', attrs: { from: attrs.to ?? USER_SERVER, type, id: attrs.id }, content })
}

function refuse(stanza: BinaryNode, error: ErrorReply, connection: Connection): void {
  const { id, to, type } = stanza.attrs
  if (stanza.tag === 'iq') reply(stanza, connection, [errorNode(error)], 'error')
  else connection.send({ tag: 'ack', attrs: { id, from: to, class: stanza.tag, type, error: `${error.code}` } })
}
