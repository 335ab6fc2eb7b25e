import type { CoreSocket } from '../core'
import { executeWMexQuery } from '../mex'
import { queryAnswered } from '../query-answered'

export type Gateway = Pick<CoreSocket, 'query' | 'generateMessageTag'>

type Variables = Record<string, unknown>

/** Runs a persisted GraphQL query. */
export const read = <T>(socket: Gateway, queryId: string, path: string, variables: Variables): Promise<T> =>
  executeWMexQuery(variables, queryId, path, socket.query, socket.generateMessageTag)

/** Runs a persisted GraphQL mutation. Rejects with 408 if no reply comes; it may or may not have taken effect. */
export const mutate = <T>(socket: Gateway, queryId: string, path: string, variables: Variables): Promise<T> =>
  executeWMexQuery(variables, queryId, path, request => queryAnswered(socket, request), socket.generateMessageTag)
