/** The phone shell's channel: named messages to and from the web application, each with structured values. */
export interface Channel {
  on(name: string, listener: (...values: unknown[]) => void): void
  send(name: string, payload: Record<string, unknown>): void
}
