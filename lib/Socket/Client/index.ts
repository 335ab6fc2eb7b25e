export * from './types'
export * from './websocket'
