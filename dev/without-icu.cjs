/** Preloaded into the built runtime: takes away what phones lack, whose Node is built without ICU. */
const threads = require('node:worker_threads')

delete globalThis.Intl
delete globalThis.crypto

globalThis.TextDecoder = class extends TextDecoder {
  constructor(label = 'utf-8', options = {}) {
    if (options.fatal) throw new TypeError('"fatal" option is not supported on Node.js compiled without ICU')
    super(label, options)
    if (!/^utf-(8|16le)$/.test(this.encoding)) throw new RangeError(`The "${label}" encoding is not supported`)
  }
}

threads.Worker = class extends threads.Worker {
  constructor(source, options) {
    super(source, { ...options, execArgv: ['--require', __filename] })
  }
}
