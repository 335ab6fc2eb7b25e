import { copyFileSync, existsSync, mkdirSync, readdirSync, readFileSync, renameSync } from 'node:fs'
import { mkdir, rm } from 'node:fs/promises'
import { join, resolve } from 'node:path'
import { failureText } from './failure'
import type { Log } from './log'
import { userPart } from './phone-number'

const CREDS_FILE = 'creds.json'

/** What the runtime reads of the saved credentials: whether `registered` and `me` are set, and the linked account. */
export interface SavedCredentials {
  registered: boolean
  me: boolean
  /** Absent until the account's phone has linked this device: an unfinished pairing can't log in. */
  linkedNumber?: string
}

export interface CredentialsFolder {
  readonly path: string
  /** The file names; empty when the folder does not exist. */
  files(): string[]
  /** Returns `undefined` when there is no "creds.json"; throws when it can't be read or parsed. */
  readSaved(): SavedCredentials | undefined
  /** Throws on a read error, which may be transient: on `undefined` the caller would wipe the pairing. */
  linkedNumber(): string | undefined
  /**
   * Empties the folder and removes the legacy one, from which the next start would restore the account. Attempts every
   * removal, then rejects with the first error.
   */
  wipe(): Promise<void>
}

/**
 * Chooses the folder that holds the pairing. Two levels up is the app's private storage, which survives updates. The
 * legacy location is inside the runtime's own folder, which every update replaces.
 */
export const openCredentialsFolder = (runtimeFolder: string): CredentialsFolder => {
  const persistent = resolve(runtimeFolder, '..', '..', 'wa-auth')
  const legacy = resolve(runtimeFolder, 'wa-auth')
  let path = persistent
  try {
    mkdirSync(persistent, { recursive: true })
  } catch {
    path = legacy
    try {
      mkdirSync(legacy, { recursive: true })
    } catch {
      // Starting a session tries again, and reports the error.
    }
  }
  try {
    bringOver(legacy, path)
  } catch {
    // `linkedNumber` tries again and throws, so that a pairing that is briefly unreadable is not wiped.
  }

  const readSaved = (): SavedCredentials | undefined => {
    let text: string
    try {
      text = readFileSync(join(path, CREDS_FILE), 'utf8')
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === 'ENOENT') return undefined
      throw error
    }
    const creds = JSON.parse(text)
    const linkedNumber = creds?.account && creds.me?.id && userPart(creds.me.id)
    return { registered: creds?.registered === true, me: Boolean(creds?.me), linkedNumber }
  }

  return {
    path,
    files: () => (existsSync(path) ? readdirSync(path) : []),
    readSaved,
    linkedNumber() {
      bringOver(legacy, path)
      try {
        return readSaved()?.linkedNumber
      } catch (error) {
        if (error instanceof SyntaxError) return undefined
        throw error
      }
    },
    async wipe() {
      const failures: unknown[] = []
      const note = (error: unknown) => failures.push(error)
      // Credentials first: if the process dies half-way, what is left can't log in.
      for (const place of [legacy, path]) await rm(join(place, CREDS_FILE), { force: true }).catch(note)
      for (const place of [legacy, path]) await rm(place, { recursive: true, force: true }).catch(note)
      await mkdir(path, { recursive: true }).catch(note)
      if (failures.length) throw failures[0]
    },
  }
}

/**
 * Migrates the pairing from the legacy folder, each file by atomic rename. "creds.json" is copied last and marks the
 * migration as complete: repeating it after that would bring back keys that have been consumed since.
 */
const bringOver = (from: string, to: string): void => {
  if (existsSync(join(to, CREDS_FILE)) || !existsSync(join(from, CREDS_FILE))) return
  const present = new Set(readdirSync(to))
  const names = readdirSync(from, { withFileTypes: true })
    .filter(entry => entry.isFile() && !present.has(entry.name) && entry.name !== CREDS_FILE)
    .map(entry => entry.name)
  for (const name of [...names, CREDS_FILE]) {
    const beside = join(to, 'copy.tmp')
    copyFileSync(join(from, name), beside)
    renameSync(beside, join(to, name))
  }
}

/** Logs the folder's contents, for diagnosing why a session did not resume. */
export const logCredentialsFolder = (folder: CredentialsFolder, log: Log): void => {
  try {
    const files = folder.files()
    const named = files.filter(name => name === CREDS_FILE)
    const others = files.length - named.length
    // The other names hold the numbers of guests and contacts
    log('info', `AUTH_DIR files: ${JSON.stringify(named)}${others ? ` and ${others} more` : ''}`)
    if (!named.length) return
    try {
      const saved = folder.readSaved()
      log('info', `creds.registered=${saved?.registered ?? false} me=${saved?.me ?? false}`)
    } catch (error) {
      log('warn', `failed reading creds.json: ${failureText(error)}`)
    }
  } catch (error) {
    log('warn', `AUTH_DIR diagnostic failed: ${failureText(error)}`)
  }
}
