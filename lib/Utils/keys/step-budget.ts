import { setImmediate as yieldToEventLoop } from 'node:timers/promises'
import type { StepBudget } from '../../Types/signal'

/** The widest gap of a chain twice, as a group message or one in the latest closed session needs it, and some to spare. */
const STEPS_A_STANZA = 4500
const STEPS_A_TURN = 500

/**
 * A sender chooses the counter of a message, and the chain must be walked up to it before the MAC can be checked, in
 * every session that the message may belong to. This bounds that work for one stanza.
 */
export function makeStepBudget(): StepBudget {
  let left = STEPS_A_STANZA
  let sinceYield = 0
  return {
    async spend(steps) {
      if (steps > left) throw new Error('Too many skipped messages in one stanza')
      left -= steps
      sinceYield += steps
      if (sinceYield < STEPS_A_TURN) return
      sinceYield = 0
      await yieldToEventLoop()
    },
  }
}
