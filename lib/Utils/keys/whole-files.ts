import { readFileSync } from 'node:fs'
import { open, rename, unlink } from 'node:fs/promises'
import { Semaphore } from 'async-mutex'
import { makeMultiKeyMutex } from '../common/make-mutex'
import { inBatches } from '../common/waiting'

/**
 * Files are written by atomic rename, so a crash leaves none half-written. Operations on one file run in call order,
 * and the number of open files stays well below a phone's descriptor limit.
 */
const MAX_OPEN_FILES = 32
const openFiles = new Semaphore(MAX_OPEN_FILES)
const fileLocks = makeMultiKeyMutex()

const ifMissing = <T>(result: T) => {
  return (error: NodeJS.ErrnoException): T => {
    if (error.code === 'ENOENT') return result
    throw error
  }
}

/**
 * The file's text, or `undefined` on ENOENT. The read is synchronous: every message reads several sessions, and for
 * such small files the thread pool takes twenty times as long as the read itself.
 */
export const readWholeFile = (path: string): Promise<string | undefined> =>
  fileLocks.mutex([path], () => {
    try {
      return readFileSync(path, 'utf8')
    } catch (error) {
      return ifMissing(undefined)(error as NodeJS.ErrnoException)
    }
  })

export interface FileWrite {
  path: string
  /** Called once the file's lock is held. */
  text: () => string
  /** Calls fsync before the rename, against a power cut. */
  flush?: boolean
}

/** Deletes only after all writes have succeeded, so that an entry that is being moved is never lost. */
export const changeFiles = (written: FileWrite[], removed: string[] = []): Promise<void> =>
  fileLocks.mutex([...written.map(({ path }) => path), ...removed], async () => {
    await inBatches(written, write => openFiles.runExclusive(() => writeAtomically(write)))
    await inBatches(removed, path => unlink(path).catch(ifMissing(undefined)))
  })

async function writeAtomically({ path, text, flush = false }: FileWrite): Promise<void> {
  const temporaryPath = `${path}.tmp`
  try {
    const file = await open(temporaryPath, 'w', 0o600)
    try {
      await file.writeFile(text())
      if (flush) await file.sync()
    } finally {
      await file.close()
    }
    await rename(temporaryPath, path)
  } catch (error) {
    // Left behind, it would take the last of a full storage
    await unlink(temporaryPath).catch(() => {})
    throw error
  }
}
