// Runs the tests, as many files at a time as the machine has cores. Whatever a file needs is its own: free ports,
// temporary folders, services of its own. What all of them use is built before the first.
// Words after `npm test --` choose the files whose path holds one of them.
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { readdirSync } from 'node:fs'
import { availableParallelism } from 'node:os'
import { join, sep } from 'node:path'
import { demoMedia } from '../test/page/demo-media.ts'
import { program } from '../test/program.ts'
import { buildPage } from './build/build-page.ts'
import { buildTests } from './build/build-tests.ts'
import { buildSmallResources } from './build/small-resources.ts'

const words = process.argv.slice(2)

/** Those that take longest begin: publications, then other roads through the running application. */
const FIRST = ['test/platforms', 'test/window', 'dev/stand-ins/platforms', 'test', 'src/desktop/platforms']
const turnOf = (file: string) => {
  const turn = FIRST.findIndex(folder => file.startsWith(join(folder, sep)))
  return turn < 0 ? FIRST.length : turn
}

const files = ['test', 'dev', 'src', 'resources']
  .flatMap(folder => readdirSync(folder, { recursive: true, encoding: 'utf8' }).map(file => join(folder, file)))
  .filter(file => file.endsWith('.test.ts') && (!words.length || words.some(word => file.includes(word))))
  .sort((one, other) => turnOf(one) - turnOf(other))

/** What is pure leaves nothing behind for the next: one process runs all tests of this folder. */
const PURE = join('src', 'shared') + sep
const runs = [...new Set(files.map(file => (file.startsWith(PURE) ? PURE : file)))]

/** Shows what a file, or a folder, printed when something in it failed, or when it was asked for. */
async function succeeds(file: string): Promise<boolean> {
  const started = Date.now()
  const [last, ...others] = files.filter(one => one.startsWith(file)).flatMap(program)
  const first = ['dev/build/test-limits.mjs', ...others].flatMap(one => ['--import', `./${one}`])
  const args = [...first, '--test-reporter=spec', last!]
  if (words.length) args.unshift('--enable-source-maps') // they take time, and somebody looks at one test
  // Roads through the application show small presenters; what ships is tested beside its code.
  const env = file.startsWith('test') ? { ...process.env, LANYIN_RESOURCES: resources } : process.env
  const child = spawn(process.execPath, args, { env, stdio: ['ignore', 'pipe', 'pipe'] })
  const printed: Buffer[] = []
  for (const output of [child.stdout, child.stderr]) output.on('data', bytes => printed.push(bytes))
  const [code] = await once(child, 'close')
  const seconds = Math.round((Date.now() - started) / 1000)
  console.log(`${code === 0 ? '✔' : '✖'} ${file} (${seconds} s)`)
  if (code !== 0 || words.length) console.log(Buffer.concat(printed).toString())
  return code === 0
}

const [resources] = await Promise.all([buildSmallResources(), buildPage(), buildTests(files), demoMedia()])
Object.assign(process.env, { LANYIN_PAGE_BUILT: '1', LANYIN_TESTS_BUILT: '1' })

const rest = [...runs]
const failed: string[] = []
const next = async () => {
  for (let file = rest.shift(); file; file = rest.shift()) if (!(await succeeds(file))) failed.push(file)
}
await Promise.all(Array.from({ length: availableParallelism() }, next))
if (failed.length) console.log(`\nFailed:\n${failed.join('\n')}`)
console.log(`\nFiles: ${runs.length - failed.length} passed, ${failed.length} failed`)
process.exit(failed.length ? 1 : 0)
