import type { Field } from './table'
import type { Reader, Writer } from './wire'

/** A record under the eyes of the codec: its fields by name. */
export type Fields = Record<string, unknown>

/** How `toObject` gives values that JSON has no form for, and whether it adds what is unset. */
export interface ConversionOptions {
  longs?: typeof String | typeof Number
  enums?: typeof String
  bytes?: typeof String | typeof Array
  /** Adds empty lists and maps, and unlabelled fields with their defaults. */
  defaults?: boolean
  arrays?: boolean
  objects?: boolean
  /** Adds, behind each set field, the name under which it announces itself. */
  oneofs?: boolean
  /** Gives NaN and the infinities as text. */
  json?: boolean
}

/** One message type's own work. `depth` counts the records around this one. */
export interface Operations {
  encode(record: Fields, writer: Writer, depth: number): Writer
  decode(reader: Reader, end: number, depth: number): Fields
  fromObject(object: Fields, depth: number): Fields
  toObject(record: Fields, options: ConversionOptions, depth: number): Fields
}

export type RecordClass = new () => Fields

/** A message type as other types see it, so that types which contain each other in circles can be made one by one. */
export interface MessageType extends Operations {
  path: string
  fields: Field[]
  readonly record: RecordClass
}

/** An enum's numbers by name and, not listed among its keys, its names by number. */
export type EnumTable = { [name: string]: number } & { [number: number]: string }

/** Finds what a field's type names. */
export interface Schema {
  message(path: string): MessageType | undefined
  /** The record that carries one entry of a map. */
  entry(map: Field): MessageType
  enum(path: string): EnumTable
}

/** Deeper nesting would let a peer overflow the stack. */
const depthLimit = 100

export function checkDepth(depth: number): void {
  if (depth > depthLimit) throw new Error(`records nest deeper than ${depthLimit} levels`)
}
