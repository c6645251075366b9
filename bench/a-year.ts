// What a year of use does: a folder with 1,000 videos, 5,000 posts and 30 accounts beside one with ten videos.
// `npx tsx bench/a-year.ts <folder> [videos...]` keeps what it made in the folder, and a second run begins at once.
import { existsSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import { makeFirstVideo } from './year/first-video.ts'
import { grow } from './year/grow.ts'
import { attach, end, openStage } from './year/stage.ts'
import { waits } from './year/waits.ts'
import { work } from './year/work.ts'

const LIMIT = 1.2

/** What the user waits for, and what both sides work, hold and write, for each number of videos. */
export default async function aYear(kept?: string, sizes = [10, 1000]): Promise<string> {
  const place = resolve(kept ?? mkdtempSync(join(tmpdir(), 'a-year-')))
  const stage = await openStage(place)
  try {
    const one = join(place, 'one')
    if (!existsSync(one)) await makeFirstVideo(stage, one)
    const found: Record<string, number>[] = []
    for (const videos of sizes) {
      const folder = join(place, String(videos))
      rmSync(folder, { recursive: true, force: true })
      grow(one, folder, { videos, accounts: videos < 100 ? 1 : 6 })
      const first = stage.launch(folder) // it brings the records into shape
      await attach(folder)
      await end(first)
      found.push({ ...(await waits(stage, folder)), ...(await work(stage, folder)) })
    }
    const lines = Object.keys(found[0]!).map(name => {
      const figures = found.map(figures => figures[name]!)
      const ratio = figures.at(-1)! / figures[0]!
      return `${name}: ${figures.map(figure => figure.toFixed(1)).join(' → ')}${ratio > LIMIT ? `, ${ratio.toFixed(1)} times as much` : ''}`
    })
    return [`with ${sizes.join(' → ')} videos; aim: at most ${LIMIT} times as much`, ...lines].join('\n')
  } finally {
    await stage.stop()
    if (!kept) rmSync(place, { recursive: true, force: true, maxRetries: 5 })
  }
}

if (import.meta.filename === process.argv[1]) {
  const [, , place, ...sizes] = process.argv
  console.log(await aYear(place, sizes.length ? sizes.map(Number) : undefined))
  process.exit()
}
