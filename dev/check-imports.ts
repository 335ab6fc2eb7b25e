/** Part of `npm run check`: in shipped code, imports run downwards only. The linter checks for import cycles. */
import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { sep } from 'node:path'
import { dirname, join } from 'node:path/posix'

/** Lowest first. A file's room is its longest matching path; it may import from that room and the earlier ones. */
const ROOMS = [
  'ZIZidur',
  'lib/Defaults',
  'lib/Types',
  'lib/WABinary',
  'lib/WAUSync',
  'lib/WAM',
  'lib/Utils/common',
  'lib/Utils/keys',
  'lib/Utils/connection',
  'lib/Utils/records',
  'lib/Utils/media',
  'lib/Utils/preview',
  'lib/Utils/reporting-utils',
  'lib/Utils/outgoing',
  'lib/Utils/incoming',
  'lib/Utils/processing',
  'lib/Utils/lt-hash',
  'lib/Utils/sync-action-utils',
  'lib/Utils/chat-utils',
  'lib/Utils',
  'lib/Signal',
  'lib/Socket/Client',
  'lib/Socket',
  'lib/Socket/core',
  'lib/Socket/chats',
  'lib/Socket/groups',
  'lib/Socket/newsletters',
  'lib/Socket/sending',
  'lib/Socket/receiving',
  'lib/Socket/business',
  'lib/Socket/communities',
  'lib/Defaults/config',
  'lib/Socket/index',
  'lib/index',
  'app',
]

/**
 * The slash added to both sides makes a room match whole path segments only: "lib/Utils/media-x"
 * is in "lib/Utils", not in "lib/Utils/media". The sort works on the filtered copy, so the order
 * of ROOMS, which `objection` relies on, stays intact.
 */
const roomOf = (module: string): string | undefined =>
  ROOMS.filter(room => `${module}/`.startsWith(`${room}/`)).sort((a, b) => b.length - a.length)[0]

/**
 * Returns the reason against an import, or undefined if it is allowed. For example,
 * "lib/Utils/common" (index 6) may not import from "lib/Utils/media" (index 10), but the reverse
 * passes.
 */
function objection(importer: string, imported: string): string | undefined {
  const [from, to] = [roomOf(importer), roomOf(imported)]
  if (!from || !to) return 'one of them stands in no room'
  if (ROOMS.indexOf(to) > ROOMS.indexOf(from)) return `${to} stands above ${from}`
  if (from === 'app' && to !== 'app' && to !== 'lib/index') return 'the app reaches the engine through lib/index only'
  return undefined
}

const shippedModules = ['ZIZidur', 'lib', 'app']
  .flatMap(folder => readdirSync(folder, { recursive: true, encoding: 'utf8' }).map(name => join(folder, name)))
  .map(file => file.replaceAll(sep, '/'))
  .filter(file => file.endsWith('.ts') && !/\.test\.ts$|\/test-[^/]*$|\/build\.ts$|\/generated\//.test(file))
  .map(file => file.slice(0, -'.ts'.length))

/**
 * Only relative paths in single quotes count, so packages and Node modules are ignored. A folder
 * resolves to its index: "../lib" imported from "app/x" becomes "lib/index", the one engine room
 * open to the app.
 */
const importsOf = (module: string): string[] =>
  [...readFileSync(`${module}.ts`, 'utf8').matchAll(/(?:from |import |import\()'(\.[^']*)'/g)]
    .map(([, path]) => join(dirname(module), path!))
    .map(path => (existsSync(join(path, 'index.ts')) ? join(path, 'index') : path))

for (const importer of shippedModules) {
  for (const imported of importsOf(importer)) {
    const reason = objection(importer, imported)
    if (!reason) continue
    console.error(`${importer}.ts may not import ${imported}: ${reason}`)
    // Sets the exit code without exiting, so that one run lists every forbidden import.
    process.exitCode = 1
  }
}
