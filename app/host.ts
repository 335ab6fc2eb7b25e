import { webcrypto } from 'node:crypto'
import { mkdirSync } from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'
import os from 'node:os'
import { join } from 'node:path'
import type { Channel } from './channel'
import { failureText, stackOf } from './failure'

/** Turns whatever nothing else handles into a "log" event, so that one failure never ends the process. */
export const installCrashGuards = (channel: Channel): void => {
  const report = (msg: string, failure: unknown) => {
    try {
      channel.send('log', { level: 'error', msg, extra: stackOf(failure) ?? failureText(failure) })
    } catch {
      // With the channel gone there is nobody left to tell.
    }
  }
  process.on('uncaughtException', error => report('uncaughtException', error))
  process.on('unhandledRejection', reason => report('unhandledRejection', reason))
}

/** Media is encrypted through temporary files, and the phone's default place for them can't be written. */
export const setupWritableTmpDir = (runtimeFolder: string): void => {
  const folder = join(runtimeFolder, 'tmp')
  try {
    mkdirSync(folder, { recursive: true })
  } catch {
    return
  }
  for (const name of ['TMPDIR', 'TMP', 'TEMP']) process.env[name] = folder
  // Node ignores these variables in a process that it takes for privileged (setuid, setgid, AT_SECURE)
  os.tmpdir = () => folder
  syncBuiltinESMExports()
}

/** The engine derives the pairing key through the process-wide cryptographic interface. */
export const ensureWebCrypto = (): void => {
  if (!globalThis.crypto?.subtle && webcrypto) {
    Object.defineProperty(globalThis, 'crypto', { value: webcrypto, configurable: true, writable: true })
  }
}

/** Some builds of the platform can't make a strict text decoder; there a lenient one takes its place. */
export const ensureTextDecoder = (): void => {
  const Platform = globalThis.TextDecoder
  try {
    new Platform('utf-8', { fatal: true })
    return
  } catch {
    // Fall through to the substitute.
  }
  globalThis.TextDecoder = class {
    readonly fatal = false
    readonly ignoreBOM = false
    readonly #decoder: InstanceType<typeof Platform>

    constructor(label?: string, options: { fatal?: boolean; ignoreBOM?: boolean } = {}) {
      const { fatal: _fatal, ignoreBOM: _ignoreBOM, ...rest } = options
      this.#decoder = new Platform(label, rest)
    }

    get encoding() {
      return this.#decoder.encoding
    }

    decode(...input: Parameters<InstanceType<typeof Platform>['decode']>) {
      return this.#decoder.decode(...input)
    }
  } as typeof TextDecoder
}
