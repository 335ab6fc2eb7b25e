import type { Field } from './table'
import type { Reader, Writer } from './wire'

/** A message as the codec sees it: its fields by name. */
export type Fields = Record<string, unknown>

/** How `toObject` represents longs, enums and bytes, and whether it includes unset fields. */
export interface ConversionOptions {
  longs?: typeof String | typeof Number
  enums?: typeof String
  bytes?: typeof String | typeof Array
  /** Includes empty repeated and map fields, and the defaults of unlabelled fields. */
  defaults?: boolean
  arrays?: boolean
  objects?: boolean
  /** Includes the oneof accessors (`_name` for an optional field), each with the name of the field that is set. */
  oneofs?: boolean
  /** Represents NaN and the infinities as strings. */
  json?: boolean
}

/** The codec of one message type. `depth` is the number of enclosing messages. */
export interface Operations {
  encode(message: Fields, writer: Writer, depth: number): Writer
  decode(reader: Reader, end: number, depth: number): Fields
  fromObject(object: Fields, depth: number): Fields
  toObject(message: Fields, options: ConversionOptions, depth: number): Fields
}

export type MessageClass = new () => Fields

/** A message type as other types reference it. The indirection lets mutually recursive types be built lazily. */
export interface MessageType extends Operations {
  path: string
  fields: Field[]
  readonly messageClass: MessageClass
}

/** An enum's numbers by name, plus a non-enumerable reverse mapping. */
export type EnumTable = { [name: string]: number } & { [number: number]: string }

/** Resolves the type names of fields. */
export interface Schema {
  message(path: string): MessageType | undefined
  /** The synthetic key/value message of a map field. */
  entry(map: Field): MessageType
  enum(path: string): EnumTable
}

/** Deeper nesting would let a peer overflow the stack. */
const depthLimit = 100

export function checkDepth(depth: number): void {
  if (depth > depthLimit) throw new Error(`records nest deeper than ${depthLimit} levels`)
}
