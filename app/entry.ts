/** The bundle's entry point. Loads the phone shell's channel from the module that ZODADEZ_CHANNEL names. */
import { createRequire } from 'node:module'
import { setFlagsFromString } from 'node:v8'
import { channelOf } from './channel'
import { startRuntime } from './main'

// Keep V8's young generation at its initial size. It would grow to 16 MB at the first session start and then stay
// almost empty while the runtime is idle; nothing gets noticeably slower
const keepYoungGenerationSmall = () => setFlagsFromString('--semi-space-growth-factor=1')
keepYoungGenerationSmall()
// V8 resets this flag whenever it sets up a heap, as it does for each picture worker
process.on('worker', worker => worker.once('online', keepYoungGenerationSmall))
// Let the old generation grow by 50% between major GCs, not to four times its size: a batch of a thousand invitations
// would hold 90 MB of garbage
setFlagsFromString('--heap-growing-percent=50')

const channelModule = process.env.ZODADEZ_CHANNEL
if (!channelModule) throw new Error("ZODADEZ_CHANNEL must name the module that exports the phone shell's channel")

const channel = channelOf(createRequire(__filename)(channelModule), channelModule)

// A second runtime on the same channel would carry out each order once more
const running = Symbol.for('invitation runtime')
if (running in globalThis) throw new Error('The runtime has been loaded in this process already')
Object.assign(globalThis, { [running]: true })
startRuntime(channel, __dirname)
