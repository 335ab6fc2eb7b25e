export {
  buildSession,
  decryptMessage,
  decryptPreKeyMessage,
  encryptMessage,
  PREKEY_TYPE,
  type SignalStorage,
} from './cipher'
export { deserializeRecord, joinRecords, type SessionRecord, serializeRecord } from './record'
