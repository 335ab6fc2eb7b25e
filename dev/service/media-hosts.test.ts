/*
 * Uploads to a loopback media host and checks both the status codes and what ends up stored.
 */
import { createHash } from 'node:crypto'
import { expect, it } from 'vitest'
import { startService } from './index'

it('takes only files that match their token, from clients with a credential', async () => {
  const service = await startService()
  const [host] = service.media.hosts
  const file = Buffer.from('a sealed picture')
  // The host compares the token with the base64url SHA-256 of the body, so it has to be derived
  // from `file`.
  const token = createHash('sha256').update(file).digest('base64url')
  const upload = async (body: Buffer, auth: string) => {
    const query = new URLSearchParams({ auth, token })
    const reply = await fetch(`https://${host!.hostname}/mms/image/${token}?${query}`, { method: 'POST', body })
    return reply.status
  }
  const credential = service.media.issueCredential()

  // The body is right here, so only the credential can cause the 401.
  expect(await upload(file, 'guessed')).toBe(401)
  expect(await upload(Buffer.from('another picture'), credential)).toBe(415)
  expect(service.files.size).toBe(0)
  expect(await upload(file, credential)).toBe(200)
  expect([...service.files.values()]).toEqual([file])
  await service.stop()
})
