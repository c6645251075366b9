// Runs the tests: units side by side, then the roads through the running application, one after the other.
// Words after `npm test --` choose the files whose path holds one of them.
import { spawnSync } from 'node:child_process'
import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { buildPage } from './build/build-page.ts'

const LONGEST = 15 * 60_000 // of one file

const words = process.argv.slice(2)

const testsIn = (folders: string[]): string[] =>
  folders
    .flatMap(folder => readdirSync(folder, { recursive: true, encoding: 'utf8' }).map(file => join(folder, file)))
    .filter(file => file.endsWith('.test.ts') && (!words.length || words.some(word => file.includes(word))))

/** Runs the files and tells which of them failed. */
function run(files: string[], concurrency: number): string[] {
  if (!files.length) return []
  const notes = mkdtempSync(join(tmpdir(), 'tests-'))
  const failed = join(notes, 'failed')
  const { status } = spawnSync(
    process.execPath,
    [
      ...['--import', 'tsx', '--test', `--test-concurrency=${concurrency}`, `--test-timeout=${LONGEST}`],
      ...['--test-reporter=spec', '--test-reporter-destination=stdout'],
      ...['--test-reporter=./dev/build/failed-files.mjs', `--test-reporter-destination=${failed}`],
      ...files,
    ],
    { stdio: 'inherit' },
  )
  const named = status === 0 ? [] : [...new Set(readFileSync(failed, 'utf8').split('\n').filter(Boolean))]
  rmSync(notes, { recursive: true })
  return status === 0 || named.length ? named : files
}

// Tests that open the window share one page; built by each of them, it would change under the others.
await buildPage()
process.env.LANYIN_PAGE_BUILT = '1'

const failed = [...run(testsIn(['src', 'dev', 'resources']), 6), ...run(testsIn(['test']), 1)]
if (failed.length)
  console.log(`\nOnce more, each by itself, since a busy machine can fail a test:\n${failed.join('\n')}\n`)
process.exit(run(failed, 1).length ? 1 : 0)
