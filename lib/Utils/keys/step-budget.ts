import { setImmediate as yieldToEventLoop } from 'node:timers/promises'
import type { StepBudget } from '../../Types/signal'

/** Twice the maximum gap of 2,000, as a group message or one in the latest closed session needs, plus a margin. */
const STEPS_PER_STANZA = 4500
const STEPS_PER_TURN = 500

/**
 * The sender chooses a message's counter, and the chain must be ratcheted up to it before the MAC can be verified, in
 * every candidate session. This bounds that work per stanza.
 */
export function makeStepBudget(): StepBudget {
  let left = STEPS_PER_STANZA
  let sinceYield = 0
  return {
    async spend(steps) {
      if (steps > left) throw new Error('Too many skipped messages in one stanza')
      left -= steps
      sinceYield += steps
      if (sinceYield < STEPS_PER_TURN) return
      sinceYield = 0
      await yieldToEventLoop()
    },
  }
}
