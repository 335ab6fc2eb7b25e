import { readFileSync } from 'node:fs'
import { rename, unlink, writeFile } from 'node:fs/promises'
import { Semaphore } from 'async-mutex'
import { makeKeyedMutex } from '../common/make-mutex'

/**
 * Files that are whole or absent, whenever the process dies. What is done to one file is done one at a time, in the
 * order of the calls; over all files a phone's limit on open files is kept at a distance.
 */
const MAX_OPEN_FILES = 32
const openFiles = new Semaphore(MAX_OPEN_FILES)
const fileLocks = makeKeyedMutex()

const inTurn = <T>(path: string, work: () => Promise<T>): Promise<T> =>
  fileLocks.mutex(path, () => openFiles.runExclusive(work))

const ifMissing = <T>(result: T) => {
  return (error: NodeJS.ErrnoException): T => {
    if (error.code === 'ENOENT') return result
    throw error
  }
}

/**
 * The file's text, or nothing when there is no such file. It is read at once: every message takes some sessions, and to
 * hand such a small file to another thread takes twenty times as long as to read it.
 */
export const readWholeFile = (path: string): Promise<string | undefined> =>
  fileLocks.mutex(path, () => {
    try {
      return readFileSync(path, 'utf8')
    } catch (error) {
      return ifMissing(undefined)(error as NodeJS.ErrnoException)
    }
  })

/** Takes the text when the file's turn has come. `flush` makes it outlast a power cut too. */
export const writeWholeFile = (path: string, text: () => string, options?: { flush: boolean }): Promise<void> =>
  inTurn(path, async () => {
    const beside = `${path}.tmp`
    await writeFile(beside, text(), { mode: 0o600, ...options })
    await rename(beside, path)
  })

export const removeFile = (path: string): Promise<void> => inTurn(path, () => unlink(path).catch(ifMissing(undefined)))
