/**
 * The schema as one string, with one declaration per line and each parent before its nested types:
 *
 *     Message.ImageMessage:url 1 string ?,interactiveAnnotations 14 InteractiveAnnotation *
 *     Message.PinInChatMessage.Type=UNKNOWN_TYPE 0,PIN_FOR_ALL 1
 *
 * A line's body is parsed only when its type is first used, so a process pays only for the types that it uses.
 */

/** The suffix after a field's type in the table; empty for an unlabelled field. */
export type Label = '' | '?' | '*' | `|${string}` | `@${string}`

export interface Field {
  name: string
  number: number
  /** A scalar type, or the path of a message type or enum. */
  type: string
  /** `?` optional, `*` repeated, `|name` member of a oneof, `@type` map with keys of that type. */
  label: Label
}

export type EnumValue = [name: string, number: number]

export interface Declaration {
  /** The dotted name, from the top-level type down. */
  path: string
  body: string
  isEnum: boolean
  nested: Declaration[]
}

export const messageLine = (path: string, fields: Field[]) =>
  `${path}:${fields.map(({ name, number, type, label }) => `${name} ${number} ${type} ${label}`).join()}`

export const enumLine = (path: string, values: EnumValue[]) =>
  `${path}=${values.map(([name, number]) => `${name} ${number}`).join()}`

export function readTable(table: string): Map<string, Declaration> {
  const declarations = new Map<string, Declaration>()
  for (const line of table.split('\n')) {
    const separator = line.search(/[:=]/)
    const path = line.slice(0, separator)
    const declaration = { path, body: line.slice(separator + 1), isEnum: line[separator] === '=', nested: [] }
    declarations.set(path, declaration)
    declarations.get(path.slice(0, path.lastIndexOf('.')))?.nested.push(declaration)
  }
  return declarations
}

const items = (body: string) => (body ? body.split(',').map(item => item.split(' ')) : [])

export const fieldsOf = ({ body }: Declaration): Field[] =>
  items(body).map(([name, number, type, label]) => ({
    name: name!,
    number: Number(number),
    type: type!,
    label: label as Label,
  }))

export const valuesOf = ({ body }: Declaration): EnumValue[] =>
  items(body).map(([name, number]) => [name!, Number(number)])
