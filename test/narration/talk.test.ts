import assert from 'node:assert/strict'
import { spawn } from 'node:child_process'
import { once as event } from 'node:events'
import { readFileSync } from 'node:fs'
import test from 'node:test'
import { setTimeout } from 'node:timers/promises'
import { writeScript } from '../../dev/models/language/script.ts'
import { pictures } from '../../dev/models/talk.ts'
import { openWorkshop, type Workshop } from '../../dev/services/workshop.ts'
import { command, ffmpeg } from '../../src/desktop/base/media.ts'
import { narrationKinds } from '../../src/desktop/narration/kinds.ts'
import type { AlignmentUnit } from '../../src/shared/alignment.ts'
import type { Task } from '../../src/shared/task.ts'
import { narrate, type Wish } from './narrate.ts'

// From a script to a talking presenter. The process is killed in the middle of everything that is paid for, and started
// again until the video is there: it has been paid once, and its words are where they are heard.

pictures.small = true

const script = (min: number) => writeScript({ direction: '周末早晨去公园散步', min, max: min + 20 })
const semantic = { segmentation: 'semantic-v1', emotionPolicy: 'semantic' } as const

interface Road extends Wish {
  name: string
  seconds: [least: number, most: number]
  /** The parts that are being worked on when the process is killed. */
  killedAt: { operation: string; part: number }[]
  /** The part of the talk whose upload arrives while its answer does not. */
  unanswered: number
}

const roads: Road[] = [
  {
    name: 'a talk of 15 seconds',
    script: script(50),
    talk: { resolution: '720p' },
    seconds: [10, 20],
    killedAt: ['speech', 'talk', 'align'].map(operation => ({ operation, part: 0 })),
    unanswered: 0,
  },
  {
    name: 'a talk of a minute, in segments',
    script: script(260),
    speech: semantic,
    talk: { resolution: '720p' },
    seconds: [50, 75],
    killedAt: ['speech', 'talk', 'align'].map(operation => ({ operation, part: 1 })),
    unanswered: 1,
  },
]

for (const road of roads)
  test(road.name, async t => {
    const workshop = await openWorkshop(t, narrationKinds)
    const isOpen =
      (operation: string, part: number) =>
      (tasks: Task[]): boolean =>
        tasks.some(
          task => task.operation === operation && partOf(task) === part && task.remoteId && task.status !== 'succeeded',
        )
    for (const { operation, part } of road.killedAt) {
      if (operation === 'talk') await loseAnswer(workshop, road)
      await killWhen(workshop, road, isOpen(operation, part))
    }
    const engine = workshop.reopen()
    const { narration, video, alignment } = await narrate(engine, road)

    const [least, most] = road.seconds
    assert.ok(video.duration! >= least && video.duration! <= most, `${video.duration} s`)
    assert.ok(Math.abs(video.duration! - narration.duration!) < 0.1)
    const { operations, ledger } = await workshop.insight()
    const paid = ledger.filter(({ kind }) => kind === 'TASK_DEBIT').map(({ reference }) => reference)
    const charged = Object.values(operations).filter(({ admission }) => paid.includes(admission.request_key))
    assert.deepEqual(charged.map(({ admission }) => admission.capability).sort(), ['SPEECH', 'TALK_720'])
    assert.equal(paid.length, 2)
    const uploads = charged.flatMap(({ requests }) => requests).filter(({ purpose }) => purpose === '/musetalk/tasks')
    assert.equal(uploads.length, Math.ceil(narration.duration! / 30))

    const letters = (text: string) => text.replace(/\P{L}/gu, '')
    assert.equal(letters(alignment.units.map(({ text }) => text).join('')), letters(road.script))
    const late = await latest(engine.file(video.outputId), alignment.units)
    t.diagnostic(`${video.duration} s, words at most ${Math.round(late)} ms off`)
    assert.ok(late <= 80, `${late} ms`)
  })

/** Kills the back end when the account server has a part of the talk and hasn't answered yet. */
async function loseAnswer(workshop: Workshop, road: Road): Promise<void> {
  const endpoint = '/api/vocaret/transport-binary'
  const uploads = async () => (await workshop.insight()).calls.filter(call => call.endpoint === endpoint)
  let isSet = false
  await killWhen(workshop, road, async () => {
    const seen = await uploads()
    if (!isSet && seen.length === road.unanswered) {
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
  const program = new URL('back-end.ts', import.meta.url).pathname
  const args = ['--import', 'tsx', program, folder, origin, JSON.stringify(wish)]
  const child = spawn(process.execPath, args, { stdio: 'inherit' })
  const ended = event(child, 'exit')
  const stored = () => JSON.parse(readFileSync(`${folder}/Library/media-tasks.json`, 'utf8')).tasks as Task[]
  while (!(await reached(stored()))) {
    assert.equal(child.exitCode, null, 'the back end ended by itself')
    await setTimeout(50)
  }
  child.kill('SIGKILL')
  await ended
}

/** How far the beginnings of phrases are from where they are heard in a video, at most, in ms. */
async function latest(video: string, units: AlignmentUnit[]): Promise<number> {
  const detect = ['-af', 'silencedetect=noise=-35dB:duration=0.12,ametadata=mode=print:file=-', '-f', 'null', '-']
  const printed = await command(ffmpeg, ['-v', 'error', '-i', video, ...detect])
  const heard = [...printed.matchAll(/silence_end=([\d.]+)/g)].map(([, time]) => Number(time) * 1000)
  const phrases = units.filter(({ start }, index) => start - (units[index - 1]?.end ?? 0) >= 150)
  assert.ok(phrases.length >= 3)
  return Math.max(...phrases.map(({ start }) => Math.min(...heard.map(time => Math.abs(time - start)))))
}
