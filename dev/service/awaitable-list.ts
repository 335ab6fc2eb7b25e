interface Wait<T> {
  count: number
  matches: (item: T) => boolean
  found: T[]
  resolve: (items: T[]) => void
}

/** An append-only list whose items can be awaited. */
export class AwaitableList<T> {
  readonly all: T[] = []
  #waits: Wait<T>[] = []

  add(item: T): void {
    this.all.push(item)
    for (const { matches, found } of this.#waits) if (matches(item)) found.push(item)
    this.#waits = this.#waits.filter(wait => !this.#settle(wait))
  }

  /** Resolves with the matching items once there are `count` of them, those added earlier included. */
  untilCount(count: number, matches: (item: T) => boolean = () => true): Promise<T[]> {
    return new Promise(resolve => {
      const wait = { count, matches, found: this.all.filter(matches), resolve }
      if (!this.#settle(wait)) this.#waits.push(wait)
    })
  }

  #settle({ count, found, resolve }: Wait<T>): boolean {
    if (found.length >= count) resolve(found)
    return found.length >= count
  }
}
