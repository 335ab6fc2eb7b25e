import { EventEmitter, setMaxListeners } from 'node:events'
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { getBinaryNodeChild, getBinaryNodeChildren } from '../lib'
import type { Channel } from './channel'

/** For tests: a fake socket that records its calls and does nothing by itself but ack messages. */
export class ScriptedSocket {
  readonly ev = new EventEmitter()
  readonly ws = new EventEmitter()
  readonly calls: string[] = []
  readonly authState: { creds: Record<string, unknown> }
  user?: { id: string }
  readonly #ending = new AbortController()
  readonly ended = this.#ending.signal
  /** The message ids passed to `sendMessage`, and its upload caches. */
  readonly messageIds: string[] = []
  readonly mediaCaches: unknown[] = []
  /** Overrides by method name, for tests that need a slow or failing call. */
  answers: Record<string, (...args: unknown[]) => unknown> = {}

  constructor(
    readonly config: {
      auth: { creds: Record<string, unknown>; keys: { place?: string; set(data: object): Promise<void> } }
      getMessage(key: { id: string; remoteJid: string }, asker: string[]): Promise<unknown>
    },
  ) {
    this.authState = config.auth
    setMaxListeners(0, this.ended)
  }

  #abort() {
    this.#ending.abort(new Error('Connection Closed'))
  }

  #answer(name: string, args: unknown[], usual?: unknown) {
    this.calls.push([name, ...args].join(' '))
    return Promise.resolve(this.answers[name] ? this.answers[name](...args) : usual)
  }

  async end(error?: Error) {
    await this.#answer('end', [error?.message])
    this.#abort()
  }
  async logout() {
    await this.#answer('logout', [])
    this.#abort()
  }
  requestPairingCode = (phone: string) => this.#answer('requestPairingCode', [phone], 'ABCD1234')
  onWhatsApp = (...phones: string[]) => this.#answer('onWhatsApp', phones, [])
  /** Unless a test overrides the send, the ack comes as early as it can: before the send has returned. */
  async sendMessage(
    jid: string,
    content: unknown,
    options: { messageId: string; fileSha256B64?: string; mediaCache: unknown },
  ) {
    const { messageId: id, fileSha256B64 } = options
    this.messageIds.push(id)
    this.mediaCaches.push(options.mediaCache)
    if (!this.answers.sendMessage) this.ack(id)
    await this.#answer('sendMessage', [id, jid, content, fileSha256B64])
    return { key: { id }, message: content }
  }

  ack(id: string | undefined, error?: string) {
    this.ws.emit('CB:ack,class:message', { tag: 'ack', attrs: { id, class: 'message', error } })
  }
  receipt(id: string | undefined, ...others: (string | undefined)[]) {
    const list = { tag: 'list', attrs: {}, content: others.map(id => ({ tag: 'item', attrs: { id } })) }
    this.ws.emit('CB:receipt', { tag: 'receipt', attrs: { id }, content: [list] })
  }

  update(change: object) {
    this.ev.emit('connection.update', change)
  }
  open(id = '972501234567:1@s.whatsapp.net') {
    this.user = { id }
    this.update({ connection: 'open' })
  }
  /** `data` is set when the service has refused with a stanza. */
  close(code?: number, message = 'gone', data?: object) {
    this.#abort()
    this.update({ connection: 'close', lastDisconnect: { error: Object.assign(new Error(message), { code, data }) } })
  }
}

/** A fake engine, whose sockets are driven by the test. */
export const scriptedEngine = () => {
  const sockets: ScriptedSocket[] = []
  let messages = 0
  return {
    sockets,
    /** Runs before the auth state is loaded, so that a test can delay or fail that. */
    beforeAuth: async () => {},
    /** Runs before the credentials are written. */
    beforeSave: async () => {},
    Browsers: { ubuntu: (name: string) => ['Ubuntu', name, '22.04.4'] },
    DisconnectReason: { restartRequired: 515, loggedOut: 401, timedOut: 408 },
    USER_SERVER_JID: '@s.whatsapp.net',
    generateMessageIDV2: () => `ID${++messages}`,
    getBinaryNodeChild,
    getBinaryNodeChildren,
    statusCodeOf: (error?: { code?: number }) => error?.code,
    fetchLatestZodadezVersion: async () => ({ version: [2, 3000, 1] }),
    orderAddresses: async () => {},
    makeEngineLogger: () => undefined,
    renderQR: async (text: string) => `data:${text}`,
    makeWASocket(config: ScriptedSocket['config']) {
      const socket = new ScriptedSocket(config)
      sockets.push(socket)
      return socket
    },
    async useMultiFileAuthState(folder: string) {
      await this.beforeAuth()
      mkdirSync(folder, { recursive: true })
      const path = join(folder, 'creds.json')
      let creds: Record<string, unknown> = { registered: false }
      try {
        creds = JSON.parse(readFileSync(path, 'utf8'))
      } catch {
        // Nothing saved.
      }
      return {
        state: { creds, keys: { place: folder, set: async () => writeFileSync(join(folder, 'session-1.json'), '{}') } },
        saveCreds: async () => {
          await this.beforeSave()
          writeFileSync(path, JSON.stringify(creds))
        },
      }
    },
  }
}

/** A fake shell channel: `command` issues a command, `sent` records the replies and events that reach the page. */
export const scriptedChannel = () => {
  const listeners = new Map<string, (...values: unknown[]) => void>()
  const sent: { name: string; payload: Record<string, unknown> }[] = []
  /** What `send` does in place of delivering, while the page is closed. */
  const page: { closed?: () => unknown } = {}
  const channel: Channel = {
    on: (name, listener) => listeners.set(name, listener),
    send: (name, payload) => (page.closed ? page.closed() : sent.push({ name, payload })),
  }
  return {
    channel,
    page,
    sent,
    commands: listeners,
    command: (name: string, ...values: unknown[]) => listeners.get(name)?.(...values),
  }
}
