/** The phone shell's channel: named messages with structured payloads, to and from the web application. */
export interface Channel {
  on(name: string, listener: (...values: unknown[]) => void): void
  /** May throw or reject while the web application's page is closed. */
  send(name: string, payload: Record<string, unknown>): unknown
}

/** The channel that the shell's module exports. Throws if a function is missing: nobody would hear of the runtime. */
export const channelOf = (module: { channel?: Partial<Channel> }, name: string): Channel => {
  const { on, send } = module.channel ?? {}
  if (typeof on !== 'function' || typeof send !== 'function')
    throw new Error(`${name} exports no "channel" with the functions "on" and "send"`)
  return module.channel as Channel
}

export interface SafeChannel extends Channel {
  /** Never rejects: resolves with whether the shell took the message. */
  send(name: string, payload: Record<string, unknown>): Promise<boolean>
}

/** Drops what can't be sent, so that a closed page never interrupts the runtime's work. */
export const withSafeSend = (shell: Channel): SafeChannel => ({
  on: (name, listener) => shell.on(name, listener),
  async send(name, payload) {
    try {
      await shell.send(name, payload)
      return true
    } catch {
      return false
    }
  },
})
