/*
 * Compares a round trip through the binary stanza codec with one through JSON on the same message.
 * The sample is built once when the module loads, and its base64 copy is made before the timing
 * starts. Both sides therefore handle equal content, each in the form that suits it.
 */
import { type BinaryNode, decodeDecompressedBinaryNode, encodeBinaryNode } from '../lib/WABinary'
import { type Measurement, timeRatio } from './measure'

/** The stanza codec against JSON, whose binary content is converted to base64 outside the timing. */
export default async function measureStanza(): Promise<Measurement[]> {
  const json = withBase64(message)
  // The decoder takes the stanza without the first byte that the encoder writes, hence
  // `subarray(1)`.
  const ratio = await timeRatio(
    () => decodeDecompressedBinaryNode(encodeBinaryNode(message).subarray(1)),
    () => JSON.parse(JSON.stringify(json)),
    60,
  )
  return [{ name: 'encode and decode a message stanza', value: ratio, limit: 0.7 }]
}

const bytes = (length: number) => Buffer.alloc(length, 'some bytes')

const forDevice = (jid: string, type: string, length: number): BinaryNode => ({
  tag: 'to',
  attrs: { jid },
  content: [{ tag: 'enc', attrs: { v: '2', type, mediatype: 'image' }, content: bytes(length) }],
})

/** A picture for two devices of a guest and two of the host's own, about 1.5 kB. */
const message: BinaryNode = {
  tag: 'message',
  attrs: { id: '3EB0C431C26A1916E07E9A', to: '4915123456789@s.whatsapp.net', type: 'media' },
  content: [
    {
      tag: 'participants',
      attrs: {},
      content: [
        forDevice('4917098765432@s.whatsapp.net', 'msg', 290),
        forDevice('4917098765432:11@s.whatsapp.net', 'msg', 290),
        forDevice('4915123456789@s.whatsapp.net', 'msg', 260),
        forDevice('4915123456789:27@s.whatsapp.net', 'pkmsg', 400),
      ],
    },
    { tag: 'device-identity', attrs: {}, content: bytes(180) },
  ],
}

/**
 * Copies the tree instead of changing it, since the codec still needs the binary original. Left as
 * a Buffer, content would be stringified as an array of numbers; as base64, 400 bytes become 536
 * characters.
 */
function withBase64(node: BinaryNode): unknown {
  const { content } = node
  if (Array.isArray(content)) return { ...node, content: content.map(withBase64) }
  return content instanceof Uint8Array ? { ...node, content: Buffer.from(content).toString('base64') } : node
}
