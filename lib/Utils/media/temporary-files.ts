import { rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { generateMessageIDV2 } from '../common/identifiers'

/** The process's temporary folder, which the background runtime points at its own. */
export const getTmpFilesDirectory = (): string => tmpdir()

/** A path in the temporary folder that is not in use. */
export const temporaryPath = (prefix = ''): string => join(getTmpFilesDirectory(), prefix + generateMessageIDV2())

export async function removeFiles(paths: string[]): Promise<void> {
  await Promise.all(paths.map(path => rm(path, { force: true })))
}
