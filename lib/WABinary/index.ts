export * from './generic-utils'
export * from './jid-utils'
export * from './types'
