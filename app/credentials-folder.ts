import { copyFileSync, existsSync, mkdirSync, readdirSync, readFileSync, renameSync } from 'node:fs'
import { mkdir, rm } from 'node:fs/promises'
import { join, resolve } from 'node:path'
import { failureText } from './failure'
import type { Log } from './log'

const CREDS_FILE = 'creds.json'

/** What the saved credentials say of themselves; the rest is the engine's business. */
export interface SavedCredentials {
  registered: boolean
  me: boolean
}

export interface CredentialsFolder {
  readonly path: string
  /** Names of the files, none when there is no folder. */
  files(): string[]
  /** Nothing when there is no "creds.json"; fails when it can't be read or parsed. */
  readSaved(): SavedCredentials | undefined
  /** Whether a session can resume. A passing read error is a failure, not a "no": the next step would wipe a pairing. */
  canResume(): boolean
  /**
   * Empties the folder, and the older place with it, or the next start would bring the account back. Tries every
   * removal, and then fails with the first failure.
   */
  wipe(): Promise<void>
}

/**
 * Chooses the folder that holds the pairing. Two levels up lies the app's private storage, which survives updates;
 * the runtime's own folder, where older versions kept it, is replaced by each of them.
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
      // The session start tries again and reports its failure.
    }
  }
  try {
    bringOver(legacy, path)
  } catch {
    // So does it here: a pairing that is out of reach for the moment must not be taken for none, and wiped.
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
    return { registered: creds?.registered === true, me: Boolean(creds?.me) }
  }

  return {
    path,
    files: () => (existsSync(path) ? readdirSync(path) : []),
    readSaved,
    canResume() {
      bringOver(legacy, path)
      try {
        const saved = readSaved()
        return saved !== undefined && (saved.registered || saved.me)
      } catch (error) {
        if (error instanceof SyntaxError) return false
        throw error
      }
    },
    async wipe() {
      const failures: unknown[] = []
      const note = (error: unknown) => failures.push(error)
      // The credentials go first: should the process die half-way, what is left can't log in.
      for (const place of [legacy, path]) await rm(join(place, CREDS_FILE), { force: true }).catch(note)
      for (const place of [legacy, path]) await rm(place, { recursive: true, force: true }).catch(note)
      await mkdir(path, { recursive: true }).catch(note)
      if (failures.length) throw failures[0]
    },
  }
}

/**
 * Brings over the pairing that an older version left. "creds.json" comes last and marks the copy as complete: once it is
 * there, the old files stay out, or keys that have been used up since would come back.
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

/** Tells in the log what the folder holds, for whoever has to find out why a session did not resume. */
export const logCredentialsFolder = (folder: CredentialsFolder, log: Log): void => {
  try {
    const files = folder.files()
    log('info', `AUTH_DIR files: ${JSON.stringify(files)}`)
    if (!files.includes(CREDS_FILE)) return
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
