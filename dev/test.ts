// Runs the tests, as many files at a time as the machine has cores. Whatever a file needs is its own: free ports,
// temporary folders, services of its own. What all of them use is built before the first.
// Words after `npm test --` choose the files whose path holds one of them.
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { readdirSync } from 'node:fs'
import { availableParallelism } from 'node:os'
import { join } from 'node:path'
import { buildPage } from './build/build-page.ts'

const words = process.argv.slice(2)

/** Those in `test` are roads through the running application: they take longest, so they begin. */
const files = ['test', 'dev', 'src', 'resources']
  .flatMap(folder => readdirSync(folder, { recursive: true, encoding: 'utf8' }).map(file => join(folder, file)))
  .filter(file => file.endsWith('.test.ts') && (!words.length || words.some(word => file.includes(word))))

/** Shows what a file printed when something in it failed, or when it was asked for. */
async function succeeds(file: string): Promise<boolean> {
  const started = Date.now()
  const args = ['--import', 'tsx', '--import', './dev/build/test-limits.mjs', '--test-reporter=spec', file]
  const child = spawn(process.execPath, args, { stdio: ['ignore', 'pipe', 'pipe'] })
  const printed: Buffer[] = []
  for (const output of [child.stdout, child.stderr]) output.on('data', bytes => printed.push(bytes))
  const [code] = await once(child, 'close')
  const seconds = Math.round((Date.now() - started) / 1000)
  console.log(`${code === 0 ? '✔' : '✖'} ${file} (${seconds} s)`)
  if (code !== 0 || words.length) console.log(Buffer.concat(printed).toString())
  return code === 0
}

/** Answers the files that failed. */
async function run(files: string[], atOnce: number): Promise<string[]> {
  const rest = [...files]
  const failed: string[] = []
  const next = async () => {
    for (let file = rest.shift(); file; file = rest.shift()) if (!(await succeeds(file))) failed.push(file)
  }
  await Promise.all(Array.from({ length: atOnce }, next))
  return failed
}

await buildPage()
process.env.LANYIN_PAGE_BUILT = '1'

const failed = await run(files, availableParallelism())
if (failed.length)
  console.log(`\nOnce more, each by itself, since a busy machine can fail a test:\n${failed.join('\n')}\n`)
const again = await run(failed, 1)
if (again.length) console.log(`\nFailed:\n${again.join('\n')}`)
console.log(`\nFiles: ${files.length - again.length} passed, ${again.length} failed`)
process.exit(again.length ? 1 : 0)
