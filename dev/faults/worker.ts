// One worker: services, a back end that is killed or answered wrongly at its share of the points, and an audit of what
// was paid and kept after each.
import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import {
  appendFileSync,
  cpSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { basename, join } from 'node:path'
import { createInterface } from 'node:readline'
import { lastingPort } from '../../src/desktop/base/ports.ts'
import type { AnalysisRecord } from '../../src/desktop/tasks/analysis.ts'
import type { Task } from '../../src/shared/tasks/task.ts'
import type { Insight } from '../stand-ins/account/control.ts'
import { startServices } from '../stand-ins/account/start.ts'
import { askControl } from '../stand-ins/account/workshop.ts'
import { startPackStore } from '../stand-ins/local-models/store.ts'
import { meets } from '../stand-ins/models/faults.ts'
import { pictures } from '../stand-ins/models/talk.ts'
import { startPlatforms } from '../stand-ins/platforms/server/start.ts'
import { storedPublishing, storedState } from '../stored-state.ts'
import { Between, FAULTS, type FaultName, MOMENTS, type Target, USELESS } from './proxy.ts'
import { type Spent, spentBetween, wronglyPaid } from './spent.ts'
import { STEPS, type Step } from './steps.ts'

interface Point {
  step: Step
  write?: { file: string; nth: number; how: string }
  request?: Target
}

const [index, workers, minutes, steps, kinds, folder, results, seed, presenter] = process.argv.slice(2) as string[]
const wanted = steps!.split(',') as Step[]
const end = Date.now() + Number(minutes) * 60_000
pictures.small = true
const home = join(folder!, `w${index}`)
const [profile, notes, writes] = [join(home, 'profile'), join(home, 'notes.json'), join(home, 'writes')]
rmSync(home, { recursive: true, force: true })
mkdirSync(profile, { recursive: true })

const { FAULTS_PACKS } = process.env
const packs = FAULTS_PACKS ? await startPackStore(FAULTS_PACKS) : undefined
const machine = join(home, 'machine.json')
if (packs) writeFileSync(machine, JSON.stringify({ ...packs, port: await lastingPort() }))
const services = await startServices({ faults: true, packages: packs?.packages })
const platforms = await startPlatforms()
const proxy = new Between(services.origin)
await proxy.listen()
const insight = () => askControl(services.origin, 'insight')

interface Run {
  events: Record<string, unknown>[]
  killed: boolean
}

/** How long a run may take: without faults as long as a busy machine needs, and later some times as long as that. */
const LONGEST = 20 * 60_000
const limits = new Map<Step, number>()

let child: ChildProcess | undefined
async function run(until: Step, { write, request }: Partial<Point> = {}): Promise<Run> {
  rmSync(writes, { force: true })
  proxy.reset(request, () => child?.kill('SIGKILL'))
  const env = {
    ...process.env,
    FAULTS_FOLDER: profile,
    FAULTS_NOTES: notes,
    FAULTS_WRITES: writes,
    FAULTS_SERVER: proxy.origin,
    FAULTS_PRESENTER: presenter,
    FAULTS_MACHINE: packs && machine,
    FAULTS_MODELS: join(home, 'models'), // outside the profile, which is put back before each point
    FAULTS_UNTIL: until,
    FAULTS_PLATFORMS: platforms.settingsFile,
    FAULTS_CONTROL: platforms.control,
    FAULTS_KILL: write ? JSON.stringify(write) : '',
    FAULTS_TIMEOUT: request?.fault === 'hold done' ? '5000' : '',
  }
  const args = ['--import', './build/faults/instrument.js', 'build/faults/user.js']
  child = spawn(process.execPath, args, { stdio: ['ignore', 'pipe', 'pipe'], env })
  const events: Run['events'] = []
  const errors: string[] = []
  child.stderr!.on('data', data => errors.push(String(data)))
  const late = setTimeout(() => child!.kill('SIGKILL'), limits.get(until) ?? LONGEST)
  const ended = once(child, 'exit')
  for await (const line of createInterface(child.stdout!)) {
    try {
      events.push(JSON.parse(line))
    } catch {
      errors.push(line)
    }
  }
  await ended
  clearTimeout(late)
  if (errors.length) events.push({ stderr: errors.join('').slice(0, 600) })
  return { events, killed: child.signalCode === 'SIGKILL' }
}

const kept = (step: Step) => join(home, `before-${step}`)
const sessions = new Map<Step, Insight['sessions']>()
async function keep(step: Step): Promise<void> {
  sessions.set(step, structuredClone((await insight()).sessions))
  mkdirSync(kept(step), { recursive: true })
  // A browser that is just ending marks its profile as taken.
  const filter = (file: string) => !basename(file).startsWith('Singleton')
  cpSync(profile, join(kept(step), 'profile'), { recursive: true, filter })
  if (existsSync(notes)) cpSync(notes, join(kept(step), 'notes.json'))
}
/** Whoever signed in since has ended the session of the kept profile: it goes on as if they hadn't. */
async function restore(step: Step): Promise<void> {
  await askControl(services.origin, 'sessions', { sessions: sessions.get(step) })
  rmSync(profile, { recursive: true, force: true })
  rmSync(notes, { force: true })
  cpSync(join(kept(step), 'profile'), profile, { recursive: true })
  if (existsSync(join(kept(step), 'notes.json'))) cpSync(join(kept(step), 'notes.json'), notes)
}

const say = (result: object) => appendFileSync(results!, `${JSON.stringify(result)}\n`)

const KILLS = ['half', 'before', 'after']
const FULL = ['full', 'tight']

/** Everything that a step asks and writes when nothing goes wrong, as points to break it at. */
async function record(step: Step): Promise<{ points: Point[]; spent: Spent }> {
  const before = await insight()
  const started = Date.now()
  const { events, killed } = await run(step)
  limits.set(step, Math.max(150_000, 5 * (Date.now() - started)))
  if (killed || !events.some(event => event.finished))
    throw new Error(`${step} without faults: ${JSON.stringify(events)}`)
  const points: Point[] = []
  const asked = new Map<string, number>()
  for (const one of proxy.seen) {
    const [, key = '', nth = ''] = /^(.*) #(\d+)$/.exec(one)!
    const isNoise = /^GET \/api\/(auth|products|vocaret\/account)/.test(key)
    if (Number(nth) > (isNoise ? 1 : key.startsWith('GET') ? 2 : 9)) continue
    asked.set(key, Number(nth))
    const target = { key, nth: Number(nth) }
    if (kinds!.includes('kill'))
      for (const moment of isNoise ? (['unsent'] as const) : MOMENTS)
        points.push({ step, request: { ...target, moment } })
    if (kinds!.split(',').includes('answers'))
      for (const useless of USELESS.get(key) ?? []) points.push({ step, request: { ...target, useless } })
    if (kinds!.split(',').includes('answer'))
      for (const fault of Object.keys(FAULTS) as FaultName[]) {
        points.push({ step, request: { ...target, fault } })
        if (!isNoise && ['drop done', '500 done'].includes(fault))
          points.push({ step, request: { ...target, fault, times: 3 } })
      }
  }
  if (/kill|disk/.test(kinds!) && existsSync(writes))
    for (const line of readFileSync(writes, 'utf8').trim().split('\n')) {
      const [file = '', nth = ''] = line.split(' ')
      if (Number(nth) > 60) continue
      const hows = [...(kinds!.includes('kill') ? KILLS : []), ...(kinds!.includes('disk') ? FULL : [])]
      for (const how of hows) points.push({ step, write: { file, nth: Number(nth), how } })
    }
  return { points, spent: spentBetween(before, await insight()) }
}

/**
 * An answer of no use is paid for, and so is the next, which only the user asks for: they have read of a failure then. Only
 * graphics of no use cost nothing: simple ones take their place.
 */
function withAnother(expected: Spent, spent: Spent, hasFailed: boolean): Spent {
  const { MOTION, ...others } = expected
  if (MOTION && !spent.MOTION) return others
  const again = hasFailed && Object.entries(expected).find(([name, { times }]) => spent[name]?.times === times + 1)
  if (!again) return expected
  const [name, { times, credits }] = again
  return { ...expected, [name]: { times: times + 1, credits: credits + credits / times } }
}

/** What is wrong after the user has gone on to the end. */
function audit(before: Insight, after: Insight, expected: Spent, until: Step): string[] {
  const wrong = wronglyPaid(spentBetween(before, after), expected)
  for (const [key, { settlement, debited, admission }] of Object.entries(after.operations))
    if (!before.operations[key] && debited && !settlement) wrong.push(`never settled ${admission.capability}`)
  wrong.push(...auditPosts(before, after, until))
  const library = join(profile, 'Library')
  let tasks: Task[] = []
  let others: AnalysisRecord[] = []
  try {
    const state = storedState(library)
    tasks = state.tasks
    others = [...Object.values(state.materialBillings ?? {}), ...Object.values(state.workAnalyses ?? {})]
    for (const [id, file] of Object.entries(state.files)) if (!existsSync(file)) wrong.push(`FILE GONE ${id}`)
    if (existsSync(join(library, 'frontend-state.json')))
      JSON.parse(readFileSync(join(library, 'frontend-state.json'), 'utf8'))
    JSON.parse(readFileSync(join(profile, 'account.json'), 'utf8'))
  } catch (error) {
    wrong.push(`STATE UNREADABLE ${(error as Error).message}`)
  }
  for (const [key, { local, settlement, requests, admission }] of Object.entries(after.operations)) {
    if (before.operations[key] || !local) continue
    if (!settlement) wrong.push(`never completed ${admission.capability}`)
    const keys = requests.map(({ request_key }) => request_key)
    if (new Set(keys).size < keys.length) wrong.push(`TOLD TWICE ${admission.capability}`)
  }
  for (const { operation, billing } of others) if (billing?.pending) wrong.push(`charge open ${operation} analysis`)
  for (const { operation, status, billing, localBilling, retryTaskId } of tasks) {
    if (localBilling && localBilling.phase !== 'settled') wrong.push(`charge ${localBilling.phase} ${operation}`)
    if (billing?.pending) wrong.push(`charge open ${operation}`)
    if (!retryTaskId && !['succeeded', 'planned', 'cancelled', 'failed'].includes(status))
      wrong.push(`left ${operation} ${status}`)
  }
  const outputs = join(library, 'outputs')
  for (const name of existsSync(outputs) ? readdirSync(outputs) : [])
    if (/\.part|\.tmp/.test(name)) wrong.push(`litter ${name.replace(/[0-9a-f]{32}/, 'ID')}`)
  const { done = [] } = existsSync(notes) ? JSON.parse(readFileSync(notes, 'utf8')) : {}
  if (!done.includes(until)) wrong.push('NOT FINISHED')
  return wrong
}

/** One post, paid once; nothing held any more, and no delivery of which nobody knows the end. */
function auditPosts(before: Insight, after: Insight, until: Step): string[] {
  if (until !== 'publish') return []
  const { posts } = platforms.world
  const holds = Object.entries(after.publishHolds).filter(([id]) => !before.publishHolds[id])
  const count = (wanted: string) => holds.filter(([, { status }]) => status === wanted).length
  const { deliveries } = storedPublishing(profile).records!
  const open = deliveries.filter(({ status }) => status !== 'published' && status !== 'canceled')
  return [
    ...(posts.length === 1 ? [] : [`POSTED ${posts.length} times`]),
    ...(count('settled') === posts.length ? [] : [`PAID ${count('settled')} times for ${posts.length} posts`]),
    ...(count('held') ? [`held publication ${count('held')}`] : []),
    ...open.map(({ status }) => `left publication ${status}`),
  ]
}

const isDisk = (write: Point['write']) => !!write && FULL.includes(write.how)
const share = (point: Point) => {
  let sum = Number(seed)
  for (const letter of JSON.stringify(point)) sum = (sum * 31 + letter.charCodeAt(0)) % 1_000_003
  return sum
}

const plan: { points: Point[]; expected: Spent }[] = []
for (const step of STEPS) {
  await keep(step)
  const { points, spent } = await record(step)
  say({ worker: index, step, recorded: points.length, spent })
  if (wanted.includes(step)) plan.push({ points, expected: spent })
  if (step === wanted.at(-1)) break
}
const pointsIn = (file: string) =>
  readFileSync(file, 'utf8')
    .trim()
    .split('\n')
    .map(line => JSON.stringify(JSON.parse(line).point))
/** Files of results: only the points in one are tried again, those in the other are left out. */
const { FAULTS_AGAIN, FAULTS_TRIED } = process.env
const again = FAULTS_AGAIN ? pointsIn(FAULTS_AGAIN) : undefined
const tried = FAULTS_TRIED ? pointsIn(FAULTS_TRIED) : []
const mine = plan
  .flatMap(({ points, expected }) => points.map(point => ({ point, expected })))
  .filter(({ point }) => !again || again.includes(JSON.stringify(point)))
  .filter(({ point }) => !tried.includes(JSON.stringify(point)))
  .filter(({ point }) => share(point) % Number(workers) === Number(index))
  .sort((one, other) => (share(one.point) % 9973) - (share(other.point) % 9973))
say({ worker: index, points: mine.length })

for (const { point, expected } of mine) {
  if (Date.now() > end) break
  const { step, request, write } = point
  await restore(step)
  platforms.world.posts.length = 0
  await askControl(services.origin, 'balance', { balance: 5000 })
  const before = await insight()
  const started = Date.now()
  const broken = await run(step, point)
  const isKill = (!!write && !isDisk(write)) || !!request?.moment
  const isFull = isDisk(write) && /^full 1$/m.test(readFileSync(writes, 'utf8'))
  const isSpent = !request?.useless || !meets(request.useless) // or nothing came of that request at all
  const met = isKill ? broken.killed : (proxy.met && isSpent) || isFull
  const runs = [broken]
  const ended = () => runs.at(-1)!.events.some(({ finished }) => finished)
  if (isKill || !ended()) runs.push(await run(step))
  const after = await insight()
  const events = runs.flatMap(({ events }) => events).filter(event => !event.done && !event.finished)
  const hasFailed = events.some(({ message }) => message)
  const due = request?.useless ? withAnother(expected, spentBetween(before, after), hasFailed) : expected
  const wrong = audit(before, after, due, step)
  say({ point, met, wrong, events, seconds: Math.round((Date.now() - started) / 1000) })
}
say({ worker: index, ended: true })
await Promise.all([services.stop(), platforms.stop()])
process.exit()
