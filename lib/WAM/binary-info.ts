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
  /** Each entry has a single key: the event's name in `WEB_EVENTS`. */
  events: Record<string, WAMEventData>[] = []
  /** The chunks of the last encoding: the header, then one per record. */
  buffer: Uint8Array[] = []

  constructor(options: Partial<BinaryInfo> = {}) {
    Object.assign(this, options)
  }
}
