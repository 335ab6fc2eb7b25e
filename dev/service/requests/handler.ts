import type { BinaryNode } from '../../../lib/WABinary'
import type { Account } from '../accounts'
import type { ClientDevice } from '../client-device'
import type { Connection } from '../connection'
import type { ErrorReply } from '../devices'
import type { ServiceState } from '../state'

/** Handles one stanza. For an IQ it returns the content of the result, if any. */
export type Handler = (stanza: BinaryNode, connection: Connection, state: ServiceState) => BinaryNode[] | undefined

/** Keyed by the stanza's `nameOf`. */
export type Handlers = Record<string, Handler>

/** Thrown by a handler to reply with an IQ error or a nack. */
export class Refusal extends Error implements ErrorReply {
  constructor(
    readonly code: number,
    readonly text: string,
  ) {
    super(text)
  }
}

/** The connection's device. Throws a 401 when the client is not logged in. */
export function loggedIn({ device }: Connection): ClientDevice {
  if (!device) throw new Refusal(401, 'not-authorized')
  return device
}

export function ownAccount(connection: Connection, { accounts }: ServiceState): Account {
  return accounts.find(loggedIn(connection).owner.pn)!
}

/** Throws a 404 when the item does not exist. */
export function found<T>(item: T | undefined): T {
  if (item === undefined) throw new Refusal(404, 'item-not-found')
  return item
}

export const errorNode = ({ code, text }: ErrorReply): BinaryNode => ({
  tag: 'error',
  attrs: { code: `${code}`, text },
})
