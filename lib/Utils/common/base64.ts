/** The same memory as a `Buffer`, without a copy. */
const viewOf = (bytes: Uint8Array): Buffer => Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength)

export const toBase64 = (bytes: Uint8Array): string => viewOf(bytes).toString('base64')
export const toBase64url = (bytes: Uint8Array): string => viewOf(bytes).toString('base64url')
