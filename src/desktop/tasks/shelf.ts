import { closeSync, openSync, readSync } from 'node:fs'
import { frozen } from '../../shared/record-changes.ts'

/** Where a member lies in the document, in bytes. */
export type Place = [from: number, length: number]

interface Shelved {
  place: Place
  value?: WeakRef<object>
}

/**
 * Leaves members of records in the document, and reads them when somebody asks: a thousand finished videos hardly need more
 * memory than ten, and are there as soon.
 */
export class Shelf {
  readonly #file: string
  readonly #members = new WeakMap<object, Record<string, Shelved>>()
  readonly #accessors = new Map<string, PropertyDescriptor>()

  constructor(file: string) {
    this.#file = file
  }

  /** The member keeps its place among the others of the record. */
  put(record: object, name: string, place: Place): void {
    const members = this.#members.get(record) ?? {}
    members[name] = { place }
    this.#members.set(record, members)
    Object.defineProperty(record, name, this.#accessor(name))
  }

  /** Where a member lies; nothing when it is in memory. */
  placeOf(record: object, name: string): Place | undefined {
    const isThere = Object.getOwnPropertyDescriptor(record, name)?.get
    return isThere && this.#members.get(record)![name]!.place
  }

  /** The document has been written anew, and the member lies elsewhere. */
  move(record: object, name: string, place: Place): void {
    if (this.placeOf(record, name)) this.#members.get(record)![name]!.place = place
  }

  bytes([from, length]: Place): Buffer {
    const bytes = Buffer.allocUnsafe(length)
    const file = openSync(this.#file, 'r')
    try {
      if (readSync(file, bytes, 0, length, from) < length) throw new Error(`${this.#file} ends too early`)
    } finally {
      closeSync(file)
    }
    return bytes
  }

  #accessor(name: string): PropertyDescriptor {
    const known = this.#accessors.get(name)
    if (known) return known
    const shelf = this
    const accessor: PropertyDescriptor = {
      get() {
        const member = shelf.#members.get(this)![name]!
        let value = member.value?.deref()
        if (!value) member.value = new WeakRef((value = frozen(JSON.parse(shelf.bytes(member.place).toString()))))
        return value
      },
      set(value) {
        Object.defineProperty(this, name, { value, writable: true, enumerable: true, configurable: true })
      },
      enumerable: true,
      configurable: true,
    }
    this.#accessors.set(name, accessor)
    return accessor
  }
}
