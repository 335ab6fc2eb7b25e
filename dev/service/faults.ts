import type { BinaryNode } from '../../lib/WABinary'

/**
 * Names what a client sends: an IQ by its namespace and first child ("encrypt/count", "w:p/ping"), an "ib" by its child
 * ("ib/offline_batch"), any other stanza by its tag ("message"). Handshake messages are "hello" and "finish".
 */
export function nameOf({ tag, attrs, content }: BinaryNode): string {
  if (tag !== 'iq' && tag !== 'ib') return tag
  const child = Array.isArray(content) ? content[0]?.tag : undefined
  return [tag === 'ib' ? tag : attrs.xmlns, child].filter(Boolean).join('/') || 'result'
}

/** Matches by name or by predicate. Handshake messages are no stanzas, so they match by name only. */
export type StanzaMatch = string | ((stanza: BinaryNode) => boolean)

export type Fault =
  /** The stanza gets an error reply and is not processed. */
  | { kind: 'refuse'; code: number; text: string }
  /** No reply is sent. With `lost` the stanza is not processed either. */
  | { kind: 'silence'; lost: boolean }
  /** Like "silence", and the connection is dropped. */
  | { kind: 'cut'; lost: boolean }

/** The active faults. The latest one that matches wins. */
export function createFaults() {
  let active: { which: StanzaMatch; fault: Fault; times: number }[] = []

  return {
    /** Returns a function that removes the fault. */
    add(which: StanzaMatch, fault: Fault, times: number): () => void {
      const entry = { which, fault, times }
      active.unshift(entry)
      return () => {
        active = active.filter(other => other !== entry)
      }
    },
    /** Returns the fault for this message, if any, and counts it against the fault's `times`. */
    take(name: string, stanza?: BinaryNode): Fault | undefined {
      const matches = (which: StanzaMatch) => (typeof which === 'string' ? which === name : !!stanza && which(stanza))
      const entry = active.find(({ which, times }) => times > 0 && matches(which))
      if (entry) entry.times--
      return entry?.fault
    },
  }
}
export type Faults = ReturnType<typeof createFaults>
