/**
 * The "(0)" that is only dialled at home, blanks, dashes, brackets, a spreadsheet's "'", and the invisible direction
 * marks that copying from a right-to-left page leaves.
 */
const SEPARATORS = /\(0\)|[\s'\-()[\]\u00ad\u05be\u061c\u200b-\u2015\u202a-\u202e\u2060-\u2069\u2212]/g

/**
 * The slash behind a German, Austrian or Belgian area code. With fewer than six digits behind it, it may give a second
 * extension ("…67/8"): joined, that would be a stranger's number.
 */
const AREA_CODE_SLASH = /\/(?=(?:[./]?\d){6})/g

/**
 * Dots, and the decimals ".0" or ".00" that a spreadsheet's number format adds: read as digits, they would make it a
 * stranger's number. More zeros, or those behind several dots, belong to a number that is written in groups.
 */
const DOTS = /(?<=^\+?\d+)\.00?$|\./g

/**
 * Strips separators and the international prefix ("+" or "00") from a phone number as hosts write it, for use in a JID.
 * A national number stays national.
 */
export const normalizePhoneNumber = (phone: unknown): string =>
  String(phone)
    .replace(SEPARATORS, '')
    .replace(AREA_CODE_SLASH, '')
    .replace(DOTS, '')
    .replace(/^(\+|00)/, '')
