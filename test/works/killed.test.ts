/*
 * Runs one change to works in a child process again and again, each time with a higher step number
 * to be killed at, then opens the folder it left behind in this process and checks it. The bundle
 * must be built before the first child starts. Each test names a change and passes a check, which
 * gets what openNamed returns. The count that comes back is compared with a lower bound.
 */
import assert from 'node:assert/strict'
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { basename, join } from 'node:path'
import { before, test } from 'node:test'
import { type BuildOptions, build } from 'esbuild'
import { generationSource, matchesGenerationSource } from '../../src/desktop/publishing/copy/source.ts'
import { purgeLibrary } from '../../src/desktop/works/bin/purge.ts'
import { listBin } from '../../src/desktop/works/bin/recycle-bin.ts'
import type { Job } from '../../src/desktop/works/database/records.ts'
import { visibleWorks } from '../../src/desktop/works/visible-works.ts'
import { wasKilled } from '../was-killed.ts'
import { openNamed } from './named.ts'
import { PROJECT } from './open.ts'

// Each change to works is killed before each of its steps; the next start finds everything whole.

const program = 'build/test/change-works.mjs'

before(async () => {
  // The child runs the bundle with plain node, so the TypeScript is compiled once here. The sqlite
  // package stays outside the bundle and is resolved when the child runs.
  const entry = 'test/works/change-works.ts'
  const form: BuildOptions = { bundle: true, platform: 'node', format: 'esm', external: ['@photostructure/sqlite'] }
  await build({ entryPoints: [entry], outfile: program, ...form, logLevel: 'error' })
})

/**
 * A returned promise is awaited; a throw or rejection fails the test.
 */
type Check = (opened: ReturnType<typeof openNamed>, folder: string) => unknown

/** Answers how many steps the change has. */
async function killedAtEachStep(change: string, check: Check): Promise<number> {
  // Both are shared by the three loops below. With no known end at first, steps are handed out
  // until a child survives.
  let [next, steps] = [0, Number.POSITIVE_INFINITY]
  const one = async () => {
    while (next < steps) {
      // Nothing is awaited between the test of the loop and this increment, so no two loops take
      // the same step.
      const step = next++
      const folder = mkdtempSync(join(tmpdir(), 'works-killed-'))
      try {
        const child = spawn(process.execPath, [program, folder, change, String(step)], { stdio: 'inherit' })
        const [code, signal] = await once(child, 'exit')
        // A child that was not killed ran past its last step and must have succeeded. With six
        // steps, 0 to 5 are killed and 6 survives, so the answer is 6; the minimum keeps it when 7
        // or 8 was already under way. The check below runs for the finished change too.
        if (!wasKilled(code, signal)) {
          assert.equal(code, 0)
          steps = Math.min(steps, step)
        }
        const opened = openNamed(folder)
        try {
          await check(opened, folder)
        } catch (error) {
          throw new Error(`${change}, killed at step ${step}`, { cause: error })
        }
        opened.store.close()
      } finally {
        rmSync(folder, { recursive: true, force: true })
      }
    }
  }
  await Promise.all([one(), one(), one()])
  return steps
}

test('an import', async () => {
  const steps = await killedAtEachStep('import', async ({ store, storage, works }, folder) => {
    const source = join(folder, 'source.mp4')
    const isWhole = ({ output_path }: Job) => readFileSync(output_path!).equals(readFileSync(source))
    const found = visibleWorks(store, PROJECT, 'me')
    // No work at all is fine, as the kill may come before it is recorded, but a visible one must
    // have all its bytes.
    assert.ok(found.length <= 1 && found.every(isWhole))
    // The next import takes what the killed one left behind away.
    await works.import(PROJECT, [source])
    assert.deepEqual(
      readdirSync(storage.workDirectory(PROJECT)).filter(name => name.startsWith('.')),
      [],
    )
  })
  // Without this bound, a change that ended before any kill would pass unnoticed.
  assert.ok(steps > 5, `${steps} steps`)
})

test('deleting a work for good', async () => {
  const steps = await killedAtEachStep('purge', ({ store }, folder) => {
    // Looked up after openNamed, so it shows the folder as the new start left it.
    const there = existsSync(join(folder, 'source.mp4'))
    const [waiting] = listBin(store, PROJECT)
    assert.equal(!!waiting, there, 'it is in the bin with its file, or gone with it')
    const request = { store, project: PROJECT, kind: 'work', id: waiting?.item_id ?? '' } as const
    if (waiting) assert.equal(purgeLibrary(request).fileRemoved, true)
    // Holds in both cases: after the purge just made, and when the work was already gone on
    // opening.
    assert.equal(readdirSync(join(folder, 'library-delete-journal')).filter(name => name.endsWith('.json')).length, 0)
  })
  assert.ok(steps > 3, `${steps} steps`)
})

test('renaming a work', async () => {
  const steps = await killedAtEachStep('rename', async ({ store, storage, names, adopt, publishing }) => {
    // openNamed does not call this itself, and the checks below count on it having finished.
    await names.recover()
    const folder = storage.workDirectory(PROJECT)
    const [work] = visibleWorks(store, PROJECT, 'me')
    const name = basename(work!.output_path!)
    assert.deepEqual(readdirSync(folder), [name], 'one file, under the name that the work has')
    // addWork writes a file's name into it, so the content still tells which file this was after a
    // rename.
    assert.equal(readFileSync(work!.output_path!, 'utf8'), 'old.mp4')
    assert.deepEqual(
      storage.records.value.owned.map(({ path }) => path),
      [work!.output_path],
    )
    const [request] = publishing.state.generationRequests
    // The request must still match the work under whichever name it ended up with.
    assert.ok(matchesGenerationSource(publishing, request!, generationSource(publishing, work!.id)))
    // Whatever the kill left, a further rename has to go through.
    assert.equal((await names.sync(work!.id, adopt(work!.id, '新名字'))).status, 'applied')
    assert.deepEqual(readdirSync(folder), ['新名字.mp4'])
  })
  assert.ok(steps > 10, `${steps} steps`)
})

test("moving a project's folder into its account's", async () => {
  const steps = await killedAtEachStep('move', ({ store, storage }) => {
    // The check only reads, so opening the works must have completed the move by itself.
    const [work] = visibleWorks(store, 'early', 'me')
    assert.match(work!.output_path!, /账号-[0-9a-f]{16}/)
    assert.equal(readFileSync(work!.output_path!, 'utf8'), 'video')
    assert.deepEqual(
      storage.records.value.owned.map(({ path }) => path),
      [work!.output_path],
    )
    assert.deepEqual(storage.problems, [])
  })
  assert.ok(steps > 8, `${steps} steps`)
})
