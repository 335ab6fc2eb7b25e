import type { AuthenticationCreds, TransactionalKeyStore } from './auth'
import type { LIDMapping } from './events'

/** A device's key bundle, from which a Signal session can be started. */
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
  /** Like `getLIDForPN`, but from the store only, without a USync query. */
  knownLIDForPN(pn: string): Promise<string | null>
  getLIDsForPNs(pns: string[]): Promise<LIDMapping[] | null>
  getPNForLID(lid: string): Promise<string | null>
  getPNsForLIDs(lids: string[]): Promise<LIDMapping[] | null>
  close(): void
}

/** Asks the service for the LIDs of phone numbers. */
export type PnToLIDFunc = (pns: string[]) => Promise<LIDMapping[] | undefined>

/** What the Signal protocol keeps, beside its sessions with others. */
export interface SignalAuth {
  creds: AuthenticationCreds
  keys: TransactionalKeyStore
}

/** Limits the ratchet steps spent on skipped messages. All `enc` nodes of a stanza share one budget. */
export interface StepBudget {
  /** Called before ratcheting. Rejects if the budget is exceeded, and may yield to the event loop. */
  spend(steps: number): Promise<void>
}

/** The Signal protocol: 1:1 and group encryption, with their sessions and sender keys. */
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
    /** Uses up no key, so that the message can be decrypted again. */
    isPreview?: boolean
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
