/**
 * Builds the phone's single bundle, dist/runtime.cjs. The engine is embedded as a string and compiled when the first
 * session starts: parsing it as code would take longer than everything else before "boot".
 */
import { fileURLToPath } from 'node:url'
import { type BuildOptions, build } from 'esbuild'
import { jpegDecoderWasm, workerSource } from '../lib/Utils/media/picture-worker-files'

const options: BuildOptions = { bundle: true, minify: true, platform: 'node', target: 'node20', external: ['sharp'] }

const worker = await build({ ...options, entryPoints: [fileURLToPath(workerSource)], write: false })

const inlineWorkerFiles = `
  export const workerSource = ${JSON.stringify(worker.outputFiles[0]!.text)}
  export const jpegDecoderWasm = Buffer.from('${Buffer.from(jpegDecoderWasm).toString('base64')}', 'base64')
`

const engine = await build({
  ...options,
  // With `require`, esbuild wraps each module in a function. Compiling those one by one lowers peak memory
  stdin: { contents: "module.exports = require('./engine')", resolveDir: import.meta.dirname },
  write: false,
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
  engine._compile(${JSON.stringify(engine.outputFiles[0]!.text)}, __filename)
  module.exports = engine.exports
`

await build({
  ...options,
  entryPoints: ['app/entry.ts'],
  outfile: 'dist/runtime.cjs',
  // V8 scans the embedded engine 10 ms faster as a plain string
  supported: { 'template-literal': false },
  plugins: [
    {
      name: 'engine as text',
      setup({ onResolve, onLoad }) {
        onResolve({ filter: /^\.\/engine$/ }, ({ path }) => ({ path, namespace: 'text' }))
        onLoad({ filter: /./, namespace: 'text' }, () => ({ contents: compileEngine }))
      },
    },
  ],
})
