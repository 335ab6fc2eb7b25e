/** The phone shell's channel: named messages with structured payloads, to and from the web application. */
export interface Channel {
  on(name: string, listener: (...values: unknown[]) => void): void
  send(name: string, payload: Record<string, unknown>): void
}
