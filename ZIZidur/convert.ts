import { Long, longToNumber, longToString } from './long'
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

export const isMap = ({ label }: Field) => label.startsWith('@')

export const isSingular = (field: Field) => field.label !== '*' && !isMap(field)

/** A map's keys come from outside, so it inherits nothing that a key could name or change. */
export const newMap = (): Fields => Object.create(null)

/** What an unlabelled field reads as while it is unset. */
export function defaultOf({ type }: Field, schema: Schema): unknown {
  if (type === 'string') return ''
  if (type === 'bool') return false
  if (type in scalars) return Long.UZERO
  return schema.message(type) ? undefined : firstValue(type, schema)
}

const firstValue = (path: string, schema: Schema) => Object.values(schema.enum(path))[0]

/** A plain value on its way into a field; nothing leaves the field unset. */
type Convert = (value: unknown, depth: number) => unknown

export function compileFromObject(type: MessageType, schema: Schema): Operations['fromObject'] {
  const converters = type.fields.map(field => ({ name: field.name, convert: fieldConverter(type.path, field, schema) }))
  return (object, depth) => {
    if (object instanceof type.record) return object
    if (!isObject(object)) throw new TypeError(`.proto.${type.path}: object expected`)
    checkDepth(depth)
    const record = new type.record()
    for (const { name, convert } of converters) {
      const value = object[name]
      const converted = value == null ? undefined : convert(value, depth + 1)
      if (converted !== undefined) record[name] = converted
    }
    return record
  }
}

function fieldConverter(path: string, field: Field, schema: Schema): Convert {
  const fail = (expected: string) => {
    throw new TypeError(`.proto.${path}.${field.name}: ${expected} expected`)
  }
  const convert = valueConverter(field, schema, fail)
  if (isSingular(field)) return convert
  if (isMap(field))
    return (map, depth) => {
      if (!map) return undefined
      if (!isObject(map)) return fail('object')
      const converted = newMap()
      for (const key of Object.keys(map)) converted[key] = convert(map[key], depth)
      return converted
    }
  // A list keeps its length: what an enum doesn't know becomes its first value.
  const unknown = field.type in scalars || schema.message(field.type) ? undefined : firstValue(field.type, schema)
  return (list, depth) => {
    if (!list) return undefined
    if (!Array.isArray(list)) return fail('array')
    return list.map(item => convert(item, depth) ?? unknown)
  }
}

function valueConverter({ type }: Field, schema: Schema, fail: (expected: string) => never): Convert {
  const scalar = scalars[type]
  if (scalar) return scalar.convert
  const message = schema.message(type)
  if (message) return (value, depth) => (isObject(value) ? message.fromObject(value, depth) : fail('object'))
  const numbers = schema.enum(type)
  return value => {
    const number = typeof value === 'string' ? numbers[value] : value
    return typeof number === 'number' ? number : undefined
  }
}

/** A field's value on its way into a plain record. */
type Give = (value: never, options: ConversionOptions, depth: number) => unknown

export function compileToObject({ fields }: MessageType, schema: Schema): Operations['toObject'] {
  const givers = fields
    .toSorted((a, b) => a.number - b.number)
    .map(field => ({ ...field, give: fieldGiver(field, schema), accessor: accessorOf(field) }))
  const lists = fields.filter(field => field.label === '*')
  const maps = fields.filter(isMap)
  const unlabelled = givers.filter(field => !field.label)

  return (record, options, depth) => {
    checkDepth(depth)
    const object: Fields = {}
    if (options.arrays || options.defaults) for (const { name } of lists) object[name] = []
    if (options.objects || options.defaults) for (const { name } of maps) object[name] = newMap()
    if (options.defaults)
      for (const field of unlabelled) {
        const value = defaultOf(field, schema)
        object[field.name] = value === undefined ? null : field.give(value as never, options, depth)
      }
    for (const { name, label, give, accessor } of givers) {
      const value = record[name]
      if (value == null || !(label || Object.hasOwn(record, name))) continue
      const given = give(value as never, options, depth + 1)
      if (given === undefined) continue
      object[name] = given
      if (options.oneofs && accessor) object[accessor] = name
    }
    return object
  }
}

/** The property of a record that tells whether, or which, field is set. */
export function accessorOf({ name, label }: Field): string | undefined {
  if (label === '?') return `_${name}`
  return label.startsWith('|') ? label.slice(1) : undefined
}

/** Empty lists and maps count as unset. */
function fieldGiver(field: Field, schema: Schema): Give {
  const give = valueGiver(field, schema)
  if (isSingular(field)) return give
  if (!isMap(field))
    return (list: never[], options, depth) => (list.length ? list.map(item => give(item, options, depth)) : undefined)
  return (map: Record<string, never>, options, depth) => {
    const keys = Object.keys(map)
    const given = newMap()
    for (const key of keys) given[key] = give(map[key]!, options, depth)
    return keys.length ? given : undefined
  }
}

function valueGiver({ type }: Field, schema: Schema): Give {
  if (/64$/.test(type)) return (value, { longs }) => giveLong(value, longs, type === 'uint64')
  if (type === 'bytes') return (value, { bytes }) => giveBytes(value, bytes)
  if (type === 'float' || type === 'double')
    return (value: number, { json }) => (json && !Number.isFinite(value) ? String(value) : value)
  if (type in scalars) return value => value
  const message = schema.message(type)
  if (message) return (value, options, depth) => message.toObject(value ?? {}, options, depth)
  const names = schema.enum(type)
  return (value: number, { enums }) => (enums === String ? (names[value] ?? value) : value)
}

function giveLong(value: unknown, longs: ConversionOptions['longs'], unsigned: boolean): unknown {
  if (longs === String) return longToString(value, unsigned)
  return longs === Number ? longToNumber(value, unsigned) : value
}

/** Plain records may hold their bytes as base64 text already. */
function giveBytes(value: Uint8Array | string, bytes: ConversionOptions['bytes']): unknown {
  if (typeof value === 'string' || !bytes) return value
  return bytes === String ? Buffer.from(value).toString('base64') : Array.from(value)
}
