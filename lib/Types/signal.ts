import type { LIDMapping } from './events'

/** What a device publishes so that others can write to it while it is away. */
export interface E2ESession {
  registrationId: number
  /** 33 bytes. */
  identityKey: Uint8Array
  signedPreKey: { keyId: number; publicKey: Uint8Array; signature: Uint8Array }
  preKey?: { keyId: number; publicKey: Uint8Array }
}

export interface LIDMappingStore {
  storeLIDPNMappings(pairs: LIDMapping[]): Promise<void>
  getLIDForPN(pn: string): Promise<string | null>
  /** The same from what is stored, without asking the service. */
  knownLIDForPN(pn: string): Promise<string | null>
  getLIDsForPNs(pns: string[]): Promise<LIDMapping[] | null>
  getPNForLID(lid: string): Promise<string | null>
  getPNsForLIDs(lids: string[]): Promise<LIDMapping[] | null>
  close(): void
}

/** The chain steps that decryption may take over skipped messages. All parts of a stanza share one. */
export interface StepBudget {
  /** Called before the steps are taken. Fails when they are more than is left, and may yield to the event loop. */
  spend(steps: number): Promise<void>
}

/** Encrypts and decrypts, 1:1 and for groups, and keeps the sessions that this takes. */
export interface SignalRepository {
  decryptGroupMessage(options: {
    group: string
    authorJid: string
    msg: Uint8Array
    budget?: StepBudget
  }): Promise<Uint8Array>
  processSenderKeyDistributionMessage(options: {
    item: { groupId?: string | null; axolotlSenderKeyDistributionMessage?: Uint8Array | null }
    authorJid: string
  }): Promise<void>
  decryptMessage(options: {
    jid: string
    type: 'pkmsg' | 'msg'
    ciphertext: Uint8Array
    budget?: StepBudget
  }): Promise<Uint8Array>
  encryptMessage(options: { jid: string; data: Uint8Array }): Promise<{ type: 'pkmsg' | 'msg'; ciphertext: Uint8Array }>
  encryptGroupMessage(options: {
    group: string
    meId: string
    data: Uint8Array
  }): Promise<{ ciphertext: Uint8Array; senderKeyDistributionMessage: Uint8Array }>
  getSenderKeyDistributionMessage(options: { group: string; meId: string }): Promise<Uint8Array>
  hasSenderKey(options: { group: string; meId: string }): Promise<boolean>
  getSessionInfo(jid: string): Promise<{ baseKey: Uint8Array; registrationId: number } | null>
  injectE2ESession(options: { jid: string; session: E2ESession }): Promise<void>
  jidToSignalProtocolAddress(jid: string): string
  lidMapping: LIDMappingStore
  validateSession(jid: string): Promise<{ exists: boolean; reason?: string }>
  deleteSession(jids: string[]): Promise<void>
  migrateSession(fromJid: string, toJid: string): Promise<{ migrated: number; skipped: number; total: number }>
  close(): void
}
