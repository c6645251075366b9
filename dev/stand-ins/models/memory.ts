import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'

// What the models know beyond this process, so that an application that is opened again finds its open jobs.

let folder: string | undefined

/** From now on everything made is also kept in a folder. */
export function rememberIn(path: string): void {
  mkdirSync(path, { recursive: true })
  folder = path
}

/** Names come with requests: none of them leaves the folder. */
const place = (name: string) => join(folder!, name.replace(/[^\w.-]/g, '_'))

/** Whole or not at all: the services may be killed at any moment. */
export function keep(name: string, content: string | Uint8Array): void {
  if (!folder) return
  const file = place(name)
  writeFileSync(`${file}.tmp`, content)
  renameSync(`${file}.tmp`, file)
}

export function recollect(name: string): Buffer | undefined {
  return folder && existsSync(place(name)) ? readFileSync(place(name)) : undefined
}

export const recollectAll = (extension: string): Buffer[] =>
  folder
    ? readdirSync(folder)
        .filter(name => name.endsWith(extension))
        .map(name => recollect(name)!)
    : []
