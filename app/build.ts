/**
 * Builds the phone's one file, dist/runtime.cjs. The engine lies in it as text, which is compiled when the first
 * session starts: as code it would take longer to read than all else that comes before "boot".
 */
import { type BuildOptions, build } from 'esbuild'

const options: BuildOptions = { bundle: true, minify: true, platform: 'node', target: 'node20', external: ['sharp'] }

const engine = await build({
  ...options,
  // Behind a `require` each module is compiled by itself, which takes less memory than all of them at once
  stdin: { contents: "module.exports = require('./engine')", resolveDir: import.meta.dirname },
  write: false,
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
