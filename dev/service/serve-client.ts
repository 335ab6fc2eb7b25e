/*
 * Runs the service's side of one socket in a strict order: client hello, server hello, client
 * finish, then a loop over encrypted stanzas. Handshake messages and stanzas are both added to
 * `state.received` before a fault is taken for them, so the record also holds those that a fault
 * then spoils. Stanzas without a fault go to a handler looked up by name, and what it returns or
 * throws decides the answer.
 */
import type { WebSocket } from 'ws'
import { USER_SERVER } from '../../lib/Defaults/settings'
import { type BinaryNode, decodeBinaryNode } from '../../lib/WABinary'
import { proto } from '../../ZIZidur'
import { Connection } from './connection'
import type { ErrorReply } from './devices'
import { nameOf } from './faults'
import { ConnectionClosed, frameWriter, readFrames } from './frames'
import { logIn } from './login'
import { answerClientHello } from './noise'
import { offerPairing } from './pairing'
import { handlers } from './requests'
import { errorNode, Refusal } from './requests/handler'
import type { ServiceState } from './state'

/** Serves one connection: Noise handshake, pairing or login, then stanzas until it closes. */
export async function serveClient(socket: WebSocket, state: ServiceState): Promise<void> {
  const frames = readFrames(socket)
  const write = frameWriter(socket, state.wire)

  const { routingInfo } = await frames.intro()
  const { clientHello } = proto.HandshakeMessage.decode(await frames.next())
  await recordHandshake('hello', socket, state)
  const handshake = answerClientHello(required(clientHello?.ephemeral), state.identity)
  write(proto.HandshakeMessage.encode({ serverHello: handshake.serverHello }).finish())

  const { clientFinish } = proto.HandshakeMessage.decode(await frames.next())
  // The refusal has to wait, since `connection` needs the channel that only `handshake.finish`
  // yields.
  const refusal = await recordHandshake('finish', socket, state)
  const { clientStatic, clientPayload, channel } = handshake.finish({
    static: required(clientFinish?.static),
    payload: required(clientFinish?.payload),
  })
  const client = proto.ClientPayload.decode(clientPayload)

  const connection = new Connection(socket, routingInfo, write, channel.seal)
  state.connections.add(connection)
  // Registered before pairing or login starts, and removed by the socket's own close event, so
  // cleanup does not depend on how the loop below ends.
  socket.once('close', () => state.connections.delete(connection))
  if (refusal) connection.fail(refusal.code)
  else if (client.devicePairingData) offerPairing(connection, client.devicePairingData, clientStatic, state)
  else logIn(connection, client, clientStatic, state)

  // The loop has no exit of its own: it ends when something in it throws, so the promise of
  // `serveClient` can only reject.
  for (;;) {
    const stanza = await decodeBinaryNode(channel.open(await frames.next()))
    receive(stanza, connection, state)
  }
}

function required(field: Uint8Array | null | undefined): Uint8Array {
  if (!field) throw new Error('a handshake message without its fields')
  return field
}

/** Records a handshake message and applies its fault. A refusal is returned, to be sent after the handshake. */
async function recordHandshake(name: string, socket: WebSocket, state: ServiceState): Promise<ErrorReply | undefined> {
  state.received.add({ name })
  const fault = state.faults.take(name)
  if (!fault || fault.kind === 'refuse') return fault
  // Silence leaves the socket open and lets the client give up; other faults end it here. Either
  // way the handshake goes no further, because the code waits for the close and then throws.
  if (fault.kind !== 'silence') socket.terminate()
  await new Promise(ended => socket.once('close', ended))
  throw new ConnectionClosed(`${fault.kind} at "${name}"`)
}

function receive(stanza: BinaryNode, connection: Connection, state: ServiceState): void {
  const name = nameOf(stanza)
  state.received.add({ name, stanza })
  // A refused stanza never reaches its handler. With another fault, such as a cut, the handler
  // still runs inside `connection.silently` unless the fault is marked `lost`, so a request can
  // take effect although the connection failed.
  const fault = state.faults.take(name, stanza)
  if (fault?.kind === 'cut') connection.cut()
  if (fault?.kind === 'refuse') refuse(stanza, fault, connection)
  else if (!fault) handle(name, stanza, connection, state)
  else if (!fault.lost) connection.silently(() => handle(name, stanza, connection, state))
}

function handle(name: string, stanza: BinaryNode, connection: Connection, state: ServiceState): void {
  const { type } = stanza.attrs
  // These iq stanzas answer a request from the service, so they go to whoever awaits them and get
  // no reply, which could otherwise bounce back and forth.
  if (stanza.tag === 'iq' && (type === 'result' || type === 'error')) {
    connection.answer(stanza)
    return
  }
  try {
    const handler = handlers.get(name)
    if (!handler) throw new Refusal(501, 'feature-not-implemented')
    const content = handler(stanza, connection, state)
    if (stanza.tag === 'iq') reply(stanza, connection, content)
  } catch (error) {
    // Only a `Refusal` becomes an answer to the client. Other errors pass through `receive` and
    // end the loop in `serveClient`.
    if (!(error instanceof Refusal)) throw error
    refuse(stanza, error, connection)
  }
}

function reply({ attrs }: BinaryNode, connection: Connection, content?: BinaryNode[], type = 'result'): void {
  // The reply comes from the address that the request went to, and repeats its id so that the
  // client can match them.
  connection.send({ tag: 'iq', attrs: { from: attrs.to ?? USER_SERVER, type, id: attrs.id }, content })
}

function refuse(stanza: BinaryNode, error: ErrorReply, connection: Connection): void {
  const { id, to, type } = stanza.attrs
  // An iq is refused by an iq of type "error", other stanzas by an ack whose `class` is their tag.
  // A missing handler thus gives an ack with error "501" for a message.
  if (stanza.tag === 'iq') reply(stanza, connection, [errorNode(error)], 'error')
  else connection.send({ tag: 'ack', attrs: { id, from: to, class: stanza.tag, type, error: `${error.code}` } })
}
