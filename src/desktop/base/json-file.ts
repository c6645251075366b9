import { existsSync, mkdirSync, readFileSync } from 'node:fs'
import { dirname } from 'node:path'
import { renameSync, replaceFileSync } from './files.ts'

export interface JsonFileOptions<T> {
  /** The content before the first save. */
  fresh(): T
  /** Makes the content out of what the file holds, or throws. */
  read?(stored: unknown): T
  /** With this message a file that can't be read is refused and stays as it is. Without one it is moved aside. */
  damaged?: string
}

/**
 * Records that live in memory and in one file, and are the same in both: a change that can't be saved didn't happen.
 * After such a failure `value` holds new objects, so records are looked up again and not kept.
 */
export class JsonFile<T extends object> {
  readonly file: string
  value: T
  /** Where a file went that couldn't be read: somebody should tell the user. */
  readonly movedAside: string | undefined
  private saved: string | undefined
  private readonly options: JsonFileOptions<T>

  constructor(file: string, options: JsonFileOptions<T>) {
    this.file = file
    this.options = options
    this.saved = textOf(file)
    try {
      this.value = this.stored()
    } catch (cause) {
      if (options.damaged) throw new Error(options.damaged, { cause })
      this.movedAside = setAside(file)
      this.saved = undefined
      this.value = options.fresh()
    }
  }

  /** Changes the records in place and saves them, unless nothing is different. */
  change<R>(work: (value: T) => R): R {
    try {
      const result = work(this.value)
      const text = JSON.stringify(this.value)
      if (text === this.saved) return result
      mkdirSync(dirname(this.file), { recursive: true, mode: 0o700 })
      replaceFileSync(this.file, text)
      this.saved = text
      return result
    } catch (error) {
      this.value = this.stored()
      throw error
    }
  }

  private stored(): T {
    const { fresh, read } = this.options
    if (this.saved === undefined) return fresh()
    const stored: unknown = JSON.parse(this.saved)
    if (read) return read(stored)
    if (!stored || typeof stored !== 'object') throw new Error(`${this.file} holds no records`)
    return { ...fresh(), ...stored }
  }
}

/** Nothing is done without what was there: the user, or somebody who helps, may still read it. */
export function setAside(file: string): string {
  const kept = `${file}.damaged-${Date.now()}`
  renameSync(file, kept)
  return kept
}

/** Puts a file aside that doesn't hold what it should, so that work can go on as if there were none; answers where. */
export function setAsideUnless(file: string, isWhole: (content: unknown) => boolean): string | undefined {
  if (!existsSync(file)) return undefined
  const text = readFileSync(file, 'utf8')
  try {
    if (isWhole(JSON.parse(text))) return undefined
  } catch {}
  return setAside(file)
}

function textOf(file: string): string | undefined {
  try {
    return readFileSync(file, 'utf8')
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return undefined
    throw error // it may be whole: neither moved nor replaced
  }
}
