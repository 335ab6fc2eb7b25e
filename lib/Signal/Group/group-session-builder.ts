/*
 * Sets up the sender keys that a group cipher later uses. Each operation loads a record, changes
 * that copy and stores it, so two overlapping operations on one name could lose a key.
 */
import type { SenderKeyStore } from './group-cipher'
import * as keyhelper from './keyhelper'
import { SenderKeyDistributionMessage } from './sender-key-distribution-message'
import type { SenderKeyName } from './sender-key-name'
import { SenderKeyRecord } from './sender-key-record'

/** Creates our own sender keys and stores those of others. */
export class GroupSessionBuilder {
  constructor(readonly senderKeyStore: SenderKeyStore) {}

  /** Returns the distribution message for our sender key at its current iteration, creating the key if needed. */
  async create(name: SenderKeyName): Promise<SenderKeyDistributionMessage> {
    const record = (await this.senderKeyStore.loadSenderKey(name)) ?? new SenderKeyRecord()
    // A store may return an empty record as well as undefined. An existing key is reused at its
    // current iteration: after two encryptions the message describes iteration 2, and whoever
    // learns the key from it cannot read messages 0 and 1.
    if (record.isEmpty()) {
      const keyId = keyhelper.generateSenderKeyId()
      record.setSenderKeyState(keyId, 0, keyhelper.generateSenderKey(), keyhelper.generateSenderSigningKey())
      await this.senderKeyStore.storeSenderKey(name, record)
    }
    const state = record.getSenderKeyState()
    if (!state) throw new Error('No session state available')
    const chainKey = state.getSenderChainKey()
    return SenderKeyDistributionMessage.create(
      state.getKeyId(),
      chainKey.getIteration(),
      chainKey.getSeed(),
      state.getSigningKeyPublic(),
    )
  }

  async process(name: SenderKeyName, message: SenderKeyDistributionMessage): Promise<void> {
    const record = (await this.senderKeyStore.loadSenderKey(name)) ?? new SenderKeyRecord()
    // The state gets no private signing key, so it serves for decrypting only.
    record.addSenderKeyState(message.getId(), message.getIteration(), message.getChainKey(), message.getSignatureKey())
    await this.senderKeyStore.storeSenderKey(name, record)
  }
}
