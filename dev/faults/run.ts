// Breaks the paid roads at as many points as the time allows, and tells what was paid twice, lost or left behind.
//   npm run faults -- [--minutes 10] [--workers 3] [--steps write,speech,talk]
//     [--kinds kill,answer,answers,disk,power,platforms] [--local]
// "answer" loses and breaks answers on their way; "answers" are whole and of no use, on every route that there is.
// "platforms" is what all five of them and their users do to posts.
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
    steps: { type: 'string' },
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
const { workers, minutes, kinds, seed } = values
const { steps = 'write,speech,talk,plan,publish,music,picture,person,batch' } = values
/** Runs a program of this folder beside the others; false when it fails. */
async function program(name: string, ...args: string[]): Promise<boolean> {
  const all = ['--import', 'tsx', join(import.meta.dirname, name), ...args]
  const [code] = await once(spawn(process.execPath, all, { stdio: 'inherit' }), 'exit')
  return code === 0
}
const programs: Promise<boolean>[] = []
if (kinds.split(',').includes('power')) {
  const { steps = 'write,speech,talk,plan,render,save,words' } = values
  programs.push(program('power.ts', minutes, steps, join(folder, 'power'), results, presenter()))
}
if (kinds.split(',').includes('platforms')) programs.push(program('platforms.ts', minutes, workers, results, seed))
if (kinds.split(',').some(kind => !['power', 'platforms'].includes(kind)))
  for (let index = 0; index < Number(workers); index++) {
    const points = [`${index}`, workers, minutes, steps, kinds]
    programs.push(program('worker.ts', ...points, folder, results, seed, presenter()))
  }
const ended = await Promise.all(programs)

interface Result {
  point?: object
  met?: boolean
  wrong?: string[]
}
const tried = readFileSync(results, 'utf8')
  .trim()
  .split('\n')
  .filter(Boolean)
  .map(line => JSON.parse(line) as Result)
  .filter(({ point, met }) => point && met)
const found = new Map<string, object[]>()
for (const { point, wrong = [] } of tried) for (const one of wrong) found.set(one, [...(found.get(one) ?? []), point!])
console.log(`${tried.length} points tried; all of them in ${results}`)
for (const [one, points] of [...found].sort((a, b) => b[1].length - a[1].length))
  console.log(`${points.length} × ${one}, as at ${JSON.stringify(points[0])}`)
const died = ended.filter(isWell => !isWell).length
if (died) console.log(`${died} of ${ended.length} workers failed: what they should have tried is missing`)
// Whatever is paid twice, or left unpaid, held or unfinished.
const isBad = [...found.keys()].some(one => !one.startsWith('litter'))
process.exitCode = isBad || died || !tried.length ? 1 : 0
