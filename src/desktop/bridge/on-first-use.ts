/** Something that is made when it is first asked for. A failed try is forgotten: the next use tries again. */
export class OnFirstUse<T> {
  /** What was made; asking for this makes nothing. */
  current?: T
  readonly #make: () => Promise<T>
  #making?: Promise<T>

  constructor(make: () => Promise<T>) {
    this.#make = make
  }

  get(): Promise<T> {
    this.#making ??= this.#make().then(
      made => (this.current = made),
      error => {
        this.#making = undefined
        throw error
      },
    )
    return this.#making
  }
}
