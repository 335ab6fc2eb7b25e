/*
 * Builds an X.509 certificate from the inside out: each small helper returns one finished DER
 * value, which the next one takes as content. The constants below are computed while the module
 * loads, so they must stay after the helpers and in their present order. `createSelfSigned` can
 * stand above them because it reads them only when called.
 */
import { generateKeyPairSync, randomBytes, sign } from 'node:crypto'

/** A private key and its self-signed certificate, both in PEM. */
export interface SelfSigned {
  key: string
  certificate: string
}

/** A certificate for localhost, valid for a day. The DER is built by hand, since Node can only parse certificates. */
export function createSelfSigned(): SelfSigned {
  const { publicKey, privateKey } = generateKeyPairSync('ec', { namedCurve: 'prime256v1' })
  // X.509 fixes the order of these fields. Version 2 means v3, which extensions require; the
  // serial's first byte of 1 keeps it positive; and the same name as issuer and subject makes the
  // certificate self-issued.
  const body = sequence(
    explicit(0, integer(Buffer.of(2))),
    integer(Buffer.of(1, ...randomBytes(7))),
    ECDSA_WITH_SHA256,
    NAME,
    sequence(utcTime(-DAY), utcTime(DAY)),
    NAME,
    publicKey.export({ type: 'spki', format: 'der' }),
    explicit(3, sequence(ALTERNATIVE_NAMES, IS_AUTHORITY)),
  )
  // The signature covers the exact bytes of `body`, so nothing in it may change after this. The
  // algorithm stands both inside and outside the signed part, and the two must match.
  const certificate = sequence(body, ECDSA_WITH_SHA256, bitString(sign('sha256', body, privateKey)))
  const lines = certificate.toString('base64').match(/.{1,64}/g) ?? []
  return {
    key: privateKey.export({ type: 'pkcs8', format: 'pem' }).toString(),
    certificate: ['-----BEGIN CERTIFICATE-----', ...lines, '-----END CERTIFICATE-----', ''].join('\n'),
  }
}

const DAY = 24 * 60 * 60 * 1000

/** One DER value: tag, length, content. */
function der(tag: number, ...parts: Uint8Array[]): Buffer {
  const content = Buffer.concat(parts)
  if (content.length < 0x80) return Buffer.concat([Buffer.of(tag, content.length), content])
  const length = Buffer.alloc(2)
  length.writeUInt16BE(content.length)
  return Buffer.concat([Buffer.of(tag, 0x82), length, content])
}

const sequence = (...parts: Uint8Array[]) => der(0x30, ...parts)
const explicit = (number: number, part: Uint8Array) => der(0xa0 + number, part)
const octets = (part: Uint8Array) => der(0x04, part)
/**
 * The leading zero says that no bits of the last byte are unused.
 */
const bitString = (bytes: Uint8Array) => der(0x03, Buffer.of(0), bytes)
/** A leading zero keeps the number positive. */
const integer = (bytes: Uint8Array) => der(0x02, bytes[0]! & 0x80 ? Buffer.of(0) : Buffer.alloc(0), bytes)
const objectId = (...bytes: number[]) => der(0x06, Buffer.from(bytes))
const utcTime = (fromNow: number) => {
  // UTCTime has a two-digit year and no fraction: 2031-02-03T04:05:06.789Z becomes
  // 20310203040506789, and then 310203040506Z.
  const digits = new Date(Date.now() + fromNow).toISOString().replace(/\D/g, '')
  return der(0x17, Buffer.from(`${digits.slice(2, 14)}Z`))
}

const ECDSA_WITH_SHA256 = sequence(objectId(0x2a, 0x86, 0x48, 0xce, 0x3d, 0x04, 0x03, 0x02))
const COMMON_NAME = objectId(0x55, 0x04, 0x03)
const NAME = sequence(der(0x31, sequence(COMMON_NAME, der(0x0c, Buffer.from('loopback service')))))
/**
 * Clients compare the host they connect to with these entries: 0x82 tags a DNS name and 0x87 an IP
 * address as raw bytes.
 */
const ALTERNATIVE_NAMES = sequence(
  objectId(0x55, 0x1d, 0x11),
  octets(sequence(der(0x82, Buffer.from('localhost')), der(0x87, Buffer.of(127, 0, 0, 1)))),
)
const IS_AUTHORITY = sequence(objectId(0x55, 0x1d, 0x13), octets(sequence(der(0x01, Buffer.of(0xff)))))
