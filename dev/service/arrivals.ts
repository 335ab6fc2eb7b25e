interface Wait<T> {
  count: number
  wanted: (item: T) => boolean
  found: T[]
  done: (items: T[]) => void
}

/** An append-only list whose items can be awaited. */
export class Arrivals<T> {
  readonly all: T[] = []
  #waits: Wait<T>[] = []

  add(item: T): void {
    this.all.push(item)
    for (const { wanted, found } of this.#waits) if (wanted(item)) found.push(item)
    this.#waits = this.#waits.filter(wait => !this.#end(wait))
  }

  /** Resolves with the matching items once there are `count` of them, those added earlier included. */
  reach(count: number, wanted: (item: T) => boolean = () => true): Promise<T[]> {
    return new Promise(done => {
      const wait = { count, wanted, found: this.all.filter(wanted), done }
      if (!this.#end(wait)) this.#waits.push(wait)
    })
  }

  #end({ count, found, done }: Wait<T>): boolean {
    if (found.length >= count) done(found)
    return found.length >= count
  }
}
