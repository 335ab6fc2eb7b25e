import { webcrypto } from 'node:crypto'
import { existsSync, mkdirSync, rmSync } from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'
import os from 'node:os'
import { join } from 'node:path'
import type { Channel } from './channel'
import { failureText, stackOf } from './failure'

const SAME_ERROR_INTERVAL_MS = 1000

/** Reports uncaught exceptions and unhandled rejections as "log" events, so that they never end the process. */
export const installCrashGuards = (channel: Channel): void => {
  /**
   * The errors of the last second. When the app has ended, a write fails only after `send` has returned. That is an
   * uncaught exception too, and reporting it would cause the next.
   */
  const recent = new Set<string>()
  const report = (msg: string, failure: unknown) => {
    const extra = stackOf(failure) ?? failureText(failure)
    if (recent.has(extra)) return
    recent.add(extra)
    setTimeout(() => recent.delete(extra), SAME_ERROR_INTERVAL_MS)
    channel.send('log', { level: 'error', msg, extra })
  }
  process.on('uncaughtException', error => report('uncaughtException', error))
  process.on('unhandledRejection', reason => report('unhandledRejection', reason))
}

/**
 * Media is encrypted through temporary files, and the phone's default temp directory is not writable. What a killed
 * process has left in the runtime's own is removed.
 */
export const setupWritableTmpDir = (runtimeFolder: string): void => {
  const folder = join(runtimeFolder, 'tmp')
  try {
    rmSync(folder, { recursive: true, force: true })
  } catch {
    // What can't be removed is not in the way.
  }
  try {
    mkdirSync(folder, { recursive: true })
  } catch {
    return
  }
  for (const name of ['TMPDIR', 'TMP', 'TEMP']) process.env[name] = folder
  // Node ignores these variables in a process that it considers privileged (setuid, setgid, AT_SECURE)
  os.tmpdir = () => {
    // An update may replace the runtime's folder while it runs. Not `recursive`, which could get in the update's way
    if (!existsSync(folder)) mkdirSync(folder)
    return folder
  }
  syncBuiltinESMExports()
}

/**
 * Polyfills `globalThis.crypto` on Node builds that lack it. The engine itself uses `node:crypto`, but `@noble/curves`
 * takes the randomness for scalar blinding from the global, and signs unblinded without it.
 */
export const ensureWebCrypto = (): void => {
  const { crypto } = globalThis as { crypto?: typeof webcrypto }
  if (!crypto?.subtle && webcrypto) {
    Object.defineProperty(globalThis, 'crypto', { value: webcrypto, configurable: true, writable: true })
  }
}

/** On some Node builds `TextDecoder` throws for `fatal: true`; there it is replaced by one that ignores its options. */
export const ensureTextDecoder = (): void => {
  const Platform = globalThis.TextDecoder
  try {
    new Platform('utf-8', { fatal: true })
  } catch {
    globalThis.TextDecoder = class extends Platform {
      constructor(label?: string) {
        super(label)
      }
    }
  }
}
