// Runs the tests: units side by side, then the roads through the running application, one after the other.
// Words after `npm test --` choose the files whose path holds one of them.
import { spawnSync } from 'node:child_process'
import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { buildPage } from './build/build-page.ts'

const words = process.argv.slice(2)

function run(folders: string[], concurrency: number): boolean {
  const files = folders
    .flatMap(folder => readdirSync(folder, { recursive: true, encoding: 'utf8' }).map(file => join(folder, file)))
    .filter(file => file.endsWith('.test.ts') && (!words.length || words.some(word => file.includes(word))))
  if (!files.length) return true
  const args = ['--import', 'tsx', '--test', `--test-concurrency=${concurrency}`, '--test-reporter=spec', ...files]
  return spawnSync(process.execPath, args, { stdio: 'inherit' }).status === 0
}

// Tests that open the window share one page; built by each of them, it would change under the others.
await buildPage()
process.env.LANYIN_PAGE_BUILT = '1'

const units = run(['src', 'dev', 'resources'], 6)
const roads = run(['test'], 1)
process.exit(units && roads ? 0 : 1)
