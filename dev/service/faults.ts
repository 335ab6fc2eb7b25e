import type { BinaryNode } from '../../lib/WABinary'

/**
 * What a client sends, by name: "hello" and "finish" of the handshake; a request by its namespace and first child
 * ("encrypt/count", "w:p/ping"); an "ib" with its child ("ib/offline_batch"); anything else by its tag ("message").
 */
export function nameOf({ tag, attrs, content }: BinaryNode): string {
  if (tag !== 'iq' && tag !== 'ib') return tag
  const child = Array.isArray(content) ? content[0]?.tag : undefined
  return [tag === 'ib' ? tag : attrs.xmlns, child].filter(Boolean).join('/') || 'result'
}

/** Chooses by name or by looking at the stanza; handshake messages have none. */
export type Which = string | ((stanza: BinaryNode) => boolean)

export type Fault =
  /** It is answered with an error, and nothing else is done. */
  | { kind: 'refuse'; code: number; text: string }
  /** Its answer never comes. What is `lost` has not even arrived. */
  | { kind: 'silence'; lost: boolean }
  /** The same, because the link breaks. */
  | { kind: 'cut'; lost: boolean }

/** The faults that are in force, the latest first. */
export function createFaults() {
  let inForce: { which: Which; fault: Fault; times: number }[] = []

  return {
    /** Returns the function that lifts it. */
    add(which: Which, fault: Fault, times: number): () => void {
      const entry = { which, fault, times }
      inForce.unshift(entry)
      return () => {
        inForce = inForce.filter(other => other !== entry)
      }
    },
    /** What happens to this message; a fault with a number of times is used up by it. */
    strike(name: string, stanza?: BinaryNode): Fault | undefined {
      const isMeant = (which: Which) => (typeof which === 'string' ? which === name : !!stanza && which(stanza))
      const entry = inForce.find(({ which, times }) => times > 0 && isMeant(which))
      if (entry) entry.times--
      return entry?.fault
    },
  }
}
export type Faults = ReturnType<typeof createFaults>
