import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setImmediate } from 'node:timers/promises'
import { replaceFile } from '../src/desktop/base/files.ts'
import { Engine } from '../src/desktop/tasks/engine.ts'

const TASKS = 6500 // alignments of some 40 characters each: 30 MB

/** How long it takes until a change in a large state is on disk, and how long anything else has to wait meanwhile. */
export default async function save(): Promise<string> {
  const folder = mkdtempSync(join(tmpdir(), 'save-'))
  try {
    const engine = new Engine(folder)
    const units = Array.from({ length: 40 }, (_, at) => ({ text: '字', start: at * 120, end: at * 120 + 110 }))
    const known = await engine.task('align', { speechId: 's', text: '字', alignmentVersion: 2 })
    engine.state.tasks = Array.from({ length: TASKS }, (_, at) => ({
      ...structuredClone(known),
      id: String(at).padStart(32, '0'),
      alignment: { timestamp_unit: 'ms', units: structuredClone(units) } as never,
    }))
    await engine.save()
    const change = () => {
      engine.state.tasks[TASKS >> 1]!.updatedAt = performance.now()
      return engine.save()
    }
    const plain = () => replaceFile(join(folder, 'plain.json'), JSON.stringify(engine.state, null, 2))
    const runs = { save: [] as Run[], plain: [] as Run[] }
    for (let round = 0; round < 5; round++) {
      runs.plain.push(await timed(plain))
      runs.save.push(await timed(change))
    }
    const [ours, reference] = [middle(runs.save), middle(runs.plain)]
    const megabytes = Buffer.byteLength(JSON.stringify(engine.state, null, 2)) / 1e6
    return [
      `a change in a ${megabytes.toFixed(0)} MB state is on disk after ${(ours.total / reference.total).toFixed(2)} times`,
      `the time of writing all of it in one go (${ours.total.toFixed(0)} ms); other work waits ${ours.pause.toFixed(0)} ms`,
      `at most instead of ${reference.pause.toFixed(0)} ms`,
    ].join(' ')
  } finally {
    rmSync(folder, { recursive: true })
  }
}

interface Run {
  total: number
  pause: number
}

async function timed(work: () => Promise<void>): Promise<Run> {
  const started = performance.now()
  const run = { total: 0, pause: 0 }
  const pending = work().then(() => {
    run.total = performance.now() - started
  })
  for (let last = started; !run.total; ) {
    await setImmediate()
    const now = performance.now()
    run.pause = Math.max(run.pause, now - last)
    last = now
  }
  await pending
  return run
}

const middle = (runs: Run[]): Run => runs.toSorted((a, b) => a.total - b.total)[Math.floor(runs.length / 2)]!
