/*
 * Unpacks a resource archive entry by entry, and checks the type, name and place of each before a
 * byte of it is written. Entries ahead of a refused one are on disk by then, so a failed run
 * leaves part of the tree.
 */
import { createWriteStream } from 'node:fs'
import { dirname } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { type Entry, openPromise } from 'yauzl'
import { makeFolder } from '../../base/files.ts'
import { placeBelow } from './places.ts'

const EXPECTED = /^(Resources|Runtime)\/|^resource-manifest\.json$/
const [KIND, LINK] = [0xf000, 0xa000]
/**
 * The Unix mode sits in the upper 16 bits: 0o120777 is 0xa1ff, which masks to 0xa000, a symbolic
 * link.
 */
const isLink = ({ externalFileAttributes }: Entry) => ((externalFileAttributes >>> 16) & KIND) === LINK

/** Lays an archive out below a folder. Nothing of it comes to lie anywhere else. */
export async function extract(archive: string, root: string, signal: AbortSignal): Promise<void> {
  const zip = await openPromise(archive, { strictFileNames: true })
  for await (const entry of zip.eachEntry()) {
    signal.throwIfAborted()
    const name = entry.fileName.replace(/\/$/, '')
    if (isLink(entry)) throw new Error(`资源包内容无效：${name}`)
    if (!EXPECTED.test(entry.fileName)) throw new Error(`资源包内容无效：${name}`)
    const place = placeBelow(root, name)
    const isFolder = name !== entry.fileName
    await makeFolder(isFolder ? place : dirname(place))
    if (!isFolder) await pipeline(await zip.openReadStreamPromise(entry), createWriteStream(place), { signal })
  }
}
