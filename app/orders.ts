import type { BinaryNode, WASocket } from '../lib'
import type { Engine } from './engine'

/** More than there are guests at a wedding. */
const MAX_REPEATABLE = 2000

/** The ack or receipt for a message. `refusal` is the error code of a nack. */
export interface Answer {
  refusal?: string
}

/** One invitation that the web application has ordered, across all attempts to send it. */
export interface Order {
  /** Equal for orders with the same number, text and picture. */
  readonly idempotencyKey: string
  readonly messageId: string
  /** `sendMessage` has resolved in some attempt, so the stanza was written to the socket. */
  hasLeft: boolean
  answer?: Answer
  onAnswer?: () => void
}

/**
 * The answer that settles an order. The stanza of a send that threw may still have arrived and been acked, but its
 * content was not kept for retry receipts, so that order has to be sent again.
 */
export const finalAnswer = ({ answer, hasLeft }: Order): Answer | undefined =>
  hasLeft || answer?.refusal ? answer : undefined

/**
 * Makes retrying a failed order idempotent. Its message may have arrived after all, so the retry reuses the message id,
 * by which the guest's devices deduplicate.
 */
export const makeOrders = () => {
  const underWay = new Map<string, Order>()
  /** Orders that the web application will retry: they failed, or their `ok` was lost. Oldest first. */
  const repeatable = new Map<string, Order>()

  /** A failed order that is acked late is kept: the web application was told that it failed, and will retry it. */
  const takeAnswer = (messageId = '', answer: Answer) => {
    const order = underWay.get(messageId) ?? repeatable.get(messageId)
    if (!order || order.answer) return
    order.answer = answer
    if (answer.refusal) repeatable.delete(messageId)
    order.onAnswer?.()
  }

  /** Evicts unsent orders first, so that a batch of them can't push out the orders that a guest may have received. */
  const evictOne = () => {
    const all = [...repeatable.values()]
    const evicted = all.find(({ hasLeft }) => !hasLeft) ?? all[0]
    if (evicted) repeatable.delete(evicted.messageId)
  }

  /** Keeps an order that the web application will retry, unless it was cleared. */
  const keep = (order: Order) => {
    if (underWay.delete(order.messageId)) repeatable.set(order.messageId, order)
    if (repeatable.size > MAX_REPEATABLE) evictOne()
  }

  return {
    /**
     * Resumes the last order with the same key that has failed, or whose `ok` is on its way and may be lost, or else
     * creates one with `newId`.
     */
    begin(idempotencyKey: string, newId: string): Order {
      const open = [...repeatable.values(), ...[...underWay.values()].filter(finalAnswer)]
      const equal = open.filter(order => order.idempotencyKey === idempotencyKey)
      const order = equal.at(-1) ?? { idempotencyKey, messageId: newId, hasLeft: false }
      repeatable.delete(order.messageId)
      underWay.set(order.messageId, order)
      return order
    },

    /** Ends an attempt and returns the final answer. Without one the order is kept as failed. */
    end(order: Order): Answer | undefined {
      const answer = finalAnswer(order)
      if (!answer) keep(order)
      else if (answer.refusal) underWay.delete(order.messageId)
      return answer
    },

    /** Closes a confirmed order. Until the web application gets a reply, it is kept, and answered when retried. */
    close(messageId: string, isReplyDelivered: boolean): void {
      const order = underWay.get(messageId)
      if (order && !isReplyDelivered) keep(order)
      underWay.delete(messageId)
      if (isReplyDelivered) repeatable.delete(messageId)
    },

    /**
     * Listens for acks and receipts for the socket's whole life: one can arrive before its send has returned, after the
     * timeout, or on a later socket. A retry receipt counts too, since the engine answers it by resending.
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
      repeatable.clear()
    },
  }
}

export type Orders = ReturnType<typeof makeOrders>

/** Resolves when the order is answered, the socket ends or `ms` have passed, and removes its timer and listeners. */
export const waitForAnswer = (order: Order, socketEnded: AbortSignal, ms: number): Promise<void> =>
  new Promise(resolve => {
    if (order.answer || socketEnded.aborted) return resolve()
    const stop = () => {
      clearTimeout(timer)
      socketEnded.removeEventListener('abort', stop)
      order.onAnswer = undefined
      resolve()
    }
    // The last second by itself: when Android has stopped the process for long, the answer is read in it
    let timer = setTimeout(() => {
      timer = setTimeout(stop, 1000)
    }, ms - 1000)
    socketEnded.addEventListener('abort', stop)
    order.onAnswer = stop
  })
