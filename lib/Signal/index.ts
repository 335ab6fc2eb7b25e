export { makeSignalRepository } from './repository'
