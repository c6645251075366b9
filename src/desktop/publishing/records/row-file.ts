import { existsSync, readFileSync } from 'node:fs'
import { replaceFileSync } from '../../base/files.ts'

/**
 * Lists of rows in memory and in one file, the same in both: a change that can't be saved didn't happen. Rows stay the
 * same objects, and each keeps its text, so that a change writes anew only the rows that it touched.
 */
export class RowFile<State extends { [list in keyof State]: object[] }> {
  readonly state: State
  readonly #file: string
  readonly #texts = new WeakMap<object, string>()

  /** `read` makes the lists out of what the file holds, or throws; then the file stays as it is. */
  constructor(file: string, read: (stored: unknown) => State) {
    this.#file = file
    this.state = read(existsSync(file) ? JSON.parse(readFileSync(file, 'utf8')) : undefined)
    this.#save()
  }

  /** Changes the named rows in place, or puts other lists into the state. */
  change<Result>(rows: object[], work: (state: State) => Result): Result {
    const lists = { ...this.state }
    const before = rows.map(row => ({ ...row }))
    const forget = () => {
      for (const row of rows) this.#texts.delete(row)
    }
    try {
      const result = work(this.state)
      forget()
      this.#save()
      return result
    } catch (error) {
      Object.assign(this.state, lists)
      for (const [at, row] of rows.entries()) {
        for (const key of Object.keys(row)) delete row[key as never]
        Object.assign(row, before[at])
      }
      forget()
      throw error
    }
  }

  #save(): void {
    const lists = Object.entries<object[]>(this.state).map(
      ([name, rows]) => `${JSON.stringify(name)}:[${rows.map(row => this.#textOf(row)).join()}]`,
    )
    replaceFileSync(this.#file, `{${lists.join()}}`)
  }

  #textOf(row: object): string {
    let text = this.#texts.get(row)
    if (text === undefined) this.#texts.set(row, (text = JSON.stringify(row)))
    return text
  }
}
