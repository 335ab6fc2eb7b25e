import { setImmediate as yieldToEventLoop } from 'node:timers/promises'
import { proto } from '../../../ZIZidur'
import { StatusError } from '../../Types/status-error'
import { toBase64 } from '../common/base64'
import { aesDecrypt, hmacSign } from '../common/crypto'
import { type MutationKeys, requireAppStateLabels } from '../keys/app-state-primitives'
import { isMissingKeyError, required } from './errors'
import { type HashedRecords, makeLtHashGenerator } from './hash-state'
import { type KeyLookup, keyIdOf, keysToDecode } from './key-lookup'
import { generateMac, type Operation, splitValue } from './macs'

/** One decrypted record, without its operation (SET or REMOVE). */
export interface AppStateMutation {
  syncAction: proto.SyncActionData
  /** The kind of action, then its arguments, such as a JID and a message id. */
  index: string[]
}

/** The latest mutation of each index, by the index's JSON text, in the order of first appearance. */
export type MutationMap = Map<string, AppStateMutation>

export interface DecodedMutations extends HashedRecords {
  /** False when something was skipped: the hash then differs from the other devices'. */
  complete: boolean
}

/** Records decoded and hashed between two yields to the event loop. */
const RECORDS_PER_TURN = 100

/**
 * Decrypts mutations, or the records of a snapshot. One that can't be decrypted is skipped; a missing key, a malformed
 * record or a bad index MAC rejects the whole call.
 */
export async function decodeSyncdMutations(
  mutations: (proto.SyncdMutation | proto.SyncdRecord)[],
  state: HashedRecords,
  getKey: KeyLookup,
  onMutation: (mutation: AppStateMutation) => void,
  validateMacs: boolean,
): Promise<DecodedMutations> {
  requireAppStateLabels()
  const generator = makeLtHashGenerator(state)
  const keysById = new Map<string, MutationKeys>()
  let complete = true

  async function keysOf(record: proto.SyncdRecord): Promise<MutationKeys | undefined> {
    try {
      const keyId = keyIdOf(record)
      const id = toBase64(keyId)
      if (!keysById.has(id)) keysById.set(id, await keysToDecode('mutation', keyId, getKey, { mutations }))
      return keysById.get(id)
    } catch (error) {
      if (isMissingKeyError(error)) throw error
      return undefined
    }
  }

  for (const [position, element] of mutations.entries()) {
    if (position && position % RECORDS_PER_TURN === 0) {
      generator.finish()
      await yieldToEventLoop()
    }
    const { operation, record } = asMutation(element)
    const keys = await keysOf(record)
    const plain = keys && decryptValue(record, operation, keys, validateMacs)
    if (!keys || !plain) {
      complete = false
      continue
    }

    const syncAction = proto.SyncActionData.decode(plain)
    const index = required(syncAction.index, 'index')
    const indexMac = required(record.index?.blob, 'index MAC')
    if (validateMacs && !hmacSign(index, keys.indexKey).equals(indexMac)) {
      throw new StatusError('HMAC index verification failed')
    }
    onMutation({ syncAction, index: JSON.parse(indexTextOf(syncAction)) })
    // A copy: a view would keep the whole snapshot in memory for as long as the state lives
    generator.mix({ indexMac, valueMac: Buffer.from(splitValue(record).valueMac), operation })
  }
  return { ...generator.finish(), complete }
}

export const indexTextOf = ({ index }: proto.SyncActionData): string => Buffer.from(index ?? []).toString()

/** A snapshot's record has no operation, and counts as SET. */
const asMutation = (element: proto.SyncdMutation & proto.SyncdRecord) =>
  element.record
    ? { operation: element.operation, record: element.record }
    : { operation: proto.SyncdMutation.SyncdOperation.SET, record: element }

/** Returns `undefined` if the value MAC is wrong or decryption fails. */
function decryptValue(
  record: proto.SyncdRecord,
  operation: Operation,
  keys: MutationKeys,
  validateMacs: boolean,
): Buffer | undefined {
  const { encrypted, valueMac } = splitValue(record)
  if (validateMacs && !generateMac(operation, encrypted, keyIdOf(record), keys.valueMacKey).equals(valueMac)) {
    return undefined
  }
  try {
    return aesDecrypt(encrypted, keys.valueEncryptionKey)
  } catch {
    return undefined
  }
}
