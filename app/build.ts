/**
 * Builds the phone's single bundle, dist/runtime.cjs, and the licences of what it contains, dist/licenses.txt. The
 * engine is embedded as a string and compiled when the first session starts: parsing it as code would take longer than
 * everything else before "boot".
 */
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path/posix'
import { fileURLToPath } from 'node:url'
import { type BuildOptions, build } from 'esbuild'
import { jpegDecoderWasm, workerSource } from '../lib/Utils/media/picture-worker-files'

const shared: BuildOptions = {
  bundle: true,
  minify: true,
  platform: 'node',
  target: 'node18',
  external: ['sharp'],
  // Else esbuild would turn such a literal into a string, and the check below find none
  supported: { 'regexp-unicode-property-escapes': true },
}

/** The paths of all source files in the bundles: ours, and those in node_modules. */
const bundled = new Set<string>()

async function bundle(options: BuildOptions): Promise<string> {
  const { outputFiles, metafile } = await build({ ...shared, ...options, write: false, metafile: true })
  for (const { inputs } of Object.values(metafile.outputs))
    for (const [file, { bytesInOutput }] of Object.entries(inputs)) if (bytesInOutput) bundled.add(file)
  const { text } = outputFiles[0]!
  // Without ICU, as on phones, one such literal keeps the whole file from loading. In a string the "\" is doubled
  const literal = /(?<!\\)(?:\\\\)*\\p\{.{0,40}/i.exec(text)
  if (literal) throw new Error(`A phone's Node knows no Unicode properties in regular expressions: ${literal[0]}`)
  return text
}

const worker = await bundle({ entryPoints: [fileURLToPath(workerSource)] })

const inlineWorkerFiles = `
  export const workerSource = ${JSON.stringify(worker)}
  export const jpegDecoderWasm = Buffer.from('${Buffer.from(jpegDecoderWasm).toString('base64')}', 'base64')
`

const engine = await bundle({
  // With `require`, esbuild wraps each module in a function. Compiling those one by one lowers peak memory
  stdin: { contents: "module.exports = require('./engine')", resolveDir: import.meta.dirname },
  plugins: [
    {
      name: 'picture worker inlined',
      setup: ({ onLoad }) => onLoad({ filter: /picture-worker-files\.ts$/ }, () => ({ contents: inlineWorkerFiles })),
    },
  ],
})

const compileEngine = `
  const Module = require('node:module')
  const engine = new Module(__filename)
  engine._compile(${JSON.stringify(engine)}, __filename)
  module.exports = engine.exports
`

const runtime = await bundle({
  entryPoints: ['app/entry.ts'],
  // V8 scans the embedded engine 10 ms faster as a plain string
  supported: { ...shared.supported, 'template-literal': false },
  // Node prints the whole line that has thrown an uncaught error
  lineLimit: 500,
  plugins: [
    {
      name: 'engine as text',
      setup({ onResolve, onLoad }) {
        onResolve({ filter: /^\.\/engine$/ }, ({ path }) => ({ path, namespace: 'text' }))
        onLoad({ filter: /./, namespace: 'text' }, () => ({ contents: compileEngine }))
        // Imports of types are gone by now. One value would bundle the engine a second time, as code
        onResolve({ filter: /^\.\.\/lib/ }, () => ({ errors: [{ text: 'Import this value through ./engine' }] }))
      },
    },
  ],
})
mkdirSync('dist', { recursive: true })
writeFileSync('dist/runtime.cjs', runtime)
writeFileSync('dist/licenses.txt', licensesOf(bundled))

/** The name, version and licence of each file's package: most licences ask that their text goes with every copy. */
function licensesOf(files: Iterable<string>): string {
  const packages = new Map<string, Set<string>>()
  for (const file of files) {
    const [folder] = /^.*node_modules\/(?:@[^/]+\/)?[^/]+/.exec(file) ?? []
    if (!folder) continue
    const texts = packages.get(folder) ?? new Set()
    packages.set(folder, texts)
    // Vendored code, such as a codec, has its own licence beside it
    for (let place = dirname(file); place.startsWith(folder); place = dirname(place))
      for (const name of readdirSync(place))
        if (/^(licen[cs]e|copying|notice)/i.test(name)) texts.add(join(place, name))
  }
  return [...packages].sort().map(describePackage).join('\n\n')
}

function describePackage([folder, licenseFiles]: [string, Set<string>]): string {
  const { name, version } = JSON.parse(readFileSync(join(folder, 'package.json'), 'utf8'))
  const readmes = readdirSync(folder).filter(file => /^readme/i.test(file))
  const files = licenseFiles.size ? [...licenseFiles] : readmes.map(file => join(folder, file))
  const texts = files.map(file => readFileSync(file, 'utf8').trim())
  if (!texts.some(text => /copyright|\(c\)/i.test(text)))
    throw new Error(`${name} comes without the text of its licence`)
  return [`${name} ${version}`, '='.repeat(72), ...texts].join('\n\n')
}
