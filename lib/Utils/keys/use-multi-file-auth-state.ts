import { createHash } from 'node:crypto'
import { mkdir, realpath, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { proto } from '../../../ZIZidur'
import type { AuthenticationCreds, AuthState, SignalDataSet, SignalDataTypeMap, SignalKeyType } from '../../Types/auth'
import { inBatches } from '../common/waiting'
import { initAuthCreds } from './auth-utils'
import { BufferJSON } from './buffer-json'
import { changeFiles, readWholeFile } from './whole-files'

export interface MultiFileAuthState {
  state: AuthState
  /** Writes the live credentials, serialised only once the file's lock is held. */
  saveCreds(): Promise<void>
}

/** Keeps a device's whole identity in one folder: "creds.json", and a file for each entry of the key store. */
export async function useMultiFileAuthState(folder: string): Promise<MultiFileAuthState> {
  const found = await stat(folder).catch(() => undefined)
  if (found && !found.isDirectory()) {
    throw new Error(
      `found something that is not a directory at ${folder}, either delete it or specify a different location`,
    )
  }
  if (!found) await mkdir(folder, { recursive: true })

  const place = await realpath(folder)
  const credsPath = join(place, 'creds.json')
  const creds = ((await readJson(credsPath)) as AuthenticationCreds | undefined) || initAuthCreds()

  return {
    state: {
      creds,
      keys: {
        place,
        async get<T extends SignalKeyType>(type: T, ids: string[]) {
          const read = async (id: string) => [id, revive(type, await readJson(join(place, fileNameOf(type, id))))]
          return Object.fromEntries(await inBatches(ids, read)) as Record<string, SignalDataTypeMap[T] | null>
        },
        set: data => writeEntries(place, data),
      },
    },
    saveCreds: () => changeFiles([{ path: credsPath, text: () => toJson(creds), flush: true }]),
  }
}

async function writeEntries(place: string, data: SignalDataSet): Promise<void> {
  const entries = Object.entries(data).flatMap(([type, ofType]) =>
    Object.entries(ofType).map(([id, value]) => ({ path: join(place, fileNameOf(type, id)), value })),
  )
  const written = entries.filter(({ value }) => value).map(({ path, value }) => ({ path, text: () => toJson(value) }))
  const removed = entries.filter(({ value }) => !value).map(({ path }) => path)
  await changeFiles(written, removed)
}

const LONGEST_FILE_NAME = 200

/**
 * Ids can come from a peer. One that is too long or unsafe for a file name is replaced by its hash, after a "~" where
 * other names have "-", so that the two can't collide.
 */
function fileNameOf(type: string, id: string): string {
  const name = `${type}-${id}.json`.replaceAll('/', '__').replaceAll(':', '-')
  // biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is looked for
  if (Buffer.byteLength(name) <= LONGEST_FILE_NAME && !/[\0-\x1f\\]/.test(name)) return name
  return `${type}~${createHash('sha256').update(id, 'utf16le').digest('hex')}.json`
}

/** Top-level bytes skip Buffer's slow `toJSON`. A protobuf message keeps its own, which writes base64 and decimals. */
const toJson = (value: unknown) =>
  JSON.stringify(value instanceof Uint8Array ? BufferJSON.replacer('', value) : value, BufferJSON.replacer)

async function readJson(path: string): Promise<unknown> {
  const text = await readWholeFile(path)
  if (text === undefined) return undefined
  try {
    return JSON.parse(text, BufferJSON.reviver)
  } catch {
    return undefined
  }
}

/** A protobuf message is stored in its own JSON form, so its base64 fields must be turned back into bytes. */
function revive(type: SignalKeyType, value: unknown): unknown {
  if (!value) return null
  return type === 'app-state-sync-key' ? proto.Message.AppStateSyncKeyData.fromObject(value) : value
}
