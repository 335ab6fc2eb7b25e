export * from './Protocols'
export * from './request'
export * from './usync-query'
export * from './usync-user'
