/**
 * The "(0)" that is only dialled at home, blanks, dashes, brackets, a spreadsheet's "'", and the invisible direction
 * marks that copying from a right-to-left page leaves.
 */
const SEPARATORS = /\(0\)|[\s'\-()[\]\u00ad\u05be\u061c\u200b-\u2015\u202a-\u202e\u2060-\u2069\u2212]/g

/**
 * A slash with six or more digits behind it only groups them, as after a German area code. Any other stays, so that
 * "…67/8", a number with a second extension, does not become a stranger's.
 */
const GROUPING_SLASH = /\/(?=(?:[./]?\d){6})/g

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
    .replace(GROUPING_SLASH, '')
    .replace(DOTS, '')
    .replace(/^(\+|00)/, '')

/** The number in a JID with or without a device. */
export const userPart = (jid: string): string => jid.split(/[@:]/)[0] ?? ''
