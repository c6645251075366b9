import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { hash } from '../../src/desktop/base/digest.ts'
import type { ShippedFile } from '../../src/shared/library/catalog.ts'

const resources = fileURLToPath(new URL('../../resources', import.meta.url))

export const inResources = (...path: string[]) => join(resources, ...path)

/** A folder of made files, without those of the last time. */
export function emptyFolder(...path: string[]): void {
  rmSync(inResources(...path), { recursive: true, force: true })
  mkdirSync(inResources(...path), { recursive: true })
}

export function describe(file: string): ShippedFile {
  const content = readFileSync(file)
  return { file: basename(file), bytes: content.length, sha256: hash(content) }
}

export const writeJson = (value: unknown, ...path: string[]) =>
  writeFileSync(inResources(...path), `${JSON.stringify(value, null, 2)}\n`)
