import type { BinaryNode, WASocket } from '../lib'
import type { Engine } from './engine'

/** More than there are guests at a wedding. */
const FAILED_KEPT = 2000

/** What the service has said of a message: that it has it, or the code with which it refuses it. */
export interface Answer {
  refusal?: string
}

/** One invitation that the web application has ordered, through all attempts at it. */
export interface Order {
  /** Equal for orders with the same number, text and picture. */
  readonly fingerprint: string
  readonly messageId: string
  /** Some attempt has written its stanza. */
  hasLeft: boolean
  answer?: Answer
  onAnswer?: () => void
}

/**
 * The answer with which an order is over. The stanza of a send that failed may have got through and be confirmed, but
 * its content is not kept for a retry receipt: that order still has to be sent.
 */
export const finalAnswer = ({ answer, hasLeft }: Order): Answer | undefined =>
  hasLeft || answer?.refusal ? answer : undefined

/**
 * Makes it idempotent to give a failed order again. Its message may have arrived all the same, so it keeps its id, and
 * devices take one id as one message.
 */
export const makeOrders = () => {
  const underWay = new Map<string, Order>()
  /** Oldest first. */
  const failed = new Map<string, Order>()

  /** An order that is confirmed late stays: the web application was told of a failure, and will give it again. */
  const takeAnswer = (messageId = '', answer: Answer) => {
    const order = underWay.get(messageId) ?? failed.get(messageId)
    if (!order || order.answer) return
    order.answer = answer
    if (answer.refusal) failed.delete(messageId)
    order.onAnswer?.()
  }

  /** A batch that never left must not evict the orders that a guest may have got. */
  const evictOne = () => {
    const all = [...failed.values()]
    const evicted = all.find(({ hasLeft }) => !hasLeft) ?? all[0]
    if (evicted) failed.delete(evicted.messageId)
  }

  return {
    /** Takes up an equal order that has failed, or else begins one under the new id. */
    begin(fingerprint: string, newId: string): Order {
      const equal = [...failed.values()].filter(order => order.fingerprint === fingerprint)
      const order = equal.find(({ hasLeft }) => hasLeft) ??
        equal[0] ?? { fingerprint, messageId: newId, hasLeft: false }
      failed.delete(order.messageId)
      underWay.set(order.messageId, order)
      return order
    },

    /** Ends an attempt and gives the final answer. Without one the order is kept, unless its account is gone. */
    end(order: Order): Answer | undefined {
      const answer = finalAnswer(order)
      if (underWay.delete(order.messageId) && !answer) failed.set(order.messageId, order)
      if (failed.size > FAILED_KEPT) evictOne()
      return answer
    },

    /**
     * Hears acks and receipts for the whole life of a socket: one can come before its send has returned, after the time
     * limit, or on a later socket. A retry receipt counts too, since the engine answers it with the message.
     */
    listenTo({ ws }: WASocket, { getBinaryNodeChild, getBinaryNodeChildren }: Engine): void {
      ws.on('CB:ack,class:message', ({ attrs }: BinaryNode) => takeAnswer(attrs.id, { refusal: attrs.error }))
      ws.on('CB:receipt', (receipt: BinaryNode) => {
        const items = getBinaryNodeChildren(getBinaryNodeChild(receipt, 'list'), 'item')
        for (const { attrs } of [receipt, ...items]) takeAnswer(attrs.id, {})
      })
    },

    clear(): void {
      underWay.clear()
      failed.clear()
    },
  }
}

export type Orders = ReturnType<typeof makeOrders>

/** Ends with the order's answer, with the socket or after `ms`, and leaves no timer or listener behind. */
export const waitForAnswer = (order: Order, socketEnded: AbortSignal, ms: number): Promise<void> =>
  new Promise(resolve => {
    if (order.answer || socketEnded.aborted) return resolve()
    const stop = () => {
      clearTimeout(timer)
      socketEnded.removeEventListener('abort', stop)
      order.onAnswer = undefined
      resolve()
    }
    const timer = setTimeout(stop, ms)
    socketEnded.addEventListener('abort', stop)
    order.onAnswer = stop
  })
