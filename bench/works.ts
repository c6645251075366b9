import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { command, ffmpeg } from '../src/desktop/base/media.ts'
import { archiveItems, restoreItem } from '../src/desktop/works/bin/recycle-bin.ts'
import { now } from '../src/desktop/works/database/records.ts'
import { probe } from '../src/desktop/works/media.ts'
import { MediaPreviews } from '../src/desktop/works/previews/media-previews.ts'
import { previewArguments } from '../src/desktop/works/previews/renditions.ts'
import { outputInfo, visibleWorks } from '../src/desktop/works/visible-works.ts'
import { openWorks, PROJECT } from '../test/works/open.ts'

const WORKS = 2000
const ROUNDS = 9

const median = (times: number[]): number => times.sort((a, b) => a - b)[times.length >> 1]!

function timed(work: () => unknown): number {
  const times = Array.from({ length: ROUNDS }, () => {
    const started = performance.now()
    work()
    return performance.now() - started
  })
  return median(times)
}

/** What the works page waits for in the store: all works of a project, and one change to them. */
function store(works: number) {
  const folder = mkdtempSync(join(tmpdir(), 'bench-works-'))
  const { store, storage } = openWorks(folder)
  const videos = storage.workDirectory(PROJECT)
  const cues = Array.from({ length: 40 }, (_, at) => ({ start: at, end: at + 1, text: '这是一句字幕的文字内容' }))
  const config = JSON.stringify({ owner: 'me', cues, ai: { brief: '口播文案'.repeat(100) } })
  store.transaction(() => {
    for (let at = 0; at < works; at++) {
      const output_path = join(videos, `${at}.mp4`)
      writeFileSync(output_path, 'video')
      const row = { id: String(at), project_id: PROJECT, type: 'vocaret', status: 'success', config, output_path }
      store.put('tasks', { ...row, created_at: now(), progress: 1, finished_at: now() })
    }
  })
  const open = timed(() => visibleWorks(store, PROJECT, 'me').map(outputInfo))
  const change = timed(() => {
    archiveItems(store, PROJECT, 'work', ['0'])
    restoreItem(store, PROJECT, 'work', '0')
  })
  store.close()
  rmSync(folder, { recursive: true })
  return { open, change: change / 2 }
}

/** How long a video that the page can't play takes until it can, against the encoder's own first second of it. */
async function preview() {
  const folder = mkdtempSync(join(tmpdir(), 'bench-preview-'))
  try {
    const file = join(folder, 'phone.mov')
    const sources = ['-f', 'lavfi', '-i', 'testsrc2=s=1080x1920:r=30:d=20', '-f', 'lavfi', '-i', 'sine=d=20']
    const form = ['-c:v', 'libx265', '-preset', 'ultrafast', '-x265-params', 'log-level=error', '-pix_fmt', 'yuv420p']
    await command(ffmpeg, ['-v', 'error', ...sources, ...form, file])
    const info = await probe(file)
    const second = join(folder, 'second.mp4')
    const started = performance.now()
    await command(ffmpeg, ['-t', '1', ...previewArguments(file, info, second)])
    const reference = performance.now() - started
    const asked = performance.now()
    await new MediaPreviews({ directory: join(folder, 'previews') }).file({ path: file })
    const first = performance.now() - asked
    const again = performance.now()
    await new MediaPreviews({ directory: join(folder, 'previews') }).file({ path: file })
    return { reference, first, again: performance.now() - again }
  } finally {
    rmSync(folder, { recursive: true })
  }
}

export default async function works(): Promise<string> {
  const [many, one] = [store(WORKS), store(1)]
  const { reference, first, again } = await preview()
  const line = (what: string, ours: number, other: number, than: string) =>
    `${what}: ${ours.toFixed(1)} ms, ${than} ${other.toFixed(1)} ms`
  return [
    line(`reading ${WORKS} works`, many.open, one.open, 'a single one'),
    line('throwing one of them away', many.change, one.change, 'the only one'),
    line('a preview of 20 s that needs encoding', first, reference, "the encoder's first second"),
    `the same preview again: ${again.toFixed(0)} ms`,
  ].join('\n')
}
