// Breaks the paid roads at as many points as the time allows, and tells what was paid twice, lost or left behind.
//   npm run faults -- [--minutes 10] [--workers 3] [--steps write,speech,talk] [--kinds kill,answer,answers,disk] [--local]
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { parseArgs } from 'node:util'
import { startPackStore } from '../stand-ins/local-models/store.ts'
import { bundle } from './bundle.ts'
import { fresh, presenter } from './place.ts'

const { values } = parseArgs({
  options: {
    minutes: { type: 'string', default: '10' },
    workers: { type: 'string', default: '3' },
    steps: { type: 'string', default: 'write,speech,talk,plan,publish,music,picture,person,batch' },
    kinds: { type: 'string', default: 'kill,answer' },
    local: { type: 'boolean' }, // scripts, speech and subtitles are made by models on this machine
    name: { type: 'string', default: 'run' }, // of the folder that keeps the results
    seed: { type: 'string', default: '1' }, // another one tries the points in another order
  },
})
const folder = fresh(values.name)
const results = join(folder, 'results.jsonl')
writeFileSync(results, '')

await bundle()
if (values.local) {
  process.env.FAULTS_PACKS = join(folder, 'packs')
  const packs = await startPackStore(process.env.FAULTS_PACKS) // makes them, for all workers
  packs.stop()
}
const { workers, minutes, steps, kinds, seed } = values
await Promise.all(
  Array.from({ length: Number(workers) }, (_, index) => {
    const args = [
      '--import',
      'tsx',
      'dev/faults/worker.ts',
      `${index}`,
      workers,
      minutes,
      steps,
      kinds,
      folder,
      results,
      seed,
      presenter(),
    ]
    return once(spawn(process.execPath, args, { stdio: 'inherit' }), 'exit')
  }),
)

interface Result {
  point?: object
  met?: boolean
  wrong?: string[]
}
const tried = readFileSync(results, 'utf8')
  .trim()
  .split('\n')
  .map(line => JSON.parse(line) as Result)
  .filter(({ point, met }) => point && met)
const found = new Map<string, object[]>()
for (const { point, wrong = [] } of tried) for (const one of wrong) found.set(one, [...(found.get(one) ?? []), point!])
console.log(`${tried.length} points tried; all of them in ${results}`)
for (const [one, points] of [...found].sort((a, b) => b[1].length - a[1].length))
  console.log(`${points.length} × ${one}, as at ${JSON.stringify(points[0])}`)
// Whatever is paid twice, or left unpaid, held or unfinished.
process.exitCode = [...found.keys()].some(one => !one.startsWith('litter')) ? 1 : 0
