import type { BinaryNode } from '../../../lib/WABinary'
import type { Account } from '../accounts'
import type { ClientDevice } from '../client-device'
import type { Connection } from '../connection'
import type { ErrorReply } from '../devices'
import type { World } from '../world'

/** Does what a stanza asks. For a request it gives the content of the reply, if there is any. */
export type Handler = (stanza: BinaryNode, connection: Connection, world: World) => BinaryNode[] | undefined

/** By the name of the stanza. */
export type Handlers = Record<string, Handler>

/** Thrown by a handler: the service says no. */
export class Refusal extends Error implements ErrorReply {
  constructor(
    readonly code: number,
    readonly text: string,
  ) {
    super(text)
  }
}

/** The device behind a connection. One that is not linked yet may ask for nothing. */
export function loggedIn({ device }: Connection): ClientDevice {
  if (!device) throw new Refusal(401, 'not-authorized')
  return device
}

export function ownAccount(connection: Connection, { accounts }: World): Account {
  return accounts.find(loggedIn(connection).owner.pn)!
}

/** What a request names must exist. */
export function found<T>(item: T | undefined): T {
  if (item === undefined) throw new Refusal(404, 'item-not-found')
  return item
}

export const errorNode = ({ code, text }: ErrorReply): BinaryNode => ({
  tag: 'error',
  attrs: { code: `${code}`, text },
})
