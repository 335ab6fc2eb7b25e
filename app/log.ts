import type { Channel } from './channel'

const MAX_LOG_BUFFER = 200

export interface LogEntry {
  level: 'info' | 'warn' | 'error'
  msg: string
  extra?: string
  ts: string
}

export type Log = (level: LogEntry['level'], msg: unknown, extra?: unknown) => void

/** The runtime's own log: keeps the newest entries in a ring buffer, and sends each to the web application. */
export const makeLog = (channel: Channel): { log: Log; entries: () => LogEntry[] } => {
  const ring: LogEntry[] = []

  const log: Log = (level, msg, extra) => {
    const entry: LogEntry = { level, msg: String(msg), ts: new Date().toISOString() }
    if (extra) entry.extra = String(extra)
    ring.push(entry)
    if (ring.length > MAX_LOG_BUFFER) ring.shift()
    channel.send('log', { ...entry })
  }

  return { log, entries: () => [...ring] }
}
