/** Null is the explicit empty value, which only a global attribute may take. */
export type WAMValue = number | string | boolean | null

export interface WAMEventData {
  /** The event's fields, by name. */
  props: Record<string, WAMValue>
  /** The global attributes written with this event, by name. */
  globals: Record<string, WAMValue>
}

/** The events of one metrics buffer and its header fields. */
export class BinaryInfo {
  protocolVersion = 5
  sequence = 0
  /** One record an event: its catalogue name to its data. */
  events: Record<string, WAMEventData>[] = []
  /** The pieces of the last encoding: the header, then one piece a record. */
  buffer: Uint8Array[] = []

  constructor(options: Partial<BinaryInfo> = {}) {
    Object.assign(this, options)
  }
}
