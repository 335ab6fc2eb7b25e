/** The built file. The phone shell's channel comes from a module that a setting names; the runtime lives where this lies. */
import { createRequire } from 'node:module'
import type { Channel } from './channel'
import { startRuntime } from './main'

const channelModule = process.env.ZODADEZ_CHANNEL
if (!channelModule) throw new Error("ZODADEZ_CHANNEL must name the module that exports the phone shell's channel")

const { channel } = createRequire(__filename)(channelModule) as { channel: Channel }
startRuntime(channel, __dirname)
