/** The built file. The phone shell's channel comes from a module that a setting names; the runtime lives where this lies. */
import { createRequire } from 'node:module'
import { setFlagsFromString } from 'node:v8'
import type { Channel } from './channel'
import { startRuntime } from './main'

// Of the space for new objects next to nothing is in use while the runtime waits for commands. It would grow to 16 MB at
// the first start; kept at its first size, nothing gets noticeably slower
setFlagsFromString('--semi-space-growth-factor=1')
// Before it is cleaned up, the space for old ones may grow by half, not to four times its size: a batch of a thousand
// invitations would take 90 MB for what is no longer in use
setFlagsFromString('--heap-growing-percent=50')

const channelModule = process.env.ZODADEZ_CHANNEL
if (!channelModule) throw new Error("ZODADEZ_CHANNEL must name the module that exports the phone shell's channel")

const { channel } = createRequire(__filename)(channelModule) as { channel: Channel }
startRuntime(channel, __dirname)
