import { lstatSync, mkdirSync, readdirSync, readFileSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { replaceFileSync, rmSync } from './files.ts'

// What is about to be done to files is on the disk before it is done: a start after a crash finishes it or takes it
// back.

const LIMIT = 16 << 20 // bytes

export interface Journal<Entry> {
  readonly name: string
  /** Nothing when no work was left half done. Fails when the entry can't be read. */
  read(): Entry | undefined
  write(entry: Entry): void
  remove(): void
}

export const journal = <Entry extends object>(file: string): Journal<Entry> => ({
  name: basename(file, '.json'),
  read() {
    const info = lstatSync(file, { throwIfNoEntry: false })
    if (!info) return undefined
    if (!info.isFile() || info.size > LIMIT) throw new Error(`${file} is no journal`)
    return JSON.parse(readFileSync(file, 'utf8')) as Entry
  },
  write(entry) {
    mkdirSync(dirname(file), { recursive: true, mode: 0o700 })
    replaceFileSync(file, JSON.stringify(entry))
  },
  remove: () => rmSync(file, { force: true }),
})

/** The journals of a folder that has one for each piece of work, named by a digest. */
export function journalsIn<Entry extends object>(folder: string): Journal<Entry>[] {
  const names = lstatSync(folder, { throwIfNoEntry: false })?.isDirectory() ? readdirSync(folder) : []
  return names.filter(name => /^[0-9a-f]{64}\.json$/.test(name)).map(name => journal<Entry>(join(folder, name)))
}
