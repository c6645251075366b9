import { existsSync, readFileSync } from 'node:fs'
import { replaceFileSync } from '../../base/files.ts'

const COMMA = Buffer.from(',')
const END = Buffer.from(']')

/**
 * Lists of rows in memory and in one file, the same in both: a change that can't be saved didn't happen. Rows stay the
 * same objects, and each keeps its bytes, so that a change writes anew only the rows that it touched.
 */
export class RowFile<State extends { [list in keyof State]: object[] }> {
  readonly state: State
  readonly #file: string
  readonly #bytes = new WeakMap<object, Buffer>()

  /** `read` makes the lists out of the file's text, or throws; then the file stays as it is. */
  constructor(file: string, read: (text: string | undefined) => State) {
    this.#file = file
    this.state = read(existsSync(file) ? readFileSync(file, 'utf8') : undefined)
    this.#save()
  }

  /** Changes the named rows in place, or puts other lists into the state. */
  change<Result>(rows: object[], work: (state: State) => Result): Result {
    const lists = { ...this.state }
    const before = rows.map(row => ({ ...row }))
    const forget = () => {
      for (const row of rows) this.#bytes.delete(row)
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
    const pieces: Buffer[] = []
    for (const [name, rows] of Object.entries<object[]>(this.state)) {
      pieces.push(Buffer.from(`${pieces.length ? ',' : '{'}${JSON.stringify(name)}:[`))
      for (const [at, row] of rows.entries()) pieces.push(...(at ? [COMMA] : []), this.#bytesOf(row))
      pieces.push(END)
    }
    replaceFileSync(this.#file, Buffer.concat([...pieces, Buffer.from('}')]))
  }

  #bytesOf(row: object): Buffer {
    let bytes = this.#bytes.get(row)
    if (!bytes) this.#bytes.set(row, (bytes = Buffer.from(JSON.stringify(row))))
    return bytes
  }
}
