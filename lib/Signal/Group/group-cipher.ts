import { aesDecryptWithIV, aesEncrypWithIV } from '../../Utils/common/crypto'
import { OLD_COUNTER_ERROR_TEXT } from '../../Utils/incoming/stanza-errors'
import { makeStepBudget } from '../../Utils/keys/step-budget'
import { SenderKeyMessage } from './sender-key-message'
import type { SenderKeyName } from './sender-key-name'
import type { SenderKeyRecord } from './sender-key-record'
import type { SenderKeyState } from './sender-key-state'
import type { SenderMessageKey } from './sender-message-key'

/** Each load returns a fresh record, which the caller may mutate. Operations on one name must not overlap. */
export interface SenderKeyStore {
  loadSenderKey(name: SenderKeyName): Promise<SenderKeyRecord | undefined>
  storeSenderKey(name: SenderKeyName, record: SenderKeyRecord): Promise<void>
}

const MAX_SKIPPED = 2000

/** Encrypts and decrypts with one sender key. The updated record is stored before the result is returned. */
export class GroupCipher {
  constructor(
    readonly senderKeyStore: SenderKeyStore,
    readonly senderKeyName: SenderKeyName,
  ) {}

  async encrypt(plaintext: Uint8Array): Promise<Uint8Array> {
    const record = await this.senderKeyStore.loadSenderKey(this.senderKeyName)
    if (!record) throw new Error('No SenderKeyRecord found for encryption')
    const state = record.getSenderKeyState()
    if (!state) throw new Error('No session to encrypt message')

    const iteration = state.getSenderChainKey().getIteration()
    const messageKey = takeMessageKey(state, iteration)
    const ciphertext = orThrowInvalidMessage(() =>
      aesEncrypWithIV(plaintext, messageKey.getCipherKey(), messageKey.getIv()),
    )
    const message = SenderKeyMessage.create(state.getKeyId(), iteration, ciphertext, state.getSigningKeyPrivate())
    await this.senderKeyStore.storeSenderKey(this.senderKeyName, record)
    return message.serialize()
  }

  async decrypt(serialized: Uint8Array, budget = makeStepBudget()): Promise<Uint8Array> {
    const record = await this.senderKeyStore.loadSenderKey(this.senderKeyName)
    if (!record) throw new Error('No SenderKeyRecord found for decryption')
    const message = new SenderKeyMessage(serialized)
    const state = record.getSenderKeyState(message.getKeyId())
    if (!state) throw new Error('No session found to decrypt message')

    message.verifySignature(state.getSigningKeyPublic())
    const current = state.getSenderChainKey().getIteration()
    const iteration = message.getIteration() ?? current
    if (iteration - current > MAX_SKIPPED) throw new Error('Over 2000 messages into the future!')
    // Charged twice: each step also stores a skipped key in a JSON row, which costs as much again to write and read
    if (iteration > current) await budget.spend(2 * (iteration - current))

    const messageKey = takeMessageKey(state, iteration)
    const plaintext = orThrowInvalidMessage(() =>
      aesDecryptWithIV(message.getCipherText()!, messageKey.getCipherKey(), messageKey.getIv()),
    )
    record.trimMessageKeys()
    await this.senderKeyStore.storeSenderKey(this.senderKeyName, record)
    return plaintext
  }
}

/** Consumes the message key for `iteration`, ratcheting forward if needed. Skipped keys are kept in the state. */
function takeMessageKey(state: SenderKeyState, iteration: number): SenderMessageKey {
  let chainKey = state.getSenderChainKey()
  const current = chainKey.getIteration()
  if (current > iteration) {
    const skipped = state.removeSenderMessageKey(iteration)
    if (!skipped) throw new Error(`${OLD_COUNTER_ERROR_TEXT}: ${current}, ${iteration}`)
    return skipped
  }

  for (; chainKey.getIteration() < iteration; chainKey = chainKey.getNext()) {
    state.addSenderMessageKey(chainKey.getSenderMessageKey())
  }
  state.setSenderChainKey(chainKey.getNext())
  return chainKey.getSenderMessageKey()
}

function orThrowInvalidMessage(work: () => Uint8Array): Uint8Array {
  try {
    return work()
  } catch {
    throw new Error('InvalidMessageException')
  }
}
