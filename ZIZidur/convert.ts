import { compile, isMap, isSet } from './compile'
import { longToNumber, longToString } from './long'
import {
  type ConversionOptions,
  checkDepth,
  type Fields,
  type MessageType,
  type Operations,
  type Schema,
} from './message'
import type { Field } from './table'
import { scalars } from './wire'

const isObject = (value: unknown): value is Fields => typeof value === 'object' && value !== null

export const isSingular = (field: Field) => field.label !== '*' && !isMap(field)

/** No prototype: map keys are untrusted, and may be `__proto__` or `constructor`. */
export const newMap = (): Fields => Object.create(null)

/** The value of an unset unlabelled field. */
export function defaultOf({ type }: Field, schema: Schema): unknown {
  if (type === 'string') return ''
  if (type in scalars) return scalars[type]!.convert(0)
  return schema.message(type) ? undefined : firstValue(type, schema)
}

const firstValue = (path: string, schema: Schema) => Object.values(schema.enum(path))[0]

/** Converts a field's value for `fromObject` or `toObject`. Returning `undefined` leaves the target's field unset. */
type Convert = (value: never, depth: number, options: ConversionOptions) => unknown

/** Copies every set field, converted, in straight-line code. */
type Transfer = (from: Fields, to: Fields, depth: number, options: ConversionOptions) => void

function compileTransfer(fields: Field[], converterOf: (field: Field) => Convert): Transfer {
  const scope = Object.fromEntries(fields.map(field => [`convert${field.number}`, converterOf(field)]))
  const statements = fields.map(field => {
    const { name, number } = field
    const accessor = accessorOf(field)
    const setAccessor = accessor ? `if (options.oneofs) to.${accessor} = '${name}'` : ''
    return `if (${isSet('from', field)} && (value = convert${number}(from.${name}, depth, options)) !== undefined) {
      to.${name} = value
      ${setAccessor}
    }`
  })
  return compile(scope, `function transfer(from, to, depth, options) { let value; ${statements.join('\n')} }`)
}

export function compileFromObject(type: MessageType, schema: Schema): Operations['fromObject'] {
  const transfer = compileTransfer(type.fields, field => fieldConverter(type.path, field, schema))
  return (object, depth) => {
    if (object instanceof type.messageClass) return object
    if (!isObject(object)) throw new TypeError(`.proto.${type.path}: object expected`)
    checkDepth(depth)
    const message = new type.messageClass()
    transfer(object, message, depth + 1, {})
    return message
  }
}

function fieldConverter(path: string, field: Field, schema: Schema): Convert {
  const fail = (expected: string) => {
    throw new TypeError(`.proto.${path}.${field.name}: ${expected} expected`)
  }
  const convert = valueConverter(field, schema, fail)
  if (isSingular(field)) return convert
  if (isMap(field))
    return (map: unknown, depth, options) => {
      if (!map) return undefined
      if (!isObject(map)) return fail('object')
      const converted = newMap()
      for (const key of Object.keys(map)) converted[key] = convert(map[key] as never, depth, options)
      return converted
    }
  // A repeated field keeps its length: an unknown enum name becomes the enum's first value.
  const unknown = field.type in scalars || schema.message(field.type) ? undefined : firstValue(field.type, schema)
  return (list: unknown, depth, options) => {
    if (!list) return undefined
    if (!Array.isArray(list)) return fail('array')
    return list.map(item => convert(item as never, depth, options) ?? unknown)
  }
}

function valueConverter({ type }: Field, schema: Schema, fail: (expected: string) => never): Convert {
  const scalar = scalars[type]
  if (scalar) return scalar.convert
  const message = schema.message(type)
  if (message) return (value: unknown, depth) => (isObject(value) ? message.fromObject(value, depth) : fail('object'))
  const numbers = schema.enum(type)
  return (value: unknown) => {
    const number = typeof value === 'string' ? numbers[value] : value
    return typeof number === 'number' ? number : undefined
  }
}

export function compileToObject({ fields }: MessageType, schema: Schema): Operations['toObject'] {
  const ascending = [...fields].sort((a, b) => a.number - b.number)
  const transfer = compileTransfer(ascending, field => fieldToPlain(field, schema))
  const lists = fields.filter(field => field.label === '*')
  const maps = fields.filter(isMap)
  const unlabelled = ascending.filter(field => !field.label)

  return (message, options, depth) => {
    checkDepth(depth)
    const object: Fields = {}
    if (options.arrays || options.defaults) for (const { name } of lists) object[name] = []
    if (options.objects || options.defaults) for (const { name } of maps) object[name] = newMap()
    if (options.defaults)
      for (const field of unlabelled) {
        const value = defaultOf(field, schema)
        object[field.name] = value === undefined ? null : valueToPlain(field, schema)(value as never, depth, options)
      }
    transfer(message, object, depth + 1, options)
    return object
  }
}

/** The name of the field's presence accessor: its oneof, or `_name` for an optional field. */
export function accessorOf({ name, label }: Field): string | undefined {
  if (label === '?') return `_${name}`
  return label.startsWith('|') ? label.slice(1) : undefined
}

/** The converter of a field for `toObject`. Empty repeated and map fields count as unset. */
function fieldToPlain(field: Field, schema: Schema): Convert {
  const toPlain = valueToPlain(field, schema)
  if (isSingular(field)) return toPlain
  if (!isMap(field))
    return (list: never[], depth, options) =>
      list.length ? list.map(item => toPlain(item, depth, options)) : undefined
  return (map: Record<string, never>, depth, options) => {
    const keys = Object.keys(map)
    const plain = newMap()
    for (const key of keys) plain[key] = toPlain(map[key]!, depth, options)
    return keys.length ? plain : undefined
  }
}

function valueToPlain({ type }: Field, schema: Schema): Convert {
  if (/64$/.test(type)) return (value, _, { longs }) => longToPlain(value, longs, type === 'uint64')
  if (type === 'bytes') return (value, _, { bytes }) => bytesToPlain(value, bytes)
  if (type === 'float' || type === 'double')
    return (value: number, _, { json }) => (json && !Number.isFinite(value) ? String(value) : value)
  if (type in scalars) return value => value
  const message = schema.message(type)
  if (message) return (value: Fields, depth, options) => message.toObject(value ?? {}, options, depth)
  const names = schema.enum(type)
  return (value: number, _, { enums }) => (enums === String ? (names[value] ?? value) : value)
}

function longToPlain(value: unknown, longs: ConversionOptions['longs'], unsigned: boolean): unknown {
  if (longs === String) return longToString(value, unsigned)
  return longs === Number ? longToNumber(value, unsigned) : value
}

/** Plain objects may hold their bytes as base64 already. */
function bytesToPlain(value: Uint8Array | string, bytes: ConversionOptions['bytes']): unknown {
  if (typeof value === 'string' || !bytes) return value
  return bytes === String ? Buffer.from(value).toString('base64') : Array.from(value)
}
