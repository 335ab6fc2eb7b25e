import type { CoreSocket } from '../core'
import { executeWMexQuery } from '../mex'
import { queryAnswered } from '../query-answered'

export type Gateway = Pick<CoreSocket, 'query' | 'generateMessageTag'>

type Variables = Record<string, unknown>

/** Runs a stored GraphQL query that only reads. */
export const read = <T>(socket: Gateway, queryId: string, path: string, variables: Variables): Promise<T> =>
  executeWMexQuery(variables, queryId, path, socket.query, socket.generateMessageTag)

/** Runs a stored GraphQL mutation. Without a reply it fails as timed out: it may have taken effect or not. */
export const mutate = <T>(socket: Gateway, queryId: string, path: string, variables: Variables): Promise<T> =>
  executeWMexQuery(variables, queryId, path, request => queryAnswered(socket, request), socket.generateMessageTag)
