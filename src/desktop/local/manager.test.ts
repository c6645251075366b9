/*
 * These tests drive the real local manager, with engine, task kinds and account from a workshop,
 * while the machine, the runtime and the pack are played by plain objects. All of them go through
 * open(), whose played object is shared state in both directions: a test sets the card, the
 * readiness or the next worker endings there, and reads back how often workers ran or the device
 * was looked at. A typical test arranges a failure, calls speech, write or resume, and then
 * compares task statuses, worker runs and the debits in the ledger. The counters run on through a
 * whole test, so each expected number includes the steps before it.
 */
import assert from 'node:assert/strict'
import { createHash } from 'node:crypto'
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import test from 'node:test'
import { openWorkshop } from '../../../dev/stand-ins/account/workshop.ts'
import { tone } from '../../../test/narration/fake-models.ts'
import type { BillingCapability } from '../../shared/account/billing.ts'
import type { Task } from '../../shared/tasks/task.ts'
import { align } from '../narration/alignment/align.ts'
import { narrationKinds } from '../narration/kinds.ts'
import { speech } from '../narration/speech/speech.ts'
import { write, writeKind } from '../narration/write.ts'
import type { Engine } from '../tasks/engine.ts'
import { resume } from '../tasks/execution.ts'
import { TaskRecovery } from '../tasks/task-recovery.ts'
import { engineError } from './local-failure.ts'
import { LocalManager } from './manager.ts'
import type { AsrJobRequest, Pack, PackReadiness, Runtime, System, TtsJobRequest, WorkerAnswer } from './types.ts'
import { markOf } from './workers/mark.ts'

const TEXT = '大家好，今天散步。'
/**
 * The factor shows in the first test: the worker writes tone(2), and 2 × 1.2 gives a duration of
 * about 2.4, compared as 24 tenths.
 */
const WISH = { text: TEXT, voiceId: 'qingliang', projectId: 'p', durationFactor: 1.2 }
/**
 * What the played system prints when it is looked at. With it the device counts as supported; the
 * weaker card that a later test puts in makes it unsupported.
 */
const CARD = 'NVIDIA GeForce RTX 3060, 12288, 11000, 555.10'

/** A worker's file with its mark. */
function make(requestFile: string, kind: string, file: string, bytes: Buffer | string): void {
  // The file comes before its mark, since a mark vouches for bytes that are already there.
  writeFileSync(file, bytes)
  const sha = (of: Buffer | string) => createHash('sha256').update(of).digest('hex')
  const mark = { version: 1, kind, file, bytes: Buffer.byteLength(bytes), sha256: sha(bytes) }
  // The hash is taken of the request as it lies on disk, so the job must have written its request
  // first; otherwise the read throws.
  writeFileSync(markOf(requestFile), JSON.stringify({ ...mark, request_hash: sha(readFileSync(requestFile)) }))
}

/** A suitable machine whose pack and engines the test plays. */
async function open(t: test.TestContext, machine: Partial<System> = {}) {
  const workshop = await openWorkshop(t, { ...narrationKinds, write: writeKind })
  // Both the controls and the counters of the test. The played parts read it at each call, so a
  // change in the middle of a test works at once, also for a second manager made with use().
  const played = {
    card: CARD,
    looks: 0,
    readiness: 'ready' as PackReadiness,
    begun: 0,
    rechecked: 0,
    lips: false,
    isBroken: false,
    /** How the next workers end; afterwards they do their work. */
    ends: [] as (WorkerAnswer | (() => void))[],
    works: 0,
  }
  const system: System = {
    platform: 'win32',
    arch: 'x64',
    memory: 32 * 2 ** 30,
    simulated: true,
    fetch: undefined as never,
    // Any command gets the card as its answer. One look at the device adds one here, which is how
    // the tests prove that nothing is measured twice.
    async run() {
      played.looks++
      return { stdout: played.card }
    },
    ...machine,
  }
  const runtime: Runtime = {
    server: { baseUrl: 'http://127.0.0.1:1/v1', apiKey: '' },
    // The language model never starts. The code begins with LOCAL_, so engineError keeps it
    // instead of judging the empty log, and its byEngine mark makes the manager recheck the pack.
    run: async (kind, work) => {
      if (kind === 'qwen') throw engineError('', 'LOCAL_PORT_TAKEN')
      return work(new AbortController().signal)
    },
    async work(kind, file) {
      played.works++
      // Endings are used up in order. A function stands for a crash and throws from here; an
      // answer is returned without any file being written; with none left the worker does its
      // work.
      const end = played.ends.shift()
      if (typeof end === 'function') end()
      else if (end) return end
      const request = JSON.parse(readFileSync(file, 'utf8')) as TtsJobRequest & AsrJobRequest
      // Seconds, without punctuation, as recognised speech. The first test expects them back on
      // the original text in whole milliseconds: 0.2 becomes 200 and 1.9996 is rounded to 2000.
      const cues = [{ start: 0.2, end: 1.9996, text: '大家好今天散步' }]
      if (kind === 'tts') make(file, kind, request.output, tone(2))
      else make(file, kind, request.workerOutput, JSON.stringify({ cues }))
      return { outcome: 'done' }
    },
    // Capital Latin letters stand for what the voice can't say. 'Wi-Fi 时代' is refused because of
    // its W, while the Chinese texts pass.
    speakable(text) {
      if (/[A-Z]/.test(text)) throw new Error('这段文案里有读不出的文字')
      return text
    },
    check: async () => {},
    stop: async () => {},
    releaseWhenIdle: async () => {},
    close() {},
  }
  const able: BillingCapability[] = ['SCRIPT', 'SPEECH', 'ASR']
  // Only a part of a pack: it has no pause, repair or setRoot, so resource actions that reach
  // those can't be played with it.
  const pack = {
    readiness: () => played.readiness,
    capabilities: () => new Set([...able, ...(played.lips ? (['TALK_720', 'TALK_1080'] as const) : [])]),
    // Recognition has no entry, so its jobs are charged under the fallback name 'local'.
    models: () => ({ tts: { name: 'voice', folder: '', files: [] }, qwen: { name: 'chat', folder: '', files: [] } }),
    snapshot: () => ({ root: workshop.folder, operation: null, bundle: {} }),
    prepare: () => void played.begun++,
    // Only a doubted recheck of a broken pack changes the readiness. An ordinary one is counted
    // and leaves it as it was, so a test has to set 'ready' again by hand.
    recheck({ doubted = false } = {}) {
      played.rechecked++
      if (doubted && played.isBroken) played.readiness = 'unusable'
    },
    close: async () => {},
  } as unknown as Pack
  const catalogue = {
    version: '1',
    store: '',
    packages: [],
    // A getter, because the manager reads the resources anew each time it asks whether there is a
    // model for lips.
    get resources() {
      return played.lips ? [{ kind: 'talk' } as never] : []
    },
  }
  // Gives an engine its own manager. Called again for a reopened engine it stands for a restart:
  // the manager's memory is new, while played goes on counting.
  const use = (engine: Engine) => {
    const options = { system, catalogue, context: 16_384, logs: join(workshop.folder, 'logs') }
    const manager = new LocalManager(engine, workshop.account, { ...options, parts: () => ({ runtime, pack }) })
    engine.localManager = manager
    return manager
  }
  const manager = use(workshop.engine)
  // Until the first look is over, routeFor throws for whatever could run here.
  await manager.prepareRouting()
  const debits = async () =>
    (await workshop.insight()).ledger.filter(({ kind }) => kind === 'TASK_DEBIT').map(({ delta }) => delta)
  return { ...workshop, played, manager, use, debits }
}

// Speaking and timing take one worker run and one debit each. The same wish once more is answered
// from what exists, so the count stays at 2.
test('a narration is spoken and timed on this machine, at the prices of the cloud', async t => {
  const { engine, debits, played, insight } = await open(t)
  const spoken = await speech(engine, WISH)
  assert.deepEqual([Math.round(spoken.duration! * 10), played.works], [24, 1])
  const { units } = await align(engine, spoken.id, TEXT)
  assert.deepEqual(units, [{ text: TEXT, start: 200, end: 2000 }])
  assert.deepEqual((await debits()).length, 2)
  assert.ok((await insight()).calls.every(({ endpoint }) => !endpoint.endsWith('/transport')))
  await speech(engine, WISH)
  assert.equal(played.works, 2)

  // 14 characters eight times make 112, which take two worker runs: the count goes from 2 to 4,
  // and the last operation lists two requests.
  const text = '走了很远的路，看见了许多花。'.repeat(8)
  await speech(engine, { ...WISH, durationFactor: 1, text, segmentation: 'semantic-v1' })
  const { requests } = Object.values((await insight()).operations).at(-1)!
  assert.deepEqual([requests.length, played.works], [2, 4], 'each run of the model is told')
})

// The route is chosen before any worker is asked, so the text that can't be spoken here leaves no
// run behind, just one debit for the cloud.
test('a text with words that the voice here does not know is spoken in the cloud', async t => {
  const { engine, played, debits } = await open(t)
  const { duration } = await speech(engine, { ...WISH, text: 'Wi-Fi 时代' })
  assert.ok(duration)
  assert.deepEqual(
    [played.works, engine.state.tasks[0]!.payload.executionMode, (await debits()).length],
    [0, 'cloud', 1],
  )
})

// The two endings differ in what they leave. 'again' makes the task unknown, and resuming runs the
// same task a second time for one debit. 'impossible' makes it failed, and the next press starts a
// new task: three tasks in the end, but two debits.
test('a machine in the way is tried again; what cannot be done costs nothing and leaves room for another try', async t => {
  const { engine, played, debits } = await open(t)
  played.ends = [{ outcome: 'again', reason: '可用显存不足', log: '' }]
  await assert.rejects(speech(engine, WISH), { message: '可用显存不足' })
  const [task] = engine.state.tasks
  assert.deepEqual([task!.status, task!.message], ['unknown', '可用显存不足'])
  await resume(engine, task!.id, { retryUnsubmitted: true })
  assert.deepEqual([task!.status, played.works, (await debits()).length], ['succeeded', 2, 1])

  played.ends = [{ outcome: 'impossible', reason: '参考音频里没有人声', log: '' }]
  const other = { ...WISH, text: '再见。' }
  await assert.rejects(speech(engine, other), { message: '参考音频里没有人声' })
  assert.equal(engine.state.tasks[0]!.status, 'failed')
  await speech(engine, other)
  assert.deepEqual([engine.state.tasks.length, (await debits()).length], [3, 2])
})

test('a result is adopted after a crash; one without its mark is only made anew at the user’s word', async t => {
  const { engine, played, debits, reopen, use } = await open(t)
  const crash = () => {
    throw new Error('连接中断')
  }
  played.ends = [crash]
  await assert.rejects(speech(engine, WISH))
  const [task] = engine.state.tasks
  const folder = join(engine.root, 'local-jobs', task!.id)
  // The worker's finished file, marked, as if it had gone on after the connection broke. The
  // reopened engine finds it before it would start a worker, so there is still one run.
  make(join(folder, 'request.json'), 'tts', join(folder, 'speech.raw.wav'), tone(2))
  const later = reopen()
  use(later)
  await speech(later, WISH)
  assert.deepEqual([played.works, (await debits()).length], [1, 1])

  const other = { ...WISH, text: '再见。' }
  played.ends = [crash]
  await assert.rejects(speech(later, other))
  // Tasks stand newest first, so this is the one that has just failed.
  const half = later.state.tasks[0]!
  // No mark goes with it, so the job can't tell whether the file is whole. Plain speech is refused
  // without a run; only the explicit retry puts the file aside and brings the count to 3.
  writeFileSync(join(later.root, 'local-jobs', half.id, 'speech.raw.wav'), 'half')
  await assert.rejects(speech(later, other), { message: /^本地结果尚未完整确认/ })
  assert.equal(played.works, 2)
  await resume(later, half.id, { retryUnsubmitted: true })
  assert.deepEqual([played.works, half.status, (await debits()).length], [3, 'succeeded', 2])
})

test('where work runs follows the device, its pack and the account', async t => {
  const { manager, played, engine, control, account } = await open(t)
  const mode = (operation: string, payload = {}) => manager.routeFor(operation, payload, undefined).executionMode
  assert.deepEqual([mode('speech'), mode('talk'), mode('music')], ['local', 'cloud', 'cloud'])
  assert.equal(manager.standardTalk().available, true, 'without a model for lips the cloud makes them')

  played.lips = true
  assert.deepEqual([mode('talk'), mode('talk', { resolution: '2k' })], ['cloud', 'cloud'], 'as the account has it')
  await control('edition', { edition: 'LOCAL' })
  await account.refresh()
  assert.equal(mode('talk'), 'local')
  // The whole carries no route of its own and counts as cloud work. Its part follows it there,
  // although a talk by itself would run here at this point.
  const whole = { task: { id: 'whole', operation: 'talk', payload: {} } } as never
  assert.equal(manager.routeFor('talk', { segmentOf: 'whole' }, whole).executionMode, 'cloud')

  played.readiness = 'needed'
  await assert.rejects(manager.assertGenerationReady(), { code: 'LOCAL_RESOURCES_NOT_READY' })
  // A pack that is still needed stops generation, while an unusable one doesn't: work then goes to
  // the cloud instead of waiting for a repair.
  played.readiness = 'unusable'
  await manager.assertGenerationReady()
  assert.deepEqual([mode('speech'), mode('talk'), manager.standardTalk().available], ['cloud', 'cloud', true])

  const { looks } = played
  played.card = 'NVIDIA GeForce GTX 1050, 4096, 4000, 555.10'
  await Promise.all([manager.snapshot(), manager.prepareRouting()])
  assert.equal(played.looks, looks, 'the device is measured once')
  await manager.resourceAction({ action: 'check' })
  assert.deepEqual([played.looks, manager.routingSnapshot().hardwareState], [looks + 1, 'unsupported'])
  // A new talk is refused on the unsupported card, but one that already has a remote id may go on.
  await assert.rejects(manager.assertStandardTalk(undefined, undefined), { code: 'TALK_HIGH_QUALITY_REQUIRED' })
  await manager.assertStandardTalk({ id: 't', remoteId: 'job' } as Task, undefined)
  await assert.rejects(manager.resourceAction({ action: 'install' }), { message: '当前设备不支持创作资源安装' })
  assert.equal(engine.localManager.jobs.size, 0)
})

test('whatever breaks here, the next press is answered by the cloud, and paid once', async t => {
  const { engine, played, debits, manager } = await open(t)
  played.isBroken = true
  played.ends = [{ outcome: 'again', reason: '显卡驱动已变化', log: '' }]
  await assert.rejects(speech(engine, WISH), { message: '显卡驱动已变化' })
  const [task] = engine.state.tasks
  // Recovery runs by itself and not at the user's wish, so it must neither start the worker again
  // nor make a second task.
  await Promise.all(new TaskRecovery(engine).tick())
  assert.deepEqual([engine.state.tasks.length, played.works], [1, 1], 'nobody has asked for another')
  await speech(engine, WISH)
  const seen = ({ status, payload }: Task) => `${status} ${payload.executionMode}`
  assert.deepEqual(engine.state.tasks.map(seen), ['succeeded cloud', 'failed local'])
  // Its successor has already been made in the cloud, so resuming the failed task adds no task, no
  // run and no debit.
  await resume(engine, task!.id, { retryUnsubmitted: true })
  assert.deepEqual([engine.state.tasks.length, played.works, (await debits()).length], [2, 1, 1])

  played.readiness = 'ready'
  // This ending waits for the speech below: writing fails in runtime.run, before any worker could
  // take it.
  played.ends = [{ outcome: 'again', reason: '显卡驱动已变化', log: '' }]
  const spoken = { ...WISH, creationId: 'c', segmentation: 'semantic-v1' } as const
  await assert.rejects(write(engine, { direction: '早起', projectId: 'p', creationId: 'c' }))
  played.readiness = 'ready'
  await assert.rejects(speech(engine, spoken), { message: '显卡驱动已变化' })
  await speech(engine, { ...spoken, emotionPolicy: 'semantic' }) // only the cloud's voices have moods
  const whole = engine.state.tasks.filter(({ payload }) => payload.creationId && !payload.segmentOf)
  assert.deepEqual(whole.map(seen), ['succeeded cloud', 'failed local', 'failed local'])

  played.readiness = 'ready'
  const wish = { direction: '散步', projectId: 'p' }
  await assert.rejects(write(engine, wish), { code: 'LOCAL_PORT_TAKEN' })
  assert.ok((await write(engine, wish)).text)
  // One debit for each wish that succeeded, all three in the cloud; the failed local tries cost
  // nothing.
  assert.equal((await debits()).length, 3)

  const { rechecked } = played
  await manager.resourceAction({ action: 'check' })
  assert.equal(played.rechecked, rechecked + 2, 'because it is unusable, and because the user wants it')
})

// The failed job throws its old message when work is unasked, so message and count stay the same
// through all rounds. The user's own call gets past that check.
test('a worker that failed runs again only when the user wants it', async t => {
  const { engine, played } = await open(t)
  played.ends = [{ outcome: 'again', reason: '可用显存不足', log: '' }]
  await assert.rejects(speech(engine, WISH))
  const recovery = new TaskRecovery(engine)
  for (let round = 0; round < 3; round++) {
    // Emptied before each round, so that nothing kept there from an earlier round can be the
    // reason why no worker runs.
    recovery.retries.clear()
    await Promise.all(recovery.tick())
  }
  assert.deepEqual([engine.state.tasks[0]!.message, played.works], ['可用显存不足', 1])
  await speech(engine, WISH)
  assert.equal(played.works, 2)
})
