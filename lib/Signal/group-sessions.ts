import type { TransactionalKeyStore } from '../Types/auth'
import type { SignalRepository } from '../Types/signal'
import { isJidBroadcast, isJidGroup } from '../WABinary/jid-utils'
import { protocolAddressOf } from './address'
import {
  GroupCipher,
  GroupSessionBuilder,
  SenderKeyDistributionMessage,
  SenderKeyName,
  SenderKeyRecord,
  type SenderKeyStore,
} from './Group'
import { readRow } from './storage'

type GroupSessions = Pick<
  SignalRepository,
  | 'decryptGroupMessage'
  | 'processSenderKeyDistributionMessage'
  | 'encryptGroupMessage'
  | 'getSenderKeyDistributionMessage'
  | 'hasSenderKey'
>

const LONGEST_GROUP_ID = 64

/** Both keys are stored as received, so their lengths are checked. The signing key may lack its type byte. */
const hasKeyLengths = ({ chainKey, signatureKey }: SenderKeyDistributionMessage): boolean =>
  chainKey?.length === 32 && (signatureKey?.length === 32 || signatureKey?.length === 33)

/**
 * Group and status messages are encrypted once, with the sending device's sender key for that chat, which is
 * distributed beforehand. Sender keys are stored under the JID that the caller passes; a PN is not mapped to its LID.
 */
export function makeGroupSessions(keys: TransactionalKeyStore): GroupSessions {
  const store: SenderKeyStore = {
    async loadSenderKey(name) {
      const row = await readRow(keys, 'sender-key', name.serialize())
      return row ? SenderKeyRecord.deserialize(row) : new SenderKeyRecord()
    },
    storeSenderKey: (name, record) =>
      keys.set({ 'sender-key': { [name.serialize()]: Buffer.from(JSON.stringify(record.serialize())) } }),
  }
  const builder = new GroupSessionBuilder(store)
  const withSenderKey = <T>(group: string, jid: string, work: (name: SenderKeyName) => Promise<T>): Promise<T> => {
    const name = new SenderKeyName(group, protocolAddressOf(jid))
    return keys.withRowLock('sender-key', name.serialize(), () => work(name))
  }

  return {
    decryptGroupMessage: ({ group, authorJid, msg, budget }) =>
      withSenderKey(group, authorJid, name => new GroupCipher(store, name).decrypt(msg, budget)),

    async processSenderKeyDistributionMessage({ item, authorJid }) {
      const { groupId, axolotlSenderKeyDistributionMessage: bytes } = item
      if (!groupId) throw new Error('Group ID is required for sender key distribution message')
      // The id is untrusted, and becomes part of a key store row's id.
      if (groupId.length > LONGEST_GROUP_ID || !(isJidGroup(groupId) || isJidBroadcast(groupId))) {
        throw new Error('Invalid group ID in sender key distribution message')
      }
      if (!bytes) throw new Error('Sender key distribution message without a key')
      const message = new SenderKeyDistributionMessage(bytes)
      if (!hasKeyLengths(message)) throw new Error('Invalid key length in sender key distribution message')
      await withSenderKey(groupId, authorJid, name => builder.process(name, message))
    },

    encryptGroupMessage: ({ group, meId, data }) =>
      withSenderKey(group, meId, async name => {
        // Before encrypting, so that the distributed chain key decrypts this message too.
        const distribution = await builder.create(name)
        const ciphertext = await new GroupCipher(store, name).encrypt(data)
        return { ciphertext, senderKeyDistributionMessage: distribution.serialize() }
      }),

    getSenderKeyDistributionMessage: ({ group, meId }) =>
      withSenderKey(group, meId, async name => (await builder.create(name)).serialize()),

    async hasSenderKey({ group, meId }) {
      const name = new SenderKeyName(group, protocolAddressOf(meId))
      return Boolean(await readRow(keys, 'sender-key', name.serialize()))
    },
  }
}
