import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { signIn } from '../dev/stand-ins/account/sign-in.ts'
import { startServices } from '../dev/stand-ins/account/start.ts'
import { catalog, presenterManifest } from '../src/desktop/base/resources.ts'
import { callOf } from '../src/desktop/browser/connection.ts'
import { freshState } from '../src/desktop/tasks/state.ts'
import type { CreatorDraft } from '../src/page/state/types.ts'
import { demoData } from '../test/page/demo-data.ts'
import { tasksOf } from '../test/page/demo-work.ts'
import { startApplication } from '../test/window/application.ts'

const WORKS = 200
const SCRIPT = '第一，回家先剪根。斜着剪掉两厘米，让花重新喝得上水。'.repeat(74) // 2000 characters, the longest there is
const ROUNDS = 15

/** What is clicked, in this order, and what is there afterwards. */
const CLICKS = [
  ['opening a creation', '[data-creator=creation-open]', '.split'],
  ['going to its second step', '[data-step="1"]', '[data-step="1"][aria-current]'],
  ['going back to the list', '[data-creator=creation-list]', '.creations'],
] as const

/** How long script runs between a click and the repainted page: with many works, and with a single one. */
export default async function page(): Promise<string> {
  const many = await measure(WORKS)
  const one = await measure(1)
  const lines = many.times.map((time, at) => {
    const ratio = (time / one.times[at]!).toFixed(1)
    return `${CLICKS[at]![0]}: ${time.toFixed(0)} ms of script, ${ratio} times as much as with one work`
  })
  const size = `${WORKS} works, a page state of ${(many.bytes / 1e6).toFixed(1)} MB; aim: under 50 ms of script`
  const saving = `the save that follows a change keeps the page busy for ${many.saving.toFixed(0)} ms`
  return [size, ...lines, saving].join('\n')
}

async function measure(works: number) {
  const folder = mkdtempSync(join(tmpdir(), 'bench-page-'))
  const bytes = fill(join(folder, 'Library'), works)
  const services = await startServices()
  const application = (await startApplication({ folder, server: services.origin }))!
  const { page } = application
  try {
    page.setDefaultTimeout(120_000) // what ships is brought into the large library first
    await signIn(page)
    await page.click('#project-manager-toggle')
    await page.click('[data-engineering-switch=spring]')
    const rounds: number[][] = []
    for (let round = 0; round < ROUNDS; round++) {
      const times: number[] = []
      for (const [, target, shown] of CLICKS) times.push(await click(page, target, shown))
      rounds.push([...times, await page.evaluate<number>(callOf(longestPause))])
    }
    const middle = (at: number) => rounds.map(times => times[at]!).sort((a, b) => a - b)[ROUNDS >> 1]!
    return { bytes, times: CLICKS.map((_, at) => middle(at)), saving: middle(CLICKS.length) }
  } finally {
    await page.close()
    await application.ended
    await services.stop()
    rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
  }
}

/** Presses something and answers how many milliseconds of script that took before the page could draw. */
export async function click(page: Page, target: string, shown: string): Promise<number> {
  await page.waitForSelector(target)
  const script = page.evaluate<number>(callOf(nextClick))
  await page.click(target)
  await page.waitForSelector(shown)
  return script
}

/** Runs in the page: how long the next click keeps it busy before it can draw. */
const nextClick = () =>
  new Promise<number>(resolve => {
    const measure = () => {
      const started = performance.now()
      const end = () => resolve(performance.now() - started)
      const { port1, port2 } = new MessageChannel()
      port1.onmessage = end
      port2.postMessage('the next task')
      requestAnimationFrame(end) // the browser may put its drawing first
    }
    addEventListener('click', measure, { capture: true, once: true })
  })

/** Runs in the page: the longest time for which nothing else could happen while the state is saved. */
const longestPause = async () => {
  let saving = true
  const saved = window.vocaretLocal.persist().finally(() => {
    saving = false
  })
  let longest = 0
  const { port1, port2 } = new MessageChannel()
  for (let last = performance.now(); saving; ) {
    await new Promise(resolve => {
      port1.onmessage = resolve
      port2.postMessage('')
    })
    const now = performance.now()
    longest = Math.max(longest, now - last)
    last = now
  }
  await saved
  return longest
}

/** Writes what a user with so many finished works has on disk; answers the size of the page's state. */
function fill(library: string, works: number): number {
  const { projects, works: known, creatorDrafts } = demoData().resources.frontendState!
  const [presenter, voice] = [presenterManifest().characters[0]!.id, catalog().voices[0]!.id]
  const model = known![0]!
  const choices = { person: presenter, appearance: presenter, voice, script: SCRIPT }
  const draft: Partial<CreatorDraft> = { ...creatorDrafts![model.creationId!], ...choices }
  const made = Array.from({ length: works }, (_, number) => {
    const [id, title, projectId] = [`creation-${number}`, `作品 ${number}`, 'spring']
    const owner = { id, projectId, characterId: presenter, voiceId: voice }
    const tasks = tasksOf({ ...owner, title, script: SCRIPT, stage: 'finished', minutesAgo: 60 * number })
    const { id: workId, outputId, createdAt } = tasks[0]!
    const about = { id: workId, projectId, creationId: id, title, createdAt, snapshot: draft }
    return {
      tasks,
      creation: { id, projectId, createdAt, updatedAt: createdAt },
      draft: { ...draft, title, planId: workId, previousScript: SCRIPT },
      work: { ...model, ...about, outputId },
      job: { ...about, status: 'success', stage: '', error: '', progress: 100 },
    }
  })
  const state = JSON.stringify({
    projects,
    works: made.map(({ work }) => work),
    jobs: made.map(({ job }) => job),
    creations: made.map(({ creation }) => creation),
    creatorDrafts: Object.fromEntries(made.map(({ creation, draft }) => [creation.id, draft])),
  })
  mkdirSync(library)
  writeFileSync(join(library, 'frontend-state.json'), state)
  const tasks = made.flatMap(({ tasks }) => tasks)
  writeFileSync(join(library, 'media-tasks.json'), JSON.stringify({ ...freshState(), tasks }))
  return Buffer.byteLength(state)
}
