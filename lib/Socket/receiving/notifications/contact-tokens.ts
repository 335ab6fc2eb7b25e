import type { ReceivingState } from '../state'

/** The contacts whose tokens are stored, so that expired ones can be found. */
export interface TokenIndex {
  readonly known: Set<string>
}

export const newTokenIndex = (): TokenIndex => ({ known: new Set() })

/**
 * Called once, at the construction of the layer: loads the index, throws away expired tokens when the account goes
 * online, and saves what is new before the socket has ended. Not built yet.
 */
export function keepTokenIndex(_receiving: ReceivingState): void {}

/** Remembers that a token was stored under this address. */
export function trackTcTokenJid(_receiving: ReceivingState, _storageJid: string): void {}
