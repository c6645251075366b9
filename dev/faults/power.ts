// The plug is pulled after each step of the road: the data folder lies on a disk of its own, which is copied as it is
// while the user goes on, without what the system hadn't written yet. Then the user goes on from each copy, and from one
// whose finished files are all empty. Linux, as root.
import { type ChildProcess, execFileSync, spawn } from 'node:child_process'
import { appendFileSync, copyFileSync, existsSync, mkdirSync, statSync, truncateSync } from 'node:fs'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { setTimeout as pause } from 'node:timers/promises'
import type { Insight } from '../stand-ins/account/control.ts'
import { startServices } from '../stand-ins/account/start.ts'
import { askControl } from '../stand-ins/account/workshop.ts'
import { pictures } from '../stand-ins/models/talk.ts'
import { startPlatforms } from '../stand-ins/platforms/server/start.ts'
import { storedState } from '../stored-state.ts'
import { spentBetween, wronglyPaid } from './spent.ts'
import type { Step } from './steps.ts'

const [minutes, steps, home, results, presenter] = process.argv.slice(2) as [string, string, string, string, string]
const wanted = steps.split(',') as Step[]
const end = Date.now() + Number(minutes) * 60_000
pictures.small = true

const run = (program: string, ...args: string[]) =>
  execFileSync(program, args, { stdio: ['ignore', 'pipe', 'inherit'] })
const place = join(home, 'disk') // every copy is mounted here, too: records name files by their whole path
const imageOf = (name: string) => join(home, `${name}.img`)
const copyImage = (from: string, to: string) => run('cp', '--sparse=always', imageOf(from), imageOf(to))
const [notes, profile] = [join(home, 'notes.json'), join(place, 'profile')]
mkdirSync(place, { recursive: true })
run('truncate', '-s', '700M', imageOf('live'))
run('mkfs.ext4', '-q', '-F', imageOf('live'))
run('mount', '-o', 'loop', imageOf('live'), place)
process.on('exit', () => {
  try {
    run('umount', '-l', place)
  } catch {} // nothing is mounted
})
mkdirSync(profile)

/** On a busy machine, what the user had started takes a while to end. */
async function unmount(): Promise<void> {
  for (let tries = 0; ; tries++)
    try {
      run('umount', place)
      return
    } catch (error) {
      if (tries === 30) throw error
      await pause(1000)
    }
}

const services = await startServices({ faults: true })
const platforms = await startPlatforms()
const insight = () => askControl(services.origin, 'insight')

type Told = Record<string, unknown> & { done?: Step }

/** Lets the user walk the road to its end, and answers what was told that isn't a finished step. */
async function walk(afterStep: (step: Step, user: ChildProcess) => Promise<void> = async () => {}): Promise<Told[]> {
  const env = {
    ...process.env,
    FAULTS_FOLDER: profile,
    FAULTS_NOTES: notes,
    FAULTS_WRITES: join(home, 'writes'),
    FAULTS_SERVER: services.origin,
    FAULTS_PRESENTER: presenter,
    FAULTS_UNTIL: wanted.at(-1),
    FAULTS_PLATFORMS: platforms.settingsFile,
    FAULTS_CONTROL: platforms.control,
  }
  const args = ['--import', './build/faults/instrument.js', 'build/faults/user.js']
  const user = spawn(process.execPath, args, { stdio: ['ignore', 'pipe', 'inherit'], env })
  const told: Told[] = []
  for await (const line of createInterface(user.stdout)) {
    const event = JSON.parse(line) as Told
    if (event.done) await afterStep(event.done, user)
    else told.push(event)
  }
  return told
}

/** The files that the library's records name, with their sizes. */
function recorded(): Map<string, number | undefined> {
  const { files } = storedState(join(profile, 'Library'))
  const own = Object.values(files).filter(file => file.startsWith(profile))
  return new Map(own.map(file => [file, statSync(file, { throwIfNoEntry: false })?.size]))
}

interface Cut {
  step: Step
  files: ReturnType<typeof recorded>
  paid: Insight
}

const cuts: Cut[] = []
const road = await walk(async (step, user) => {
  if (!wanted.includes(step)) return
  user.kill('SIGSTOP')
  copyImage('live', step)
  copyFileSync(notes, join(home, `${step}.json`))
  cuts.push({ step, files: recorded(), paid: await insight() })
  user.kill('SIGCONT')
})
if (!road.some(({ finished }) => finished)) throw new Error(`without faults: ${JSON.stringify(road)}`)
const whole = await insight()

for (const { step, files, paid } of cuts)
  for (const how of ['cut', 'emptied']) {
    if (Date.now() > end) break
    await unmount()
    copyImage(step, 'live')
    run('mount', '-o', 'loop', imageOf('live'), place)
    copyFileSync(join(home, `${step}.json`), notes)
    const wrong: string[] = []
    const found = recorded()
    for (const [file, size] of files)
      if (found.get(file) !== size)
        wrong.push(`LOST ${file.replace(/[0-9a-f]{20,}/g, 'ID')}: ${found.get(file)} of ${size}`)
    if (how === 'emptied') for (const file of found.keys()) if (existsSync(file)) truncateSync(file)
    await askControl(services.origin, 'balance', { balance: 5000 })
    const before = await insight()
    const events = await walk()
    if (!events.some(({ finished }) => finished)) wrong.push('NOT FINISHED')
    wrong.push(...wronglyPaid(spentBetween(before, await insight()), spentBetween(paid, whole)))
    appendFileSync(results, `${JSON.stringify({ point: { step, power: how }, met: true, wrong, events })}\n`)
  }
await Promise.all([services.stop(), platforms.stop()])
process.exit()
