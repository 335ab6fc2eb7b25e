import { compileDecode, compileEncode, isMap } from './compile'
import { accessorOf, compileFromObject, compileToObject, defaultOf, isSingular, newMap } from './convert'
import type { ConversionOptions, EnumTable, Fields, MessageClass, MessageType, Operations, Schema } from './message'
import { type Declaration, fieldsOf, readTable, valuesOf } from './table'
import { openReader, openWriter, type Reader } from './wire'

export type { ConversionOptions } from './message'

/** For `toJSON`: only the fields that are set, as JSON-safe values. */
const jsonOptions: ConversionOptions = { longs: String, enums: String, bytes: String, json: true }

/** Builds the package namespace from a schema table. Every member, at every depth, is a lazy getter. */
export function assemble(table: string): object {
  const declarations = readTable(table)
  const messages = new Map<string, MessageType>()
  const enums = new Map<string, EnumTable>()
  const schema: Schema = {
    message(path) {
      const declaration = declarations.get(path)
      if (!declaration || declaration.isEnum) return undefined
      return getOrCreate(messages, path, () => new LazyType(declaration, schema))
    },
    entry({ label, type }) {
      const body = `key 1 ${label.slice(1)} ,value 2 ${type} `
      return new LazyType({ path: 'Entry', body, isEnum: false, nested: [] }, schema)
    },
    enum: path => getOrCreate(enums, path, () => enumTable(declarations.get(path)!)),
  }
  const topLevel = [...declarations.values()].filter(({ path }) => !path.includes('.'))
  return addMembers({}, topLevel, schema)
}

function getOrCreate<T>(known: Map<string, T>, path: string, make: () => T): T {
  const value = known.get(path) ?? make()
  known.set(path, value)
  return value
}

const shortName = ({ path }: Declaration) => path.slice(path.lastIndexOf('.') + 1)

function addMembers<T extends object>(target: T, declarations: Declaration[], schema: Schema): T {
  for (const declaration of declarations) {
    const { path, isEnum } = declaration
    const name = shortName(declaration)
    const get = () => memoise(target, name, isEnum ? schema.enum(path) : schema.message(path)!.messageClass)
    Object.defineProperty(target, name, { get, enumerable: true, configurable: true })
  }
  return target
}

/** Memoises a lazy getter: replaces it with its value. */
function memoise<T>(target: object, name: string, value: T): T {
  Object.defineProperty(target, name, { value, enumerable: true })
  return value
}

/** No prototype, since names from untrusted input are looked up in it. Only the names are enumerable. */
function enumTable(declaration: Declaration): EnumTable {
  const table = Object.create(null)
  for (const [name, number] of valuesOf(declaration)) {
    table[name] = number
    Object.defineProperty(table, number, { value: name })
  }
  return Object.freeze(table)
}

/** Every member is built lazily: types are mutually recursive, and most are never used. */
class LazyType implements MessageType {
  constructor(
    private readonly declaration: Declaration,
    private readonly schema: Schema,
  ) {}

  get path() {
    return this.declaration.path
  }
  get fields() {
    return memoise(this, 'fields', fieldsOf(this.declaration))
  }
  get messageClass(): MessageClass {
    return memoise(this, 'messageClass', defineMessageClass(this, this.declaration, this.schema))
  }
  get encode(): Operations['encode'] {
    return memoise(this, 'encode', compileEncode(this, this.schema))
  }
  get decode(): Operations['decode'] {
    return memoise(this, 'decode', compileDecode(this, this.schema))
  }
  get fromObject(): Operations['fromObject'] {
    return memoise(this, 'fromObject', compileFromObject(this, this.schema))
  }
  get toObject(): Operations['toObject'] {
    return memoise(this, 'toObject', compileToObject(this, this.schema))
  }
}

/** The public class of a message type, with the operations and nested types as static members. */
function defineMessageClass(type: MessageType, declaration: Declaration, schema: Schema): MessageClass {
  const messageClass = emptyMessageClass(shortName(declaration), type)
  const accessors = definePrototype(messageClass.prototype, type, schema)

  const create = (properties?: Fields | null) => {
    const message = new messageClass()
    for (const [key, value] of Object.entries(properties ?? {}))
      if (value != null && !accessors.has(key)) message[key] = value
    return message
  }
  const encode = (message: Fields, writer = openWriter()) => type.encode(message, writer, 0)
  const decode = (bytes: Uint8Array | Reader, length?: number) => {
    const reader = openReader(bytes)
    return type.decode(reader, length === undefined ? reader.len : reader.pos + length, 0)
  }
  const fromObject = (object: Fields) => type.fromObject(object, 0)
  const toObject = (message: Fields, options: ConversionOptions = {}) => type.toObject(message, options, 0)
  const getTypeUrl = (prefix = 'type.googleapis.com') => `${prefix}/proto.${type.path}`

  Object.assign(messageClass, { create, encode, decode, fromObject, toObject, getTypeUrl })
  return addMembers(messageClass, declaration.nested, schema)
}

/** The constructor initialises repeated and map fields; all other fields become own properties only when set. */
function emptyMessageClass(name: string, { fields }: MessageType): MessageClass {
  const own = fields.filter(field => !isSingular(field))
  const source = own.map(field => `this.${field.name} = ${isMap(field) ? 'newMap()' : '[]'}`).join('\n')
  return new Function('newMap', `return function ${name}() { ${source} }`)(newMap)
}

/** Defines the defaults, oneof accessors and `toJSON`. Returns the keys that `create` must not copy. */
function definePrototype(prototype: object, type: MessageType, schema: Schema): Set<string> {
  const groups = new Map<string, string[]>()
  for (const field of type.fields) {
    const accessor = accessorOf(field)
    if (accessor) getOrCreate(groups, accessor, () => []).push(field.name)
    if (!field.label) Object.defineProperty(prototype, field.name, { value: defaultOf(field, schema), writable: true })
  }
  for (const [accessor, members] of groups) Object.defineProperty(prototype, accessor, oneofAccessor(members))
  const toJSON = function (this: Fields) {
    return type.toObject(this, jsonOptions, 0)
  }
  Object.defineProperty(prototype, 'toJSON', { value: toJSON, writable: true })
  return new Set([...groups.keys(), '__proto__'])
}

/** A oneof accessor: gets the set member's name. Assigning a member's name clears the others, anything else all. */
const oneofAccessor = (members: string[]): PropertyDescriptor & ThisType<Fields> => ({
  get() {
    return members.filter(name => this[name] != null).at(-1)
  },
  set(member) {
    for (const name of members) if (name !== member) delete this[name]
  },
})
