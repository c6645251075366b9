// What ships, with presenters in small pictures: most tests that show one never look at it closely.
import { existsSync } from 'node:fs'
import { cp, mkdir, readFile, rename, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { hash } from '../../src/desktop/base/digest.ts'
import { command, ffmpeg } from '../../src/desktop/base/media.ts'
import type { PresenterManifest } from '../../src/shared/library/catalog.ts'

const root = fileURLToPath(new URL('../..', import.meta.url))

/** Made once for each that ships. */
const films = join(root, 'build/small-presenters')

async function shrink(source: string, film: string): Promise<void> {
  const part = `${film}.part`
  const small = ['-vf', 'scale=270:480', '-c:v', 'libx264', '-preset', 'veryfast', '-crf', '18', '-c:a', 'copy']
  await command(ffmpeg, ['-v', 'error', '-y', '-i', source, ...small, '-f', 'mp4', part])
  await rename(part, film)
}

/** Answers the folder, for `LANYIN_RESOURCES`. */
export async function buildSmallResources(): Promise<string> {
  const folder = join(root, 'build/small-resources')
  await rm(folder, { recursive: true, force: true })
  await cp(join(root, 'resources'), folder, { recursive: true })
  const list = join(folder, 'characters/manifest.json')
  const manifest: PresenterManifest = JSON.parse(await readFile(list, 'utf8'))
  await mkdir(films, { recursive: true })
  for (const entry of manifest.characters) {
    const film = join(films, `${entry.sha256}.mp4`)
    if (!existsSync(film)) await shrink(join(root, 'resources/characters', entry.file), film)
    const content = await readFile(film)
    const sha256 = hash(content)
    await writeFile(join(folder, 'characters', entry.file), content)
    Object.assign(entry, { id: `person-${sha256.slice(0, 20)}`, bytes: content.length, sha256 })
  }
  await writeFile(list, JSON.stringify(manifest))
  return folder
}
