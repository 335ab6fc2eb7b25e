import { readFileSync } from 'node:fs'
import { rename, unlink, writeFile } from 'node:fs/promises'
import { Semaphore } from 'async-mutex'
import { makeMultiKeyMutex } from '../common/make-mutex'
import { inBatches } from '../common/waiting'

/**
 * Files that are whole or absent, whenever the process dies. What is done to one file is done one at a time, in the
 * order of the calls; over all files a phone's limit on open files is kept at a distance.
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
 * The file's text, or nothing when there is no such file. It is read at once: every message takes some sessions, and to
 * hand such a small file to another thread takes twenty times as long as to read it.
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
  /** Asked for when the file's turn has come. */
  text: () => string
  /** Makes the file outlast a power cut too. */
  flush?: boolean
}

/** Removes nothing before all the new files are on disk: whoever moves an entry never has neither. */
export const changeFiles = (written: FileWrite[], removed: string[] = []): Promise<void> =>
  fileLocks.mutex([...written.map(({ path }) => path), ...removed], async () => {
    await inBatches(written, write => openFiles.runExclusive(() => writeAtomically(write)))
    await inBatches(removed, path => unlink(path).catch(ifMissing(undefined)))
  })

async function writeAtomically({ path, text, flush = false }: FileWrite): Promise<void> {
  const beside = `${path}.tmp`
  await writeFile(beside, text(), { mode: 0o600, flush })
  await rename(beside, path)
}
