/** High nibble: the message's version. Low nibble: the highest version that the sender supports. Both are 3. */
export const VERSION_BYTE = Buffer.from([0x33])
