/**
 * Compiles the `*.proto` files into the schema table that the codec reads, and its TypeScript declarations. Runs on
 * every `npm install`, and before each check and build.
 */
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import protobuf from 'protobufjs'
import { type EnumValue, enumLine, type Field, messageLine } from './table'

const here = fileURLToPath(new URL('.', import.meta.url))

/** All files form one package. Returns its top-level declarations, sorted by name in code unit order. */
function readSchema(folder: string): protobuf.ReflectionObject[] {
  // Each file is parsed into this one root, so a type in one file can refer to a type in another
  // whatever order the folder is read in.
  const root = new protobuf.Root()
  for (const file of readdirSync(folder).filter(name => name.endsWith('.proto')))
    protobuf.parse(readFileSync(join(folder, file), 'utf8'), root, { keepCase: true })
  // Fills in `resolvedType`, which fieldsOf needs to tell a field of message or enum type from a
  // scalar one. It must wait until the last file is parsed, since a reference may point into a
  // later one.
  root.resolveAll()
  return (root.lookup('proto') as protobuf.Namespace).nestedArray.sort((a, b) => (a.name < b.name ? -1 : 1))
}

/**
 * Full names start with a dot: `.proto.Message.ImageMessage` becomes `Message.ImageMessage`, the
 * path used as the key in the table.
 */
const pathOf = (object: protobuf.ReflectionObject) => object.fullName.replace(/^\.proto\./, '')

/**
 * Needed because the parser runs with `keepCase`: `raw_id` becomes `rawId`. An underscore before a
 * digit or a capital stays.
 */
const camelCase = (name: string) => name.replace(/_([a-z])/g, (_, letter: string) => letter.toUpperCase())

/** The parser wraps every proto3 `optional` field in a synthetic oneof; only the others are declared in the schema. */
const oneofOf = ({ partOf }: protobuf.Field) => (partOf?.name.startsWith('_') ? undefined : partOf?.name)

function labelOf(field: protobuf.Field): Field['label'] {
  if (field instanceof protobuf.MapField) return `@${field.keyType}`
  if (field.repeated) return '*'
  const oneof = oneofOf(field)
  if (oneof) return `|${oneof}`
  return field.partOf ? '?' : ''
}

/**
 * For a map field, the type is that of its values; the key type is in the label.
 */
const fieldsOf = (type: protobuf.Type): Field[] =>
  type.fieldsArray.map(field => ({
    name: camelCase(field.name),
    number: field.id,
    type: field.resolvedType ? pathOf(field.resolvedType) : field.type,
    label: labelOf(field),
  }))

const valuesOf = (object: protobuf.Enum): EnumValue[] => Object.entries(object.values)

/**
 * Puts a message's own line before those of its nested types, depth first. Anything but a message
 * or an enum, such as a service, stops the build.
 */
function tableLines(object: protobuf.ReflectionObject): string[] {
  if (object instanceof protobuf.Enum) return [enumLine(pathOf(object), valuesOf(object))]
  if (!(object instanceof protobuf.Type)) throw new Error(`${object.fullName} is neither a message type nor an enum`)
  return [messageLine(pathOf(object), fieldsOf(object)), ...object.nestedArray.flatMap(tableLines)]
}

/**
 * A type name that is missing here is taken by fieldType for a path within the `proto` namespace.
 */
const scalarTypes: Record<string, string> = {
  string: 'string',
  bytes: 'Uint8Array',
  bool: 'boolean',
  ...Object.fromEntries(['uint32', 'int32', 'fixed32', 'sfixed32', 'float', 'double'].map(type => [type, 'number'])),
  ...Object.fromEntries(['uint64', 'int64', 'fixed64', 'sfixed64'].map(type => [type, 'number | Long'])),
}

function fieldType({ type, label }: Field): string {
  const one = scalarTypes[type] ?? `proto.${type}`
  if (label === '*') return `${one}[]`
  return label.startsWith('@') ? `{ [key: string]: ${one} }` : one
}

/** A message and the plain object that it is made from share one type: every field is optional and nullable. */
function messageTypes(type: protobuf.Type): string[] {
  const path = `proto.${pathOf(type)}`
  const oneofs = type.oneofsArray.filter(oneof => !oneof.name.startsWith('_'))
  // Nested types go into a namespace with the class's name, which TypeScript merges with the
  // class.
  const nested = type.nestedArray.flatMap(declarations)
  return [
    `class ${type.name} {`,
    ...fieldsOf(type).map(field => `  ${field.name}?: ${fieldType(field)} | null`),
    ...oneofs.map(({ name, oneof }) => `  readonly ${name}?: ${oneof.map(member => `'${member}'`).join(' | ')}`),
    '  toJSON?(): { [key: string]: unknown }',
    `  static create(properties?: ${path} | null): ${path}`,
    `  static encode(message: ${path}, writer?: Writer): Encoded`,
    `  static decode(bytes: Uint8Array | Reader, length?: number): ${path}`,
    `  static fromObject(object: object): ${path}`,
    `  static toObject(message: ${path}, options?: ConversionOptions): { [key: string]: unknown }`,
    '  static getTypeUrl(prefix?: string): string',
    '}',
    ...(nested.length ? [`namespace ${type.name} {`, ...nested.map(line => `  ${line}`), '}'] : []),
  ]
}

/**
 * The cast to an enum holds because tableLines has walked the same tree before and throws on any
 * other kind of object.
 */
function declarations(object: protobuf.ReflectionObject): string[] {
  if (object instanceof protobuf.Type) return messageTypes(object)
  const values = valuesOf(object as protobuf.Enum).map(([name, number]) => `  ${name} = ${number},`)
  return [`enum ${object.name} {`, ...values, '}']
}

const schema = readSchema(here)
const output = join(here, 'generated')
// With `recursive`, a folder that already exists is no error, so the build can be repeated.
mkdirSync(output, { recursive: true })
writeFileSync(
  join(output, 'proto.js'),
  `import { assemble } from '../codec'

export const proto = assemble(\`${schema.flatMap(tableLines).join('\n')}\`)
`,
)
writeFileSync(
  join(output, 'proto.d.ts'),
  `import type { Reader, Writer } from 'protobufjs'
import type { ConversionOptions } from '../codec'
import type { Long } from '../long'

type Encoded = { finish(): Buffer } & Writer

export declare namespace proto {
${schema
  .flatMap(declarations)
  .map(line => `  ${line}`)
  .join('\n')}
}
`,
)
