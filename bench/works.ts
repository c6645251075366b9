import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { TestContext } from 'node:test'
import { openWorkshop } from '../dev/stand-ins/account/workshop.ts'
import { command, ffmpeg } from '../src/desktop/base/media.ts'
import { writePageState } from '../src/desktop/library/page-state.ts'
import { openPublishing } from '../src/desktop/publishing/runtime.ts'
import { projectKey } from '../src/desktop/publishing/work-sync.ts'
import type { Dialogs } from '../src/desktop/window/dialogs.ts'
import { openStore } from '../src/desktop/works/database/open-store.ts'
import { now } from '../src/desktop/works/database/records.ts'
import { probe } from '../src/desktop/works/media.ts'
import { MediaPreviews } from '../src/desktop/works/previews/media-previews.ts'
import { previewArguments } from '../src/desktop/works/previews/renditions.ts'
import { fakePlatforms } from '../test/publishing/fake-platforms.ts'
import { addProject } from '../test/works/open.ts'

const WORKS = 2000
const ROUNDS = 9

const median = (times: number[]): number => times.sort((a, b) => a - b)[times.length >> 1]!

async function timed(work: () => unknown): Promise<number> {
  const times: number[] = []
  for (let round = 0; round < ROUNDS; round++) {
    const started = performance.now()
    await work()
    times.push(performance.now() - started)
  }
  return median(times)
}

/** What the works page waits for: all that the back end tells of a project, and the same after one change. */
async function page(works: number) {
  const ends: (() => unknown)[] = []
  const workshop = await openWorkshop({ after: (end: () => unknown) => ends.push(end) } as unknown as TestContext)
  const { engine, account, folder } = workshop
  const accounts = fakePlatforms(account, [])
  const directory = join(folder, 'Publishing')
  const owner = accounts.owner()!
  const project = projectKey(owner, 'p')
  fill(directory, owner, project, works)
  await writePageState(engine, { projects: [{ id: 'p', name: '咖啡', created_at: 1 }], works: [] })
  const runtime = await openPublishing({
    folder: directory,
    engine,
    account,
    accounts,
    dialogs: {} as Dialogs,
    publishers: {},
  })
  const open = await timed(() => runtime.snapshot('p'))
  const change = await timed(async () => {
    const { token } = (await runtime.call('previewArchiveLibrary', ['p', 'work', ['0']])) as { token: string }
    await runtime.call('archiveLibrary', ['p', 'work', ['0'], token])
    await runtime.snapshot('p')
    await runtime.call('restoreLibrary', ['p', 'work', '0'])
  })
  await runtime.stop()
  for (const end of ends) await end()
  return { open, change }
}

function fill(directory: string, owner: string, project: string, works: number): void {
  const store = openStore(directory)
  addProject(store, project, owner)
  const cues = Array.from({ length: 40 }, (_, at) => ({ start: at, end: at + 1, text: '这是一句字幕的文字内容' }))
  const config = JSON.stringify({ owner, cues, ai: { brief: '口播文案'.repeat(100) } })
  store.transaction(() => {
    for (let at = 0; at < works; at++) {
      const output_path = join(directory, `${at}.mp4`)
      writeFileSync(output_path, 'video')
      const row = { id: String(at), project_id: project, type: 'vocaret', status: 'success', config, output_path }
      store.put('tasks', { ...row, created_at: now(), progress: 1, finished_at: now() })
    }
  })
  store.close()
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
    const previews = () => new MediaPreviews({ directory: join(folder, 'previews') })
    const since = async (work: Promise<unknown>) => {
      const asked = performance.now()
      await work
      return performance.now() - asked
    }
    const picture = await since(previews().thumbnail({ path: file }))
    const video = await since(previews().file({ path: file }))
    return { reference, picture, video, again: await since(previews().file({ path: file })) }
  } finally {
    rmSync(folder, { recursive: true })
  }
}

export default async function works(): Promise<string> {
  const [many, one] = [await page(WORKS), await page(1)]
  const { reference, picture, video, again } = await preview()
  const line = (what: string, ours: number, other: number, than: string) =>
    `${what}: ${ours.toFixed(1)} ms, ${than} ${other.toFixed(1)} ms`
  return [
    line(`opening a project with ${WORKS} works`, many.open, one.open, 'a single one'),
    line('throwing one away, looking, taking it back', many.change, one.change, 'the only one'),
    line('the first picture of a work that needs encoding', picture, reference, "the encoder's first second"),
    line('all of its 20 s, ready to play and seek', video, again, 'the next time'),
  ].join('\n')
}
