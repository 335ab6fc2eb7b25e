/*
 * Describes the one object through which connections reach the service's shared state. The imports
 * are type-only and vanish when compiled, so this module loads nothing at run time and adds no
 * import cycle.
 */
import type { BinaryNode } from '../../lib/WABinary'
import type { Accounts, PairingOffers } from './accounts'
import type { AwaitableList } from './awaitable-list'
import type { Connection } from './connection'
import type { Faults } from './faults'
import type { Wire } from './frames'
import type { Groups } from './groups'
import type { MediaFiles } from './media-files'
import type { MediaHosts } from './media-hosts'
import type { Newsletters } from './newsletters'
import type { ServerIdentity } from './noise'

/** The service's state, shared by all connections. */
export interface ServiceState {
  identity: ServerIdentity
  wire: Wire
  faults: Faults
  accounts: Accounts
  groups: Groups
  newsletters: Newsletters
  offers: PairingOffers
  media: MediaHosts
  mediaFiles: MediaFiles
  /** Open connections, the latest last. */
  connections: Set<Connection>
  /**
   * `stanza` may be absent, so a reader must check it first.
   */
  received: AwaitableList<{ name: string; stanza?: BinaryNode }>
  /** Protocol violations by clients. */
  complaints: Error[]
}
