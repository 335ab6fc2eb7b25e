/**
 * The same schema as static code from `pbjs`: tests compare bytes with it, the benchmark compares speed. Generating it
 * takes a few seconds, so it is cached in `generated/` under a hash of the schema.
 */
import { createHash } from 'node:crypto'
import { existsSync, readdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import pbjs from 'protobufjs-cli/pbjs.js'
import type { proto } from './index'

const here = fileURLToPath(new URL('.', import.meta.url))
const options = '--target static-module --wrap commonjs --no-verify --no-delimited --no-comments --no-beautify'

/** Returns the path of the generated module. */
export async function generateModule(): Promise<string> {
  const files = readdirSync(here).filter(name => name.endsWith('.proto'))
  const hash = createHash('sha256')
  for (const file of files) hash.update(readFileSync(join(here, file)))
  const path = join(here, 'generated', `static-${hash.digest('hex').slice(0, 16)}.cjs`)
  if (!existsSync(path)) {
    const code = await new Promise<string>((resolve, reject) => {
      const args = [...options.split(' '), ...files.map(file => join(here, file))]
      pbjs.main(args, (error, output) => (error ? reject(error) : resolve(output!)))
    })
    writeFileSync(`${path}.${process.pid}`, code)
    renameSync(`${path}.${process.pid}`, path)
  }
  return path
}

export async function loadGeneratedModule(): Promise<typeof proto> {
  const path = await generateModule()
  return createRequire(import.meta.url)(path).proto
}
