// Runs the benchmarks one after the other. Each prints what it measured against a reference of the same run.
// Words after `npm run bench --` choose the files whose name holds one of them.
import { readdirSync } from 'node:fs'
import { join } from 'node:path'

const words = process.argv.slice(2)
const files = readdirSync(import.meta.dirname)
  .filter(file => file.endsWith('.ts') && file !== 'run.ts')
  .filter(file => !words.length || words.some(word => file.includes(word)))
for (const file of files) {
  const { default: measure } = await import(join(import.meta.dirname, file))
  if (measure) console.log(`${await measure()}\n`)
}
