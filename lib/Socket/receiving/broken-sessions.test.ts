import { expect, test } from 'vitest'
import { scriptedCore } from '../test-core'
import { dropSession } from './broken-sessions'

test('a broken session is deleted only after the message being sent has left', async () => {
  const core = scriptedCore()
  const done: string[] = []
  Object.assign(core.signalRepository, { deleteSession: async ([jid]: string[]) => done.push(`dropped ${jid}`) })
  const leaving = core.authState.keys.transaction(async () => {
    await new Promise(resolve => setTimeout(resolve, 20))
    done.push('left')
  }, core.user.id)
  await dropSession({ inner: core } as never, '200@s.whatsapp.net')
  await leaving
  expect(done).toEqual(['left', 'dropped 200@s.whatsapp.net'])
})
