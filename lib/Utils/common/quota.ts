export type Quota = ReturnType<typeof makeQuota>

/** A bound that many share, and of which no single owner can take all. The amount that crosses a limit is still granted. */
export function makeQuota(limits: { each: number; total: number }) {
  const held = new Map<string, number>()
  let total = 0

  function add(owner: string, amount: number): void {
    const sum = (held.get(owner) ?? 0) + amount
    if (sum) held.set(owner, sum)
    else held.delete(owner)
    total += amount
  }

  return {
    /** Gives what releases the amount again, or nothing when a limit has been reached. */
    take(owner: string, amount = 1): (() => void) | undefined {
      if (total >= limits.total || (held.get(owner) ?? 0) >= limits.each) return undefined
      add(owner, amount)
      return () => add(owner, -amount)
    },
  }
}
