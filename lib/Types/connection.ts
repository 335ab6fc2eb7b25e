/** Status codes with which a session ends. `connectionLost` and `timedOut` share one. */
export const DisconnectReason = {
  connectionClosed: 428,
  connectionLost: 408,
  connectionReplaced: 440,
  timedOut: 408,
  loggedOut: 401,
  badSession: 500,
  restartRequired: 515,
  multideviceMismatch: 411,
  forbidden: 403,
  unavailableService: 503,
} as const

/**
 * How a restriction on messaging new contacts is enforced. A query may return other values, as the server sent them.
 */
export const ReachoutTimelockEnforcementType = { DEFAULT: 'DEFAULT' } as const
export type ReachoutTimelockEnforcementType = string

export interface ReachoutTimelock {
  isActive: boolean
  timeEnforcementEnds?: Date
  enforcementType?: ReachoutTimelockEnforcementType
}

/** Only the fields that changed. */
export interface ConnectionUpdate {
  connection?: 'connecting' | 'open' | 'close'
  lastDisconnect?: { error: Error | undefined; date: Date }
  qr?: string
  isNewLogin?: boolean
  receivedPendingNotifications?: boolean
  isOnline?: boolean
  reachoutTimeLock?: ReachoutTimelock
}
