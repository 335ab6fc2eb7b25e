import { deflateSync } from 'node:zlib'
import { PrivateKey } from '@signalapp/libsignal-client'
import { pino } from 'pino'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { answerClientHello, CONNECTION_HEADER, generateAgreementKeys, publicBytes } from '../../../dev/service/noise'
import { proto } from '../../../ZIZidur'
import { type BinaryNode, encodeBinaryNode } from '../../WABinary'
import { Curve } from '../common/crypto'
import { makeNoiseHandler } from './noise-handler'

const { HandshakeMessage, CertChain } = proto
const logger = pino({ level: 'silent' })
const [root, intermediate, stranger] = [PrivateKey.generate(), PrivateKey.generate(), PrivateKey.generate()]
const staticKeys = generateAgreementKeys()

beforeEach(() => vi.stubEnv('ZODADEZ_ROOT_KEY', root.getPublicKey().getPublicKeyBytes().toString('hex')))
afterEach(() => vi.unstubAllEnvs())

interface Chain {
  rootSigner?: PrivateKey
  leafSigner?: PrivateKey
  issuerSerial?: number
  leafKey?: Uint8Array
}

function issue({ rootSigner = root, leafSigner = intermediate, issuerSerial = 0, leafKey }: Chain = {}): Uint8Array {
  const certify = (signer: PrivateKey, content: proto.CertChain.NoiseCertificate.Details) => {
    const details = CertChain.NoiseCertificate.Details.encode(content).finish()
    return { details, signature: signer.sign(Buffer.from(details)) }
  }
  return CertChain.encode({
    intermediate: certify(rootSigner, { issuerSerial, key: intermediate.getPublicKey().getPublicKeyBytes() }),
    leaf: certify(leafSigner, { issuerSerial: 1, key: leafKey ?? publicBytes(staticKeys) }),
  }).finish()
}

/** Runs the handshake with a server that presents these certificates. */
function connect(certificates = issue(), routingInfo?: Uint8Array) {
  const keyPair = Curve.generateKeyPair()
  const noiseKey = Curve.generateKeyPair()
  const noise = makeNoiseHandler({ keyPair, NOISE_HEADER: CONNECTION_HEADER, logger, routingInfo })
  const firstFrame = noise.encodeFrame(Buffer.from('hello'))

  const service = answerClientHello(keyPair.public, { staticKeys, certificates })
  const ownStatic = noise.processHandshake(HandshakeMessage.create({ serverHello: service.serverHello }), noiseKey)
  const { clientStatic, clientPayload, channel } = service.finish({
    static: ownStatic,
    payload: noise.encrypt(Buffer.from('who I am')),
  })
  expect(Buffer.from(clientPayload).toString()).toBe('who I am')
  expect(Buffer.compare(clientStatic, noiseKey.public)).toBe(0)
  noise.finishInit()
  return { noise, channel, firstFrame }
}

const frame = (payload: Uint8Array) => Buffer.concat([Buffer.from([0, payload.length >> 8, payload.length]), payload])

test('begins the connection with the header, and with the routing information before it', () => {
  const hello = frame(Buffer.from('hello'))
  expect(connect().firstFrame).toEqual(Buffer.concat([CONNECTION_HEADER, hello]))
  expect(connect(issue(), Buffer.from([7, 8, 9])).firstFrame).toEqual(
    Buffer.concat([Buffer.from([69, 68, 0, 1, 0, 0, 3, 7, 8, 9]), CONNECTION_HEADER, hello]),
  )
})

test.each<[string, Chain, string]>([
  [
    'a leaf that another key has signed',
    { leafSigner: stranger, rootSigner: stranger },
    'noise certificate signature invalid',
  ],
  [
    'an intermediate that another root has signed',
    { rootSigner: stranger },
    'noise intermediate certificate signature invalid',
  ],
  ['another issuer serial', { issuerSerial: 1 }, 'certification match failed'],
  ["another server's key", { leafKey: publicBytes(generateAgreementKeys()) }, 'certification match failed'],
])('refuses a certificate chain with %s', (_name, chain, message) => {
  expect(() => connect(issue(chain))).toThrow(expect.objectContaining({ message, output: { statusCode: 400 } }))
})

test('without a whole root key no server is trusted, and the error names the setting', () => {
  vi.stubEnv('ZODADEZ_ROOT_KEY', 'abcd')
  expect(() => connect()).toThrow('ZODADEZ_ROOT_KEY')
})

test.each([1, 1000, 1e6])(
  'reads all frames in order, past broken and slow ones, from pieces of %d bytes',
  async size => {
    const { noise, channel } = connect()
    const stanza = (tag: string) => encodeBinaryNode({ tag, attrs: {}, content: Buffer.alloc(400) })
    const slow = Buffer.concat([Buffer.of(2), deflateSync(stanza('slow').subarray(1))])
    const noStanza = Buffer.from([0, 248, 5, 255])
    const frames = [stanza('broken'), slow, stanza('second'), noStanza, stanza('last')].map(channel.seal)
    frames[0]![0]! ^= 1
    const stream = Buffer.concat(frames.map(frame))

    const received: string[] = []
    const onFrame = (node: Uint8Array | BinaryNode) => received.push((node as BinaryNode).tag)
    const onUnreadable = () => received.push('unreadable')
    const pieces = Array.from({ length: Math.ceil(stream.length / size) }, (_, at) =>
      stream.subarray(at * size, (at + 1) * size),
    )
    await Promise.all(pieces.map(piece => noise.decodeFrame(piece, onFrame, onUnreadable)))
    expect(received).toEqual(['unreadable', 'slow', 'second', 'unreadable', 'last'])
  },
)

test('without an error callback a broken frame rejects the call, and the next call reads on', async () => {
  const { noise, channel } = connect()
  const frames = ['broken', 'next'].map(tag => channel.seal(encodeBinaryNode({ tag, attrs: {} })))
  frames[0]![0]! ^= 1
  const onFrame = vi.fn()
  await expect(noise.decodeFrame(new Uint8Array(Buffer.concat(frames.map(frame))), onFrame)).rejects.toThrow(
    'authenticate',
  )
  await noise.decodeFrame(new Uint8Array(), onFrame)
  expect(onFrame.mock.calls).toMatchObject([[{ tag: 'next' }]])
})

test('two sides read each other only with the same header, hash and key', () => {
  const keyPair = Curve.generateKeyPair()
  const side = ({ header = 'head', hashed = 'said', secret = 'secret' } = {}) => {
    const noise = makeNoiseHandler({ keyPair, NOISE_HEADER: Buffer.from(header), logger })
    noise.authenticate(Buffer.from(hashed))
    noise.mixIntoKey(Buffer.from(secret))
    return noise
  }
  const ciphertext = side().encrypt(Buffer.of(7))
  expect(side().decrypt(ciphertext)).toEqual(Buffer.of(7))
  for (const differs of ['header', 'hashed', 'secret']) {
    expect(() => side({ [differs]: 'other' }).decrypt(ciphertext)).toThrow('authenticate')
  }
  expect(side().encodeFrame(Buffer.of(7))).toEqual(Buffer.from('head\0\0\x01\x07'))
})

test("after the handshake it encrypts and decrypts with the transport's keys", () => {
  const { noise, channel } = connect()
  expect(channel.open(noise.encrypt(Buffer.of(1)))).toEqual(Buffer.of(1))
  expect(noise.decrypt(channel.seal(Buffer.of(2)))).toEqual(Buffer.of(2))
})

test('an oversized frame is refused without using up a nonce', () => {
  const { noise, channel } = connect()
  expect(() => noise.encodeFrame(Buffer.alloc(2 ** 24 - 16))).toThrow('do not fit into a frame')
  expect(channel.open(noise.encodeFrame(Buffer.from('next')).subarray(3)).toString()).toBe('next')
})
