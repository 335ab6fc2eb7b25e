import { expect, test, vi } from 'vitest'
import { logger, scriptedCore } from '../test-core'
import { sendMessagesAgain } from './answer-retries'
import type { ReceivingState } from './state'

test('a stranger who asks for many messages at once costs one look-up and gets none', async () => {
  const core = scriptedCore()
  const getLIDForPN = vi.fn(async () => null)
  const [assertSessions, relayMessage] = [vi.fn(), vi.fn()]
  Object.assign(core.signalRepository, { lidMapping: { getLIDForPN }, getSessionInfo: async () => null })
  const inner = Object.assign(core, { assertSessions, relayMessage, messageRetryManager: null })
  const config = { logger, getMessage: async () => undefined }
  const receipt = { tag: 'receipt', attrs: { from: '666@s.whatsapp.net' } }

  const ids = Array.from({ length: 1000 }, (_, id) => `${id}`)
  const key = { remoteJid: receipt.attrs.from, participant: receipt.attrs.from }
  await sendMessagesAgain({ inner, config } as unknown as ReceivingState, key, ids, receipt)
  expect(getLIDForPN).toHaveBeenCalledTimes(1)
  expect(assertSessions).toHaveBeenCalledTimes(1)
  expect(relayMessage).not.toHaveBeenCalled()
})
