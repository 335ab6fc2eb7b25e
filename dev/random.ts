/**
 * The PRNG for randomised tests. It is seeded, so a failure is reproducible; `SEED=5 npm test` tries other schedules.
 */
export function seededRandom(seed = 1) {
  let state = seed + 1000 * Number(process.env.SEED ?? 0)
  // A Weyl sequence through an integer hash: neighbouring seeds give unrelated numbers
  const fraction = (): number => {
    state = (state + 0x9e3779b9) | 0
    const mixed = Math.imul(state ^ (state >>> 16), 0x85ebca6b)
    const again = Math.imul(mixed ^ (mixed >>> 13), 0xc2b2ae35)
    return ((again ^ (again >>> 16)) >>> 0) / 2 ** 32
  }
  const below = (limit: number): number => Math.floor(fraction() * limit)
  return { fraction, below, pick: <T>(list: readonly T[]): T => list[below(list.length)]! }
}
