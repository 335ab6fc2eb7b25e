import { subtractThenAdd } from './keys/app-state-primitives'

/** The running hash of a collection's records, by which a device notices one that was dropped or replayed. */
export const LT_HASH_ANTI_TAMPERING = { subtractThenAdd }
