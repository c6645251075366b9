import { type Stats, statSync } from 'node:fs'
import { join, sep } from 'node:path'
import { hashFile } from '../../base/digest.ts'
import type { JsonFile } from '../../base/json-file.ts'
import type { BundlePackage, PackCatalogue, PackFile } from '../types.ts'
import { filesOf } from './catalogue.ts'

// What lies in the pack's folder. Files say it themselves: one with the catalogue's digest counts, wherever it came from.

export interface FolderRecord {
  root: string
  /** What was read of files. One that hasn't changed since isn't read again. */
  read: Record<string, { size: number; mtime: number; sha256: string }>
}

/** Nothing where the disk is away or locked, too: some of them fail at every look. */
function facts(path: string): Stats | undefined {
  try {
    return statSync(path)
  } catch {
    return undefined
  }
}
const sizeOf = (path: string) => facts(path)?.size ?? 0

export class PackFolder {
  readonly #catalogue: PackCatalogue
  readonly #record: JsonFile<FolderRecord>

  constructor(catalogue: PackCatalogue, record: JsonFile<FolderRecord>) {
    this.#catalogue = catalogue
    this.#record = record
  }

  get root(): string {
    return this.#record.value.root
  }

  /** The files of a package that are known by their digests, with absolute paths. */
  filesOf(bundled: BundlePackage): PackFile[] {
    return filesOf(this.#catalogue, bundled).map(file => ({ ...file, path: join(this.root, file.path) }))
  }

  /** Where a package is on its way. The name carries its digest, or another version would go on with this one's half. */
  halfOf({ id, sha256 }: BundlePackage): string {
    return join(this.root, 'downloads', `${id}-${sha256.slice(0, 16)}.part`)
  }

  /** Bytes of a package that are on their way. */
  arrived(bundled: BundlePackage): number {
    return Math.min(sizeOf(this.halfOf(bundled)), bundled.size)
  }

  /** Bytes of a package that are there, be it in its place or on the way. */
  loaded(bundled: BundlePackage): number {
    const isThere = this.filesOf(bundled).every(({ path, size }) => sizeOf(path) === size)
    return isThere ? bundled.size : this.arrived(bundled)
  }

  get #files(): PackFile[] {
    return this.#catalogue.packages.flatMap(bundled => this.filesOf(bundled))
  }

  /** Is everything as it was when it was read? */
  isWhole(): boolean {
    return this.#files.every(file => this.#isRead(file))
  }

  #isRead({ path, sha256 }: PackFile): boolean {
    const read = this.#record.value.read[path]
    const now = facts(path)
    return read?.sha256 === sha256 && read.size === now?.size && read.mtime === now.mtimeMs
  }

  /** Files of an earlier version that are still as they were read, and no longer wanted where they are. */
  outdated(): PackFile[] {
    const { root, read } = this.#record.value
    const wanted = new Map(this.#files.map(({ path, sha256 }) => [path, sha256]))
    return Object.entries(read)
      .map(([path, { size, sha256 }]) => ({ path, size, sha256 }))
      .filter(file => file.path.startsWith(join(root, sep)) && wanted.get(file.path) !== file.sha256)
      .filter(file => this.#isRead(file))
  }

  /** One of them that this version has under another name, which spares a download. */
  moved(): { from: string; to: PackFile } | undefined {
    for (const { path: from, sha256 } of this.outdated()) {
      const to = this.#files.find(file => file.sha256 === sha256 && !this.#isRead(file))
      if (to) return { from, to }
    }
  }

  forget(path: string): void {
    this.#record.change(({ read }) => {
      delete read[path]
    })
  }

  async isRight(file: PackFile, stop: AbortSignal): Promise<boolean> {
    if (this.#isRead(file)) return true
    const before = facts(file.path)
    if (before?.size !== file.size || (await hashFile(file.path, stop)) !== file.sha256) return false
    this.remember(file, before)
    return true
  }

  /** A file was read and found right. */
  remember({ path, size, sha256 }: PackFile, { mtimeMs: mtime } = facts(path)!): void {
    this.#record.change(({ read }) => {
      read[path] = { size, mtime, sha256 }
    })
  }
}
