export * from './binary-info'
export * from './constants'
export * from './encode'
