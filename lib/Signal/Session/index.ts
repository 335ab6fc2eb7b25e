export {
  buildSession,
  decryptMessage,
  decryptPreKeyMessage,
  encryptMessage,
  PREKEY_TYPE,
  type SignalStorage,
} from './cipher'
export { deserializeRecord, mergeRecords, type SessionRecord, serializeRecord } from './record'
