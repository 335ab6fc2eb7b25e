/**
 * The "(0)" that is only dialled at home, blanks, dashes, brackets, a spreadsheet's "'", and the invisible direction
 * marks that copying from a right-to-left page leaves.
 */
const SEPARATORS = /\(0\)|[\s'\-()[\]\u00ad\u05be\u061c\u200b-\u2015\u202a-\u202e\u2060-\u2069\u2212]/g

/**
 * A dot, with the decimals ".0" or ".00" of a spreadsheet's number format: read as digits, they would make it a
 * stranger's number. More zeros, or those behind several dots, belong to a number that is written in groups.
 */
const DOTS = /(?<=^\+?\d+)\.00?$|\./g

/** A phone number as hosts write it, in the service's form: international, without separators, "+" or "00". */
export const normalizePhoneNumber = (phone: unknown): string =>
  String(phone)
    .replace(SEPARATORS, '')
    .replace(DOTS, '')
    .replace(/^(\+|00)/, '')
