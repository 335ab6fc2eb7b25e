export type Quota = ReturnType<typeof makeQuota>

/**
 * A capacity shared by many owners, with a dynamic threshold: each may hold half as much as is still free. A single owner
 * gets a third, and however many are at their threshold, a new one still gets a share. The amount that crosses the
 * threshold is still granted.
 */
export function makeQuota(capacity: number) {
  const held = new Map<string, number>()
  let total = 0

  function add(owner: string, amount: number): void {
    const sum = (held.get(owner) ?? 0) + amount
    if (sum) held.set(owner, sum)
    else held.delete(owner)
    total += amount
  }

  return {
    /** What all owners hold together. */
    get total(): number {
      return total
    },
    /** Returns a release function, or `undefined` when the owner has reached both their threshold and `guaranteed`. */
    take(owner: string, amount = 1, guaranteed = 0): (() => void) | undefined {
      if ((held.get(owner) ?? 0) >= Math.max(guaranteed, (capacity - total) / 2)) return undefined
      add(owner, amount)
      return () => add(owner, -amount)
    },
  }
}
