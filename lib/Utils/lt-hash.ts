import { subtractThenAdd } from './keys/app-state-primitives'

/** The LT hash over a collection's records, by which a device detects one that was dropped or replayed. */
export const LT_HASH_ANTI_TAMPERING = { subtractThenAdd }
