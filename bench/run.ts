// Runs the benchmarks one after the other, each in a process of its own. What a file's default export answers is
// printed: what was measured, against a reference of the same run.
// Words after `npm run bench --` choose the files whose name holds one of them.
import { spawnSync } from 'node:child_process'
import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'

const words = process.argv.slice(2)
const files = readdirSync(import.meta.dirname)
  .filter(file => file.endsWith('.ts') && file !== 'run.ts')
  .filter(file => !words.length || words.some(word => file.includes(word)))
const measure = 'const { default: measure } = await import(process.argv[1]); if (measure) console.log(await measure())'
for (const file of files) {
  const url = pathToFileURL(join(import.meta.dirname, file)).href
  const args = ['--import', 'tsx', '--input-type=module', '-e', measure, url]
  const { status } = spawnSync(process.execPath, args, { stdio: 'inherit' })
  if (status) process.exitCode = 1
}
