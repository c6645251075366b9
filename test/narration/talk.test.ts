import assert from 'node:assert/strict'
import { spawn } from 'node:child_process'
import { once as event } from 'node:events'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { openWorkshop, type Workshop } from '../../dev/stand-ins/account/workshop.ts'
import { writeScript } from '../../dev/stand-ins/models/language/script.ts'
import { pictures } from '../../dev/stand-ins/models/talk.ts'
import { storedState } from '../../dev/stored-state.ts'
import { command, ffmpeg } from '../../src/desktop/base/media.ts'
import { narrationKinds } from '../../src/desktop/narration/kinds.ts'
import type { HighTalk } from '../../src/desktop/narration/talk/high-talk.ts'
import type { Engine } from '../../src/desktop/tasks/engine.ts'
import { TaskRecovery } from '../../src/desktop/tasks/task-recovery.ts'
import type { AlignmentUnit } from '../../src/shared/narration/alignment.ts'
import type { Task } from '../../src/shared/tasks/task.ts'
import { program } from '../program.ts'
import { until } from '../until.ts'
import { narrate, type Wish } from './narrate.ts'

// From a script to a talking presenter. The process is killed in the middle of everything that is paid for, and started
// again until the video is there: it has been paid once, and its words are where they are heard.

pictures.small = true

const script = (min: number) => writeScript({ direction: '周末早晨去公园散步', min, max: min + 20 })
const semantic = { segmentation: 'semantic-v1', emotionPolicy: 'semantic' } as const

interface Road extends Wish {
  name: string
  seconds: [least: number, most: number]
  /** Where parts of the talk are handed over; the answer to one of them gets lost with the process. */
  endpoint: string
  lost: number
  /** The part of each operation that is being worked on when the process is killed. */
  killedAt: number
}

const lipSync = { endpoint: '/api/vocaret/transport-binary', talk: { resolution: '720p' } }
const roads: Road[] = [
  { name: 'a talk of 15 seconds', script: script(60), seconds: [12, 20], ...lipSync, lost: 0, killedAt: 0 },
  {
    name: 'a talk of a minute, in segments',
    script: script(260),
    speech: semantic,
    seconds: [50, 75],
    ...lipSync,
    lost: 1,
    killedAt: 1,
  },
  {
    name: 'a talk of high quality, in two segments',
    script: script(75),
    speech: { ...semantic, segmentBudget: 'high-talk-v1' },
    talk: { quality: 'high', resolution: '768p' },
    seconds: [16, 29],
    endpoint: '/api/vocaret/avatar/talks',
    lost: 1,
    killedAt: 0,
  },
]

test('a talk is made while the process is killed again and again', { concurrency: 2 }, async t => {
  await Promise.all(roads.map(road => t.test(road.name, t => goThrough(t, road))))
})

async function goThrough(t: TestContext, road: Road): Promise<void> {
  const workshop = await openWorkshop(t, narrationKinds)
  await killWhen(workshop, road, isWorkingOn('speech', road.killedAt))
  await loseAnswer(workshop, road)
  await killWhen(workshop, road, isWorkingOn('talk', road.killedAt))
  await recover(workshop.reopen())
  await killWhen(workshop, road, isWorkingOn('align', road.killedAt))
  const engine = workshop.reopen()
  const { narration, video, alignment } = await narrate(engine, road)

  const [least, most] = road.seconds
  assert.ok(video.duration! >= least && video.duration! <= most, `${video.duration} s`)
  assert.ok(Math.abs(video.duration! - narration.duration!) < 0.1)
  const { ledger, operations } = await workshop.insight()
  const paid = ledger.filter(({ kind }) => kind === 'TASK_DEBIT').map(({ reference }) => reference)
  const segments = (engine.find('talk', video.id) as HighTalk).talkSegments ?? []
  const priced = road.talk?.quality === 'high' ? segments.map(({ requestId }) => requestId) : [video.id]
  const timed = engine.state.tasks.find(task => task.operation === 'align' && task.alignment === alignment)!
  assert.deepEqual(paid.sort(), [narration.id, ...priced, timed.id].sort())
  const uploads = operations[Object.keys(operations).find(key => key.endsWith(video.id))!]?.requests
  if (uploads) assert.equal(uploads.length, Math.max(1, segments.length))

  const letters = (text: string) => text.replace(/\P{L}/gu, '')
  assert.equal(letters(alignment.units.map(({ text }) => text).join('')), letters(road.script))
  const late = await latest(engine.file(video.outputId), alignment.units)
  t.diagnostic(`${video.duration} s, words at most ${Math.round(late)} ms off`)
  assert.ok(late <= 80, `${late} ms`)
}

/** Background recovery finishes the talk without a word of the user. */
async function recover(engine: Engine): Promise<void> {
  const recovery = new TaskRecovery(engine)
  for (let work = recovery.tick(); work.length; work = recovery.tick()) await Promise.all(work)
  assert.ok(
    engine.state.tasks.some(
      ({ operation, payload, status }) => operation === 'talk' && !payload.segmentOf && status === 'succeeded',
    ),
  )
}

/** Is a part of an operation at its service? */
const isWorkingOn = (operation: string, part: number) => (tasks: Task[]) =>
  tasks.some(
    task => task.operation === operation && partOf(task) === part && task.remoteId && task.status !== 'succeeded',
  )

/** Kills the back end when the account server has a part of the talk and hasn't answered yet. */
async function loseAnswer(workshop: Workshop, road: Road): Promise<void> {
  const { endpoint, lost } = road
  let isSet = false
  await killWhen(workshop, road, async () => {
    const seen = (await workshop.insight()).calls.filter(call => call.endpoint === endpoint)
    if (!isSet && seen.length === lost) {
      isSet = true
      await workshop.fault({ endpoint, done: true, how: 'hold' })
    }
    return seen.some(({ held }) => held)
  })
}

const partOf = ({ payload }: Task) => ('segmentIndex' in payload ? payload.segmentIndex : 0)

/** Lets the back end work until the stored tasks are in a certain state, and then ends it without a word. */
async function killWhen(
  { folder, origin }: Workshop,
  wish: Wish,
  reached: (tasks: Task[]) => boolean | Promise<boolean>,
): Promise<void> {
  const args = [...program('test/narration/back-end.ts'), folder, origin, JSON.stringify(wish)]
  const child = spawn(process.execPath, args, { stdio: 'inherit' })
  const ended = event(child, 'exit')
  await until(`${reached}`, async () => {
    assert.equal(child.exitCode, null, 'the back end ended by itself')
    return reached(storedState(join(folder, 'Library')).tasks)
  })
  child.kill('SIGKILL')
  await ended
}

/** How far the beginnings of phrases are from where they are heard in a video, at most, in ms. */
async function latest(video: string, units: AlignmentUnit[]): Promise<number> {
  const detect = ['-af', 'silencedetect=noise=-35dB:duration=0.1,ametadata=mode=print:file=-', '-f', 'null', '-']
  const printed = await command(ffmpeg, ['-v', 'error', '-i', video, ...detect])
  const heard = [...printed.matchAll(/silence_end=([\d.]+)/g)].map(([, time]) => Number(time) * 1000)
  const phrases = units.filter(({ start }, index) => start - (units[index - 1]?.end ?? 0) >= 250)
  assert.ok(phrases.length >= 3)
  return Math.max(...phrases.map(({ start }) => Math.min(...heard.map(time => Math.abs(time - start)))))
}
