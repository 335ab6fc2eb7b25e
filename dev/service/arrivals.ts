/** A list that fills from outside and can be waited for. */
export class Arrivals<T> {
  readonly all: T[] = []
  #waiting: { count: number; wanted: (item: T) => boolean; done: (items: T[]) => void }[] = []

  add(item: T): void {
    this.all.push(item)
    this.#waiting = this.#waiting.filter(({ count, wanted, done }) => {
      const found = this.all.filter(wanted)
      if (found.length < count) return true
      done(found)
      return false
    })
  }

  /** All wanted items, as soon as there are `count` of them, counted from the beginning. */
  reach(count: number, wanted: (item: T) => boolean = () => true): Promise<T[]> {
    const found = this.all.filter(wanted)
    if (found.length >= count) return Promise.resolve(found)
    return new Promise(done => this.#waiting.push({ count, wanted, done }))
  }
}
