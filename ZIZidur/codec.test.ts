/*
 * Checks the codec in two ways: over the whole schema with computed samples, and case by case with
 * bytes written out by hand. For the first, protobufjs loads the `.proto` files itself, sampleOf
 * fills each message type, and the resulting records and bytes are shared by the tests of the
 * first block, which compare them with a round trip and with the module from loadGeneratedModule.
 * The later blocks pin down presence, conversion, limits and odd input. Most comparisons are made
 * on hex or JSON text, so that a failure shows the bytes or values that differ.
 */
import { readdirSync } from 'node:fs'
import { fileURLToPath } from 'node:url'
import protobuf from 'protobufjs'
import { beforeAll, describe, expect, test } from 'vitest'
import { Long, longToNumber, longToString, proto } from './index'
import { loadGeneratedModule } from './test-static-codec'

type Plain = Record<string, unknown>

/**
 * The part of a message class that the tests call, common to this codec's classes and the
 * generated ones, so that typeAt can look up either.
 */
interface RecordType {
  encode(message: object): { finish(): Uint8Array }
  decode(bytes: Uint8Array): object
  fromObject(object: object): object
}

/**
 * Follows the path one name at a time: `Message.ImageMessage` reads `Message` from the schema,
 * then `ImageMessage` from that class.
 */
const typeAt = (path: string, schema: object = proto) =>
  path.split('.').reduce<object>((at, name) => Reflect.get(at, name), schema) as RecordType
const hex = (bytes: Uint8Array) => Buffer.from(bytes).toString('hex')
const hexOf = (type: Pick<RecordType, 'encode'>, message: object) => hex(type.encode(message).finish())
/**
 * Spaces are dropped, so the tests can group the bytes by field.
 */
const fromHex = (text: string) => Buffer.from(text.replaceAll(' ', ''), 'hex')

describe('every type of the schema', () => {
  const folder = fileURLToPath(new URL('.', import.meta.url))
  const files = readdirSync(folder).filter(name => name.endsWith('.proto'))
  // Without `keepCase` the parser turns field names into camel case, so the names that sampleOf
  // takes from here match the properties of the codec's messages.
  const root = new protobuf.Root().loadSync(files.map(file => folder + file))
  root.resolveAll()
  // Collects message types at every depth, each before the types nested in it, and leaves out
  // enums.
  const typesIn = (scope: protobuf.NamespaceBase): protobuf.Type[] =>
    scope.nestedArray.flatMap(item => (item instanceof protobuf.Type ? [item, ...typesIn(item)] : []))

  // Built once, before the tests run, and shared by them, so a test must not change a record or
  // its bytes.
  const samples = typesIn(root.lookup('proto') as protobuf.Namespace).map(type => {
    const path = type.fullName.slice('.proto.'.length)
    const ours = typeAt(path)
    const record = ours.fromObject(sampleOf(type))
    return { path, ours, record, bytes: Buffer.from(ours.encode(record).finish()) }
  })

  let generated: typeof proto
  beforeAll(async () => {
    generated = await loadGeneratedModule()
  })

  test('comes back whole from its bytes and from its JSON form', () => {
    // Guards the loops of this block: with no samples they would pass without checking anything.
    expect(samples).toHaveLength(498)
    for (const { path, ours, record, bytes } of samples) {
      expect(ours.decode(bytes), path).toStrictEqual(record)
      // The JSON form holds text for 64-bit values, enums and bytes, so this also checks that
      // fromObject turns such text back into the same values.
      expect(hexOf(ours, ours.fromObject(JSON.parse(JSON.stringify(record)))), path).toBe(hex(bytes))
    }
  })

  test('encodes to the same bytes and JSON as the code that protobufjs generates', () => {
    for (const { path, record, bytes } of samples) {
      const theirs = typeAt(path, generated)
      // The other encoder is given this codec's record, and the other decoder this codec's bytes,
      // so both directions are compared.
      expect(hexOf(theirs, record), path).toBe(hex(bytes))
      expect(JSON.stringify(theirs.decode(bytes)), path).toBe(JSON.stringify(record))
    }
  })

  // The tag `80 EA 30` is 106 · 128 + 48 · 16384 = 800000, which is 100000 << 3 with wire type 0.
  // The other tags add their wire type to the first byte, and 3 and 4 open and close the group.
  test('skips unknown fields of every wire type', () => {
    // Field 100,000 in each wire type: varint, 64-bit, length-delimited, a group holding a varint, and 32-bit.
    const unknown = fromHex(
      '80 EA 30 96 01  81 EA 30 0102030405060708  82 EA 30 01 FF  83 EA 30 08 01 84 EA 30  85 EA 30 01020304',
    )
    // Unknown fields stand on both sides, so a skip of the wrong length would either garble the
    // known fields or miss the end of the message.
    for (const { path, ours, record, bytes } of samples)
      expect(ours.decode(Buffer.concat([unknown, bytes, unknown])), path).toStrictEqual(record)
  })

  test('cut anywhere, fails or reads as exactly the fields before the cut', () => {
    for (const { path, ours, bytes } of samples)
      for (let end = 0; end < bytes.length; end += Math.ceil(bytes.length / 100)) {
        // The step keeps it to at most 100 cuts per sample: 250 bytes give a step of 3 and 84
        // cuts. The first cut is empty, and the whole message is never among them.
        const cut = bytes.subarray(0, end)
        let record: object
        try {
          record = ours.decode(cut)
        } catch (error) {
          expect(error, path).toBeInstanceOf(RangeError)
          continue
        }
        // A cut between two fields is a valid shorter message. Encoding the result again shows
        // that no field before the cut was lost and none was made up.
        expect(hexOf(ours, record), path).toBe(hex(cut))
      }
  })
})

/** A sample with every field set, to a value picked by its field number, and nested messages down to a small depth. */
function sampleOf(type: protobuf.Type, depth = 0): Plain {
  // `turn` shifts the choice, so the items of one list differ. String field 3 gets
  // `values.string[3]`, the text of 200 characters, and its next turn wraps round to index 0.
  const pick = (field: protobuf.Field, turn: number): unknown => {
    const choice = values[field.resolvedType instanceof protobuf.Enum ? 'enum' : field.type]
    if (choice) return choice[(field.id + turn) % choice.length]
    // A type name without an entry in `values` is a message. At depth 1 only fields 5, 11, 17 and
    // so on are kept, as (5 + 1) % 6 is 0; at depth 2 fields 9, 20 and so on, as (9 + 2) % 11 is
    // 0.
    return sampleOf(field.resolvedType as protobuf.Type, depth + 1)
  }
  // Nested messages get fewer fields with depth, or recursive types would never terminate.
  const fields = type.fieldsArray.filter(field => depth === 0 || (field.id + depth) % (1 + 5 * depth) === 0)
  return Object.fromEntries(
    fields.map(field => {
      // Numeric keys suit maps with string keys and with integer keys alike. As a varint, 70000
      // takes three bytes.
      if (field instanceof protobuf.MapField) return [field.name, { 1: pick(field, 0), 70000: pick(field, 1) }]
      return [field.name, field.repeated ? [0, 1, 2].map(turn => pick(field, turn)) : pick(field, 0)]
    }),
  )
}

/**
 * 300 is past the one-byte varints, 4294967296 is the first value that needs the upper 32 bits,
 * and the last two are the ends of the signed range.
 */
const longs = ['0', '1', '-1', '300', '4294967296', '1700000000000', '9223372036854775807', '-9223372036854775808']
/**
 * Chosen at the edges of each type: 127 and 128 lie on either side of the one-byte varint limit,
 * and the long string and byte array need a two-byte length. The finite floats are exact in 32
 * bits, or they would not come back equal. Removing the sign for `uint64` gives
 * 9223372036854775808, which is beyond the signed range. The enum numbers 99999 and -1 test values
 * without a name.
 */
const values: Record<string, unknown[]> = {
  string: ['', 'plain', 'größer als 127 👍', 'x'.repeat(200)],
  bytes: [Buffer.alloc(0), Buffer.from([0, 255, 128]), Buffer.alloc(150, 7)],
  bool: [true, false],
  uint32: [0, 1, 127, 128, 2 ** 31, 2 ** 32 - 1],
  int32: [0, 1, -1, 2 ** 31 - 1, -(2 ** 31)],
  fixed32: [0, 1, 2 ** 32 - 1],
  sfixed32: [0, -1, 2 ** 31 - 1],
  uint64: longs.map(text => text.replace('-', '')),
  int64: longs,
  fixed64: ['1700000000000'],
  sfixed64: longs,
  float: [0, -0.5, 1.5, Number.NaN, Number.POSITIVE_INFINITY],
  double: [0, -0.1, Math.PI, Number.NEGATIVE_INFINITY],
  enum: [0, 1, 2, 5, 99999, -1],
}

test('exports the types sorted by name, and enums that map names to numbers and back', () => {
  const names = Object.keys(proto)
  expect(names).toHaveLength(202)
  expect(names).toEqual(names.toSorted())
  // The reverse entries from number to name are not enumerable, so only the names are listed.
  expect(Object.keys(proto.PrivacySystemMessage)).toEqual(['E2EE_MSG', 'NE2EE_SELF', 'NE2EE_OTHER'])
  expect([proto.PrivacySystemMessage.E2EE_MSG, proto.PrivacySystemMessage[1], proto.PrivacySystemMessage[0]]).toEqual([
    1,
    'E2EE_MSG',
    undefined,
  ])
  // An enum table has no prototype, so an inherited property name is not mistaken for an enum
  // value.
  expect(Reflect.get(proto.KeepType, 'constructor')).toBeUndefined()
  expect(proto.Message.ImageMessage.getTypeUrl('')).toBe('/proto.Message.ImageMessage')
})

describe('presence', () => {
  test('a set field is written, whatever it holds, and an unset one reads as its default', () => {
    expect(hexOf(proto.Citation, { title: '' })).toBe('0a00')
    // Zero is a value and is written as tag `08` and byte `00`, while null and undefined both
    // count as unset.
    expect(hexOf(proto.ADVDeviceIdentity, { rawId: 0, timestamp: null, keyIndex: undefined })).toBe('0800')
    const citation = proto.Citation.create()
    // `rawId` is an optional field, so it gets no default on the prototype, unlike `type` of the
    // action below.
    expect(proto.ADVDeviceIdentity.create().rawId).toBeUndefined()
    expect([citation.title, hexOf(proto.Citation, citation)]).toEqual(['', ''])
    const action = proto.SyncActionValue.InteractiveMessageAction.create()
    expect(action.type).toBe(proto.SyncActionValue.InteractiveMessageAction.InteractiveMessageActionMode.DISABLE_CTA)
    expect(proto.WebMessageInfo.create().key).toBeUndefined()
  })

  test('keys stand in wire order after decode, in declaration order after fromObject', () => {
    // `AA 02` is 42 + 2 · 128 = 298, or 37 << 3 | 2: field 37 with length 0. It stands before
    // field 1, which decoding must show in the order of the keys.
    const bytes = fromHex('AA 02 00  0A 01 61')
    expect(Object.keys(proto.Message.decode(bytes))).toEqual(['viewOnceMessage', 'conversation'])
    const plain = { viewOnceMessage: {}, imageMessage: null, conversation: 'a' }
    expect(Object.keys(proto.Message.fromObject(plain))).toEqual(['conversation', 'viewOnceMessage'])
  })

  test('decoding keeps only the last value of an embedded message that occurs twice, but all members of a oneof', () => {
    // Both occurrences have tag `12`, field 2. The first holds only inner field 1 and the second
    // only inner field 2, so a decoder that merged them would return both.
    const hello = proto.HandshakeMessage.decode(fromHex('12 03 0A 01 01  12 03 12 01 02')).clientHello
    expect(hello).toEqual({ static: Buffer.of(2) })
    // Encoding does not look at the oneof either: both members are written and both are read back.
    const both = { embeddedMessage: { stanzaId: 'a' }, embeddedMusic: { title: 'b' } }
    const content = proto.EmbeddedContent.decode(proto.EmbeddedContent.encode(both).finish())
    expect(content.toJSON!()).toEqual(both)
  })

  test('a oneof accessor names the member that is set, and assigning to it clears the others', () => {
    const button = proto.HydratedTemplateButton.create({ urlButton: {}, callButton: {}, index: 1 })
    // Object.assign goes through the setters. Naming `callButton` deletes `urlButton`, and
    // undefined names no member, so `index`, the only member of `_index`, is deleted too.
    Object.assign(button, { hydratedButton: 'callButton', _index: undefined })
    expect(Object.keys(button)).toEqual(['callButton'])
    expect([button.hydratedButton, Reflect.get(button, '_index')]).toEqual(['callButton', undefined])
  })
})

describe('fromObject', () => {
  // Numbers wrap as in 32-bit arithmetic: -1 becomes 2 ** 32 - 1, 2 ** 32 + 5 becomes 5, and text
  // is parsed and then truncated. The same -1 in two 64-bit fields comes out by the field's type,
  // unsigned for `fileLength` and signed for `mediaKeyTimestamp`. An unknown enum name is dropped
  // from a single field but becomes `UNKNOWN` in a list, while an unknown number is kept. Any
  // non-empty text counts as true, even `'false'`.
  test.each([
    ['Message', { conversation: 0.5 }, { conversation: '0.5' }],
    [
      'Message.ImageMessage',
      { viewOnce: 'false', height: -1, width: ' 12.9 ' },
      { viewOnce: true, height: 4294967295, width: 12 },
    ],
    ['Message.ImageMessage', { height: Number.NaN, width: 2 ** 32 + 5 }, { height: 0, width: 5 }],
    [
      'Message.ImageMessage',
      { fileLength: -1, mediaKeyTimestamp: -1 },
      { fileLength: '18446744073709551615', mediaKeyTimestamp: '-1' },
    ],
    ['Message.ImageMessage', { fileLength: { low: -1, high: 0 } }, { fileLength: '4294967295' }],
    [
      'Message.ImageMessage',
      { mediaKey: [1, 2], fileSha256: 'AQI=', fileEncSha256: 5 },
      { mediaKey: 'AQI=', fileSha256: 'AQI=' },
    ],
    ['ADVDeviceIdentity', { accountType: 'HOSTED', deviceType: 7 }, { accountType: 'HOSTED', deviceType: 7 }],
    ['ADVDeviceIdentity', { accountType: 'constructor', deviceType: '1' }, {}],
    ['BotCapabilityMetadata', { capabilities: ['no such name', 99] }, { capabilities: ['UNKNOWN', 99] }],
    ['WebMessageInfo', { labels: '', messageStubParameters: 0, userReceipt: false }, {}],
  ])('%s converts %j to %j', (path, plain, json) => {
    // Compared as JSON, so that the table can state 64-bit values, enums and bytes as plain text.
    expect(JSON.parse(JSON.stringify(typeAt(path).fromObject(plain)))).toEqual(json)
  })

  test.each([
    ['HistorySync', { conversations: 'all' }, '.proto.HistorySync.conversations: array expected'],
    ['HistorySync', { conversations: [null] }, '.proto.HistorySync.conversations: object expected'],
    [
      'Message.LiveLocationMessage',
      { contextInfo: 0 },
      '.proto.Message.LiveLocationMessage.contextInfo: object expected',
    ],
    ['Config', { field: { 1: true } }, '.proto.Config.field: object expected'],
    ['Message.ImageMessage', { mediaKey: 'no base64!' }, 'invalid encoding'],
  ])('%s refuses %j', (path, plain, message) => {
    expect(() => typeAt(path).fromObject(plain)).toThrow(message)
  })

  test('returns an instance of the type as it is, and does not copy byte fields', () => {
    const record = proto.ADVDeviceIdentity.create({ rawId: 1 })
    // Callers share the record and the byte array with the result, so a later change to one shows
    // in the other.
    expect(proto.ADVDeviceIdentity.fromObject(record)).toBe(record)
    const mediaKey = Buffer.of(1)
    expect(proto.Message.ImageMessage.fromObject({ mediaKey }).mediaKey).toBe(mediaKey)
  })
})

test("toObject's options add defaults and oneof names, and convert 64-bit values, enums and bytes", () => {
  const psa = proto.StatusPSA.create()
  expect(proto.StatusPSA.toObject(psa, { defaults: true, longs: String })).toEqual({ campaignId: '0' })
  const { InteractiveMessageAction } = proto.SyncActionValue
  expect(InteractiveMessageAction.toObject({}, { defaults: true, enums: String })).toEqual({ type: 'DISABLE_CTA' })
  // `_version` is the synthetic oneof of an optional field. It appears here because `oneofs` adds
  // the name of the set member for such groups too.
  expect(Object.keys(proto.Config.toObject({ version: 1 }, { objects: true, oneofs: true }))).toEqual([
    'field',
    'version',
    '_version',
  ])
  expect(proto.WebMessageInfo.toObject({}, { arrays: true })).toMatchObject({ labels: [] })
  const image = { mediaKey: Buffer.of(1, 2), fileLength: Long.MAX_UNSIGNED_VALUE }
  expect(proto.Message.ImageMessage.toObject(image)).toEqual(image)
  // 2 ** 64 - 1 has no exact double, so as a number it is rounded up to 2 ** 64.
  expect(proto.Message.ImageMessage.toObject(image, { bytes: Array, longs: Number })).toEqual({
    mediaKey: [1, 2],
    fileLength: 2 ** 64,
  })
})

test("converts 64-bit values as signed or unsigned by their field's type, not by their own flag", () => {
  const allSet = Long.MAX_UNSIGNED_VALUE
  expect([longToString(allSet, true), longToString(allSet)]).toEqual(['18446744073709551615', '-1'])
  expect([longToNumber(allSet, true), longToNumber(allSet)]).toEqual([2 ** 64, -1])
  for (const text of longs) expect(longToString(Long.fromString(text))).toBe(text)
  // This is -(2 ** 53 + 1), which a double cannot hold, so a conversion by way of a number would
  // change the last digit.
  expect(longToString(Long.fromString('-9007199254740993'))).toBe('-9007199254740993')
  // The value carries the unsigned flag and would read as 9223372036854775808 by itself; the
  // signed field decides.
  expect(JSON.stringify(proto.SignedPreKeyRecordStructure.create({ timestamp: Long.MIN_VALUE.toUnsigned() }))).toBe(
    '{"timestamp":"-9223372036854775808"}',
  )
})

describe('malicious input', () => {
  test('rejects messages and unknown groups that are nested deeper than 100 levels', () => {
    // Each pass adds two levels, the wrapper in `viewOnceMessage` and the message inside it, hence
    // the step of 2 and the even counts in the tests.
    const record = (levels: number) => {
      let message: proto.Message = { conversation: 'core' }
      for (let level = 0; level < levels; level += 2) message = { viewOnceMessage: { message } }
      return message
    }
    // Builds the same nesting as `record`, but from the inside out and without the codec's
    // encoder, so that decoding can be tested beyond the encoder's limit. Even levels add tag
    // `0x0a`, field 1 of the wrapper, and odd ones `0x12a`, field 37 of the message.
    const bytes = (levels: number, core = fromHex('0A 04 63 6F 72 65')) => {
      let message = core
      for (let level = 0; level < levels; level++)
        message = Buffer.from(
          new protobuf.Writer()
            .uint32(level % 2 ? 0x12a : 0x0a)
            .bytes(message)
            .finish(),
        )
      return message
    }
    expect(hexOf(proto.Message, record(100))).toBe(hex(bytes(100)))
    const json = JSON.stringify(proto.Message.decode(bytes(100)))
    expect(hexOf(proto.Message, proto.Message.fromObject(JSON.parse(json)))).toBe(hex(bytes(100)))

    const tooDeep = /deeper than 100|nesting depth/
    expect(() => proto.Message.decode(bytes(102))).toThrow(tooDeep)
    // A byte of 3 is a tag with wire type 3, so each one opens another group inside the last.
    const groups = (count: number) => Buffer.alloc(count, 3)
    expect(() => proto.Message.decode(groups(100_000))).toThrow(tooDeep)
    // 60 messages and 60 groups are each within the limit, so this fails only if both count
    // towards the same depth.
    expect(() => proto.Message.decode(bytes(60, groups(60)))).toThrow(tooDeep)
    // 102 is the first even count past the limit. At 20,000 levels the error must still be the
    // depth error and not a stack overflow.
    for (const operation of [proto.Message.encode, proto.Message.fromObject, proto.Message.toObject])
      for (const levels of [102, 20_000]) expect(() => operation(record(levels))).toThrow(tooDeep)
  })

  // The bar marks where the inner message ends. In the first row the string claims 5 bytes with
  // none left, and exactly 5 bytes follow the bar, so a reader that checked only the end of the
  // whole buffer would swallow the next field without an error.
  test.each([
    ['a string', 'Message', '1A 02 0A 05 | 0A 03 61 62 63'],
    ['an embedded message', 'Message', '1A 03 8A 01 05 | 0A 03 61 62 63'],
    ['a varint', 'Message', '1A 02 28 80 | 01'],
    ['a packed list', 'Message.ImageMessage', 'B2 01 01 80 | 01'],
    ['a map entry', 'Config', '0A 02 08 80 | 01'],
  ])('rejects %s that runs past the end of its message', (_, path, bytes) => {
    expect(() => typeAt(path).decode(fromHex(bytes.replace('|', '')))).toThrow(RangeError)
  })

  test('treats the keys "__proto__" and "constructor" as data (prototype pollution)', () => {
    // JSON.parse makes `__proto__` an ordinary own property, whereas in an object literal it would
    // set the prototype.
    const plain = JSON.parse('{"conversation":"a","__proto__":{"imageMessage":{}},"constructor":{"x":1}}')
    for (const record of [proto.Message.create(plain), proto.Message.fromObject(plain)]) {
      expect(Object.getPrototypeOf(record)).toBe(proto.Message.prototype)
      expect(hexOf(proto.Message, record)).toBe('0a0161')
    }
    const { MusicUserIdAction } = proto.SyncActionValue
    const json = '{"musicUserIdMap":{"__proto__":"a","constructor":"b"}}'
    const action = MusicUserIdAction.fromObject(JSON.parse(json))
    expect(JSON.stringify(MusicUserIdAction.decode(MusicUserIdAction.encode(action).finish()))).toBe(json)
  })

  test('decodes invalid UTF-8 and overlong varints without shifting the fields behind them', () => {
    expect(proto.Message.decode(fromHex('0A 02 61 FF')).conversation).toBe('a\ufffd')
    // A lone surrogate has no UTF-8 form and is written as the replacement character, three bytes
    // long, so the length in front must be 3 as well.
    expect(hexOf(proto.Message, { conversation: '\ud83d' })).toBe('0a03efbfbd')
    // The varint takes seven bytes and holds 5 + 2 ** 42. Only the low 32 bits, 5, are kept, but
    // all seven bytes must be consumed for field 3 to be found behind them.
    expect(proto.ADVDeviceIdentity.decode(fromHex('08 85 80 80 80 80 80 01  18 07')).toJSON!()).toEqual({
      rawId: 5,
      keyIndex: 7,
    })
  })
})

test('decodes bytes to Buffers, and encodes bytes or base64 text', () => {
  // A plain Uint8Array as input, so the Buffer in the result cannot simply stem from the type of
  // the input.
  const bytes = new Uint8Array(fromHex('0A 02 01 02'))
  expect(Buffer.isBuffer(proto.ADVSignedDeviceIdentity.decode(bytes).details)).toBe(true)
  expect(hexOf(proto.ADVSignedDeviceIdentity, { details: 'AQI=' })).toBe('0a020102')
  expect(() => hexOf(proto.ADVSignedDeviceIdentity, { details: 'A QI' })).toThrow('invalid encoding')
})
