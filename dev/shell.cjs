/**
 * Stands in for the phone shell on a developer's machine: the channel is the terminal. A line in is a command, a line
 * out is a reply or event, both in the form {"name":"sendText","payload":{…}}.
 */
const { createInterface } = require('node:readline')

const listeners = new Map()

exports.channel = {
  on(name, listener) {
    listeners.set(name, listener)
  },
  send(name, payload) {
    process.stdout.write(`${JSON.stringify({ name, payload })}\n`)
  },
}

createInterface({ input: process.stdin })
  .on('line', line => {
    if (!line.trim()) return
    try {
      const { name, payload } = JSON.parse(line)
      const listener = listeners.get(name)
      if (!listener) throw new Error(`no such command: ${name}`)
      listener(...(payload === undefined ? [] : [payload]))
    } catch (error) {
      process.stderr.write(`${error.message}\n`)
    }
  })
  .on('close', () => process.exit())
