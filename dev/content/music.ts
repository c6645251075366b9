/*
 * Writes each style as an mp3 under bgm and returns its catalogue entry. A style becomes notes,
 * then a looped stereo mix, then an evened-out wave that ffmpeg reads from its input.
 */
import { ffmpeg } from '../../src/desktop/base/media.ts'
import type { CatalogMusic } from '../../src/shared/library/catalog.ts'
import { describe, emptyFolder, inResources } from './files.ts'
import { compose, type Style } from './music/compose.ts'
import { master } from './music/master.ts'
import { mix } from './music/mix.ts'
import { styles } from './music/styles.ts'
import { run } from './presenters/run.ts'

/**
 * At 80 beats a minute this gives 24 * 8 * 30 / 80 = 72 seconds.
 */
const BARS = 24

/** Plays every piece as a loop without a seam; gives the catalogue's list. */
export async function makeMusic(): Promise<CatalogMusic[]> {
  emptyFolder('bgm')
  const list: CatalogMusic[] = []
  for (const [id, style] of Object.entries<Style>(styles)) {
    const { notes, seconds } = compose(style, BARS, id.length)
    const file = inResources('bgm', `${id}.mp3`)
    const sound = await master(mix(notes, seconds, true))
    await run(ffmpeg, ['-v', 'error', '-i', '-', '-b:a', '128k', '-map_metadata', '-1', file], sound)
    const { bytes, sha256 } = describe(file)
    // The duration is the loop's own length from `compose`, to the millisecond, not one read back
    // from the mp3.
    list.push({ id, name: style.name, bytes, sha256, duration: Math.round(seconds * 1000) / 1000, tags: ['纯音乐'] })
  }
  return list
}
