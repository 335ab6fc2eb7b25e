import { expect, test, vi } from 'vitest'
import { sha256 } from '../common/crypto'
import { mutationKeys, subtractThenAdd } from './app-state-primitives'

vi.stubEnv('ZODADEZ_APP_STATE_KEYS_LABEL', 'keys')
vi.stubEnv('ZODADEZ_APP_STATE_HASH_LABEL', 'hash')

test('a key expands to its five known keys', () => {
  const keys = Object.entries(mutationKeys(Buffer.alloc(32, 7)))
  expect(Object.fromEntries(keys.map(([name, key]) => [name, key.toString('hex', 0, 4)]))).toEqual({
    indexKey: '8f71e363',
    valueEncryptionKey: 'd89a9d6c',
    valueMacKey: 'c2ca148a',
    snapshotMacKey: '75bd1c90',
    patchMacKey: 'ca8d5f84',
  })
})

test('the lanes of the LT hash wrap around without a carry, and the given hash stays as it is', () => {
  const full = Buffer.alloc(128, 255)
  const hash = subtractThenAdd(full, [Buffer.alloc(32, 1)], [Buffer.alloc(32, 2)])
  expect(sha256(hash).toString('hex')).toBe('ece3e2090b1d828e5fe2115da7429af2b1a87eee9e30934955f532c5484e60c2')
  expect(full).toEqual(Buffer.alloc(128, 255))
})
