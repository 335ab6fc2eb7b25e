import { expect, test } from 'vitest'
import { getAllBinaryNodeChildren } from '../WABinary'
import { executeWMexQuery } from './mex'

const ask = (result: unknown, path = 'xwa2_newsletter_join_v2') =>
  executeWMexQuery(
    { id: 'J', empty: null, left: undefined },
    '42',
    path,
    async ({ attrs, content }) => {
      expect(attrs).toMatchObject({ id: '1.2-3', xmlns: 'w:mex' })
      expect(String(getAllBinaryNodeChildren({ tag: '', attrs, content })[0]?.content)).toBe(
        '{"variables":{"id":"J","empty":null}}',
      )
      const answer = result === undefined ? undefined : Buffer.from(JSON.stringify(result))
      return { tag: 'iq', attrs: {}, content: [{ tag: 'result', attrs: {}, content: answer }] }
    },
    () => '1.2-3',
  )

test('a GraphQL query returns the value at the data path, null included', async () => {
  expect(await ask({ errors: [], data: { xwa2_newsletter_join_v2: { id: 'J' } } })).toEqual({ id: 'J' })
  expect(await ask({ data: { xwa2_newsletter_join_v2: null } })).toBeNull()
  expect(await ask({ data: { a: 1 } }, '')).toEqual({ a: 1 })
})

const unexpected = 'Failed to newsletter join v2, unexpected response structure.'
test.each([
  [{ errors: [{ message: 'a' }, {}] }, 'GraphQL server error: a, Unknown error', 400],
  [{ errors: [{ message: 'a', extensions: { error_code: 404 } }] }, 'GraphQL server error: a', 404],
  [{ data: { toString: 'not asked for' } }, unexpected, 400],
  [{ data: null }, unexpected, 400],
  [null, unexpected, 400],
  [undefined, unexpected, 400],
])('rejects the result %j: %s', async (result, message, statusCode) => {
  await expect(ask(result)).rejects.toMatchObject({ message, output: { statusCode } })
})
