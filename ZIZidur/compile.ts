/*
 * Turns the field list of a message type into the source of its decode and encode functions and
 * compiles it. Both generators map each field to one statement, which calls a scalar function, the
 * operation of an inner type or a helper for packed numbers, all handed in by name through the
 * scope. Reader or writer, and the nesting depth, are passed down from message to message. A
 * function works directly on the given reader or writer and leaves it just behind its own message,
 * which the caller relies on.
 */
import { checkDepth, type MessageType, type Operations, type Schema } from './message'
import type { Field } from './table'
import { type Reader, type Scalar, scalars, truncatedError, type Writer } from './wire'

/** The free variables of generated code. */
type Scope = Record<string, unknown>

/**
 * Each operation is one straight-line function per message type, generated on first use. The source holds only the
 * schema's own names and numbers; everything else is passed in through the scope.
 */
export const compile = (scope: Scope, source: string) =>
  new Function(...Object.keys(scope), `return ${source}`)(...Object.values(scope))

/** An unset unlabelled field inherits its default from the prototype, so its presence takes an own-property check. */
export const isSet = (message: string, { name, label }: Field) =>
  `${message}.${name} != null${label ? '' : ` && Object.hasOwn(${message}, '${name}')`}`

export const isMap = ({ label }: Field) => label.startsWith('@')

/** The message types of the fields, keyed by their variable names. On the wire a map is a repeated entry message. */
function innerTypes(fields: Field[], schema: Schema): Scope {
  // `schema.message` returns undefined for scalars and enums, and the filter drops them. The
  // generators therefore test for a name in the result to tell message fields from the rest.
  const types = fields.map(field => [typeName(field), isMap(field) ? schema.entry(field) : schema.message(field.type)])
  return Object.fromEntries(types.filter(([, type]) => type))
}

/**
 * Field numbers are unique within a message, so two fields of the same type get two variables
 * without a clash.
 */
const typeName = ({ number }: Field) => `type${number}`

/** A map entry does not count towards the nesting depth. */
const innerDepth = (field: Field) => (isMap(field) ? 'depth' : 'depth + 1')

/** Enums are int32 on the wire. */
const scalarName = ({ type }: Field) => (type in scalars ? type : 'int32')

const wireTypeOf = (field: Field) => scalars[scalarName(field)]!.wireType

/**
 * Keyed by type name, so that generated code can call `uint32(reader)` or `uint32(writer, value)`
 * directly.
 */
const scalarFunctions = (name: 'read' | 'write'): Scope =>
  Object.fromEntries(Object.entries(scalars).map(([type, scalar]) => [type, scalar[name]]))

export function compileDecode({ messageClass, fields }: MessageType, schema: Schema): Operations['decode'] {
  // The scope holds the inner type objects, not their functions. `.decode` is looked up only when
  // such a field is read, which lets a message type contain itself without endless compilation.
  const types = innerTypes(fields, schema)

  const read = (field: Field) => {
    const type = typeName(field)
    if (!(type in types)) return `${scalarName(field)}(reader)`
    // The operands must stay in this order: reading the length moves `reader.pos` to the start of
    // the content. With a one-byte length of 5 at position 10, the end is 5 + 11 = 16.
    return `${type}.decode(reader, reader.uint32() + reader.pos, ${innerDepth(field)})`
  }
  const statement = (field: Field) => {
    const target = `message.${field.name}`
    if (isMap(field)) return `addEntry(${target}, ${read(field)})`
    if (field.label !== '*') return `${target} = ${read(field)}`
    const add = `${target}.push(${read(field)})`
    // Strings, bytes and messages are length-delimited themselves and cannot be packed.
    if (typeName(field) in types || wireTypeOf(field) === 2) return add
    // A list of numbers may arrive packed or one by one, even mixed within a message, so the wire
    // type of each tag decides.
    return `if ((tag & 7) === 2) readNumbers(reader, ${target}, ${scalarName(field)}); else ${add}`
  }

  return compile(
    { ...scalarFunctions('read'), ...types, Message: messageClass, checkDepth, truncatedError, addEntry, readNumbers },
    `function decode(reader, end, depth) {
      checkDepth(depth)
      const message = new Message()
      while (reader.pos < end) {
        const tag = reader.uint32()
        switch (tag >>> 3) {
          ${fields.map(field => `case ${field.number}: ${statement(field)}; break`).join('\n')}
          default: reader.skipType(tag & 7, depth)
        }
      }
      if (reader.pos !== end) throw truncatedError()
      return message
    }`,
  )
}

/**
 * A key that occurs twice keeps the later value.
 */
function addEntry(map: Record<string, unknown>, { key, value }: Record<string, unknown>): void {
  map[key as string] = value
}

function readNumbers(reader: Reader, list: unknown[], read: Scalar['read']): void {
  const end = reader.uint32() + reader.pos
  while (reader.pos < end) list.push(read(reader))
  // The last number may have run past the end of the list, and its extra bytes belong to whatever
  // follows.
  if (reader.pos !== end) throw truncatedError()
}

export function compileEncode({ fields }: MessageType, schema: Schema): Operations['encode'] {
  const types = innerTypes(fields, schema)

  const write = (field: Field, value: string) => {
    const type = typeName(field)
    if (!(type in types)) return `${scalarName(field)}(writer.uint32(${tagOf(field, wireTypeOf(field))}), ${value})`
    // The inner encode returns the writer it was given, so `ldelim` can close the fork and put the
    // length in front of the content.
    return `${type}.encode(${value}, writer.uint32(${tagOf(field, 2)}).fork(), ${innerDepth(field)}).ldelim()`
  }
  const statement = (field: Field) => {
    const value = `message.${field.name}`
    if (isMap(field)) return `for (const key of Object.keys(${value})) ${write(field, `{ key, value: ${value}[key] }`)}`
    if (field.label !== '*') return write(field, value)
    if (typeName(field) in types || wireTypeOf(field) === 2)
      return `for (const item of ${value}) ${write(field, 'item')}`
    return `writeNumbers(writer, ${tagOf(field, 2)}, ${value}, ${scalarName(field)})`
  }

  // Sorts a copy, because the declaration order of `fields` is used elsewhere. Ascending numbers
  // make the output independent of the order in which properties were set.
  const ascending = [...fields].sort((a, b) => a.number - b.number)
  return compile(
    { ...scalarFunctions('write'), ...types, checkDepth, writeNumbers },
    `function encode(message, writer, depth) {
      checkDepth(depth)
      ${ascending.map(field => `if (${isSet('message', field)}) ${statement(field)}`).join('\n')}
      return writer
    }`,
  )
}

/**
 * Field 37 with wire type 2 gives 37 · 8 + 2 = 298, or `0x12a`.
 */
const tagOf = ({ number }: Field, wireType: number) => (number << 3) | wireType

function writeNumbers(writer: Writer, tag: number, list: never[], write: Scalar['write']): void {
  // An empty list writes nothing, not even a tag with length 0, so it reads back the same as a
  // list that was never set.
  if (!list.length) return
  writer.uint32(tag).fork()
  for (const item of list) write(writer, item)
  writer.ldelim()
}
