/*
 * Brings the pack's folder in line with the catalogue. It renames what is already there under
 * another path, finds the packages with a missing or wrong file, checks card, disk and write
 * access, then downloads and lays out one package after another. PackFolder's record of files read
 * runs through these steps and spares repeated hashing. Outdated files and leftover halves go at
 * the very end, so an install that stops midway keeps them for the next run.
 */
import { readdir, rmdir } from 'node:fs/promises'
import { dirname, join, relative } from 'node:path'
import { AccountError } from '../../account/account-error.ts'
import { makeFolder, rename, rm } from '../../base/files.ts'
import { freeSpace } from '../device.ts'
import type { BundlePackage, PackOptions, PackProgram, Runtime, System } from '../types.ts'
import { assertRoom, roomFor } from './disk-plan.ts'
import { download, lose } from './download.ts'
import { extract } from './extract.ts'
import type { PackFolder } from './folder.ts'
import { assertWritable, placeBelow } from './places.ts'

/** "lost": the network is gone, which nobody has to do anything about. */
export type Step = 'loading' | 'lost' | 'checking' | 'installing' | 'starting'

export interface Progress {
  stop: AbortSignal
  tell(step: Step): void
}

const CHECK = 90_000 // milliseconds for a program to show that it runs

/** Fetches what isn't there yet, or isn't what it should be. `thorough`: programs have to show that they run. */
export async function install(
  folder: PackFolder,
  options: PackOptions,
  thorough: boolean,
  progress: Progress,
): Promise<void> {
  const { catalogue, system, runtime } = options
  progress.tell('checking')
  // Has to come before the search for missing packages, or a file that merely changed its path
  // would be downloaded again.
  await keepMoved(folder, runtime)
  const missing: BundlePackage[] = []
  for (const bundled of catalogue.packages)
    if (!(await isInstalled(folder, system, bundled, thorough, progress.stop))) missing.push(bundled)
  if (missing.length) await runtime.check('card', progress.stop) // before gigabytes come that are of no use
  const plan = missing.map(bundled => ({ ...bundled, loaded: folder.arrived(bundled) }))
  // A half that has begun to arrive makes it no first install, which drops the floor of 25 GB in
  // roomFor().
  const isFirst = missing.length === catalogue.packages.length && plan.every(({ loaded }) => !loaded)
  assertRoom(roomFor(plan, isFirst), await freeSpace(system, folder.root))
  if (missing.length) {
    await assertWritable(folder.root)
    await runtime.stop() // it holds its files
  }
  for (const bundled of missing) await installOne(folder, options, bundled, progress)
  for (const { path } of folder.outdated()) await rm(path, { force: true })
  await tidy(join(folder.root, 'downloads'))
}

async function keepMoved(folder: PackFolder, runtime: Runtime): Promise<void> {
  for (let moved = folder.moved(); moved; moved = folder.moved()) {
    const { from, to } = moved
    await runtime.stop()
    await makeFolder(dirname(to.path))
    await rename(from, to.path)
    folder.forget(from)
    folder.remember(to)
  }
}

async function isInstalled(
  folder: PackFolder,
  system: System,
  bundled: BundlePackage,
  thorough: boolean,
  stop: AbortSignal,
): Promise<boolean> {
  for (const file of folder.filesOf(bundled)) if (!(await folder.isRight(file, stop))) return false
  if (!thorough || bundled.type === 'file') return true
  try {
    for (const program of bundled.programs ?? []) await tryProgram(folder.root, system, program, stop)
    return true
  } catch {
    // An abort fails the program as well. Taken for damage, it would put a good package on the
    // list.
    stop.throwIfAborted()
    return false
  }
}

async function installOne(folder: PackFolder, options: PackOptions, bundled: BundlePackage, { stop, tell }: Progress) {
  const half = folder.halfOf(bundled)
  const { size, sha256 } = bundled
  const address = () => addressOf(bundled, options)
  await download({ size, sha256, address }, half, { fetch: options.system.fetch, signal: stop, tell })
  tell('installing')
  if (bundled.type === 'file') {
    const place = placeBelow(folder.root, bundled.target)
    await makeFolder(dirname(place))
    await rename(half, place)
    // download() has just matched the digest, so the file is recorded without another reading.
    folder.remember({ path: place, size, sha256 })
    return
  }
  await extract(half, folder.root, stop)
  for (const file of folder.filesOf(bundled))
    if (!(await folder.isRight(file, stop)))
      throw new Error(`文件缺失或校验失败：${relative(folder.root, file.path)}，请点击修复`)
  // Goes only when every file has proved right. Until then a new try can unpack it again without a
  // download.
  await rm(half, { force: true })
}

async function addressOf({ id, size, sha256 }: BundlePackage, { catalogue, resourceDownload }: PackOptions) {
  const found = await resourceDownload(id).catch(error => {
    // An account error keeps its message and counts as a useless answer in download(), where four
    // in a row end it. Anything else becomes a lost connection, which is waited for without a
    // limit.
    if (error instanceof AccountError) throw error
    return lose(error)
  })
  if (found.size !== size || found.sha256 !== sha256 || found.version !== catalogue.version)
    throw new Error('资源清单与当前版本不匹配')
  // Parsing resolves the dots first: for version 3, an address ending in `3/../2/core.gguf`
  // becomes `2/core.gguf` and no longer has the prefix.
  if (!new URL(found.url).href.startsWith(`${catalogue.store}${catalogue.version}/`))
    throw new Error('资源下载地址不正确')
  return found.url
}

/** Halves of earlier versions go. The folder may be the user's own. */
async function tidy(folder: string): Promise<void> {
  const names = await readdir(folder).catch(() => [])
  // Matches the names that halfOf() makes, with 16 digits of the digest. Other files stay, and
  // then rmdir() fails and the folder stays too.
  for (const name of names) if (/-[\da-f]{16}\.part$/.test(name)) await rm(join(folder, name), { force: true })
  await rmdir(folder).catch(() => {})
}

export async function tryProgram(
  root: string,
  system: System,
  { name, path, check }: PackProgram,
  stop: AbortSignal,
): Promise<void> {
  await system.run(placeBelow(root, path), check, { timeout: CHECK, signal: stop }).catch(cause => {
    throw new Error(`${name}不可用，请点击修复`, { cause })
  })
}
