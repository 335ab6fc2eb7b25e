import { checkDepth, type MessageType, type Operations, type Schema } from './message'
import type { Field } from './table'
import { cutShort, type Reader, type Scalar, scalars, type Writer } from './wire'

/**
 * Reading and writing a record is one straight function for its type, compiled when the type first needs it.
 * The source is made of the schema's own names and numbers; everything else reaches it as a value in `scope`.
 */
type Scope = Record<string, unknown>

export const compile = (scope: Scope, source: string) =>
  new Function(...Object.keys(scope), `return ${source}`)(...Object.values(scope))

/** An unset unlabelled field reads as its default, so its value alone doesn't tell. */
export const isSet = (record: string, { name, label }: Field) =>
  `${record}.${name} != null${label ? '' : ` && Object.hasOwn(${record}, '${name}')`}`

const scalarName = ({ type }: Field) => (type in scalars ? type : 'int32')

const isPacked = (field: Field, schema: Schema) =>
  !schema.message(field.type) && scalars[scalarName(field)]!.wireType !== 2

export function compileDecode({ record, fields }: MessageType, schema: Schema): Operations['decode'] {
  const scope: Scope = { Message: record, checkDepth, cutShort, readNumbers, readEntry }

  const value = (field: Field) => {
    const message = schema.message(field.type)
    const name = message ? `type${field.number}` : scalarName(field)
    scope[name] = message ?? scalars[name]!.read
    return message ? `${name}.decode(reader, reader.uint32() + reader.pos, depth + 1)` : `${name}(reader)`
  }

  const statement = (field: Field) => {
    const target = `message.${field.name}`
    if (field.label.startsWith('@')) {
      const key = field.label.slice(1)
      scope[key] = scalars[key]!.read
      return `readEntry(reader, ${target}, ${key}, ${unsetKey(key)}, () => ${value(field)}, ${unsetValue(field.type)}, depth)`
    }
    if (field.label !== '*') return `${target} = ${value(field)}`
    const push = `${target}.push(${value(field)})`
    if (!isPacked(field, schema)) return push
    return `if ((tag & 7) === 2) readNumbers(reader, ${target}, ${scalarName(field)}); else ${push}`
  }

  return compile(
    scope,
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
      if (reader.pos !== end) throw cutShort()
      return message
    }`,
  )
}

const unsetKey = (type: string) => (type === 'string' ? `''` : '0')
const unsetValue = (type: string) => (type === 'string' ? `''` : 'undefined')

function readNumbers(reader: Reader, list: unknown[], read: Scalar['read']): void {
  const end = reader.uint32() + reader.pos
  while (reader.pos < end) list.push(read(reader))
  if (reader.pos !== end) throw cutShort()
}

/** A map travels as a list of small records: the key is field 1, the value field 2. */
function readEntry(
  reader: Reader,
  map: Record<string, unknown>,
  readKey: Scalar['read'],
  unsetKey: unknown,
  readValue: () => unknown,
  unsetValue: unknown,
  depth: number,
): void {
  const end = reader.uint32() + reader.pos
  let key = unsetKey
  let value = unsetValue
  while (reader.pos < end) {
    const tag = reader.uint32()
    if (tag >>> 3 === 1) key = readKey(reader)
    else if (tag >>> 3 === 2) value = readValue()
    else reader.skipType(tag & 7, depth)
  }
  if (reader.pos !== end) throw cutShort()
  map[key as string] = value
}

export function compileEncode({ fields }: MessageType, schema: Schema): Operations['encode'] {
  const scope: Scope = { checkDepth, writeNumbers }

  const write = (field: Field, number: number, value: string) => {
    const message = schema.message(field.type)
    const name = message ? `type${field.number}` : scalarName(field)
    scope[name] = message ?? scalars[name]!.write
    return message
      ? `${name}.encode(${value}, writer.uint32(${(number << 3) | 2}).fork(), depth + 1).ldelim()`
      : `${name}(writer.uint32(${(number << 3) | scalars[name]!.wireType}), ${value})`
  }

  const statement = (field: Field) => {
    const value = `message.${field.name}`
    if (field.label.startsWith('@')) {
      const key = { name: 'key', number: 1, type: field.label.slice(1), label: '' } as const
      return `for (const key in ${value}) {
        writer.uint32(${(field.number << 3) | 2}).fork()
        ${write(key, 1, 'key')}
        ${write(field, 2, `${value}[key] ?? {}`)}
        writer.ldelim()
      }`
    }
    if (field.label !== '*') return write(field, field.number, value)
    const item = write(field, field.number, 'item')
    if (!isPacked(field, schema)) return `for (const item of ${value}) ${item}`
    return `writeNumbers(writer, ${(field.number << 3) | 2}, ${value}, ${scalarName(field)})`
  }

  return compile(
    scope,
    `function encode(message, writer, depth) {
      checkDepth(depth)
      ${fields
        .toSorted((a, b) => a.number - b.number)
        .map(field => `if (${isSet('message', field)}) ${statement(field)}`)
        .join('\n')}
      return writer
    }`,
  )
}

function writeNumbers(writer: Writer, tag: number, list: never[], write: Scalar['write']): void {
  if (!list.length) return
  writer.uint32(tag).fork()
  for (const item of list) write(writer, item)
  writer.ldelim()
}
