interface Wait<T> {
  count: number
  wanted: (item: T) => boolean
  found: T[]
  done: (items: T[]) => void
}

/** A list that fills from outside and can be waited for. */
export class Arrivals<T> {
  readonly all: T[] = []
  #waits: Wait<T>[] = []

  add(item: T): void {
    this.all.push(item)
    for (const { wanted, found } of this.#waits) if (wanted(item)) found.push(item)
    this.#waits = this.#waits.filter(wait => !this.#end(wait))
  }

  /** The wanted items, as soon as there are `count` of them, counted from the beginning. */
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
