// The back end as a process of its own, and a user who walks the paid road in it: script, speech, talking video,
// composition, saved work. Asked again after a restart, the user goes on as the page would let them.
import { existsSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { setTimeout } from 'node:timers/promises'
import { openBackEnd } from '../../src/desktop/application.ts'
import { isFinal } from '../../src/desktop/publishing/credits/ledger.ts'
import { chargedRecords } from '../../src/desktop/tasks/recovery-rules.ts'
import type { Dialogs } from '../../src/desktop/window/dialogs.ts'
import { persistSavedWork, visibleSavedWork } from '../../src/shared/creation/saved-work.ts'
import type { PublishingOperation } from '../../src/shared/publishing/operations.ts'
import type { PlatformId } from '../../src/shared/publishing/platforms.ts'
import type { Operation, TaskResult, TaskView } from '../../src/shared/tasks/task.ts'
import { createDefaultVisualElements } from '../../src/shared/video/visual-elements.ts'
import { aDraft } from '../../test/platforms/delivery.ts'
import { bringToEnd } from '../../test/publishing/bring-to-end.ts'
import { hostOf } from '../host.ts'
import { PRICES } from '../stand-ins/account/prices.ts'
import { DEMO_USER } from '../stand-ins/account/store.ts'
import { ANSWER } from '../stand-ins/local-models/chat.ts'
import { simulatedMachine } from '../stand-ins/local-models/machine.ts'
import { storedPublishing } from '../stored-state.ts'
import { STEPS, type Step } from './steps.ts'

/** What the user holds between two starts: what the page's draft would say. */
interface Notes {
  presenter?: string
  script?: string
  speechId?: string
  talkId?: string
  planId?: string
  renderId?: string
  workId?: string
  pictureId?: string
  done: Step[]
}

const {
  FAULTS_FOLDER: folder,
  FAULTS_SERVER: server,
  FAULTS_NOTES: file,
  FAULTS_UNTIL: until,
  FAULTS_PLATFORMS: platforms,
  FAULTS_CONTROL: control,
} = process.env as Record<string, string>
const notes: Notes = existsSync(file!) ? JSON.parse(readFileSync(file!, 'utf8')) : { done: [] }
const tell = (event: object) => process.stdout.write(`${JSON.stringify(event)}\n`)
const own = { projectId: 'p', creationId: 'c' }
const platform = (process.env.FAULTS_PLATFORM ?? 'douyin') as PlatformId
/** Talking videos of high quality are made and charged in another way. */
const isHigh = process.env.FAULTS_QUALITY === 'high'

/** What 哔哩哔哩 wants to know of every post. */
const bilibili = { copyright: 'original', partitionId: '1020', source: '', creationStatementId: '-1' } as const

const { FAULTS_MACHINE: described, FAULTS_MODELS: models } = process.env
const played = described && JSON.parse(readFileSync(described, 'utf8'))
const machine = played ? simulatedMachine(played, played.port) : undefined

const backEnd = await openBackEnd({
  folder: folder!,
  server: server!,
  platforms,
  headless: true,
  dialogs: { ask: async () => true } as Partial<Dialogs> as Dialogs,
  url: id => `/media/${encodeURIComponent(id)}`,
  machine,
})
const host = hostOf(backEnd.operations)
const SCRIPT = machine ? ANSWER : '主花一支就够，剩下的交给叶材。' // the small voice knows no other

const needsUser = ({ executing, recoveryPaused, status }: TaskView) =>
  status === 'failed' ||
  status === 'download-lost' ||
  (!executing && (!!recoveryPaused || status === 'unknown' || status === 'interrupted'))
const tasksOf = async (operation: Operation): Promise<TaskView[]> =>
  (await host.taskSnapshot()).tasks.filter(task => task.operation === operation && !task.internal && !task.detached)
const ENDED = ['succeeded', 'failed', 'cancelled', 'planned', 'paused']

/** Background recovery may bring open work to its end. */
async function settle(operation: Operation, rounds = 150): Promise<TaskView | undefined> {
  let quiet = 0
  for (let round = 0; round < rounds; round++) {
    const [task] = await tasksOf(operation)
    if (!task || ENDED.includes(task.status)) return task
    quiet = needsUser(task) ? quiet + 1 : 0
    if (quiet > 6) return task // 1.4 s without anybody working on it
    await setTimeout(200)
  }
  return (await tasksOf(operation))[0]
}

/**
 * Presses the button of a step until there is a result; then what "任务详情" offers: first asking for the old task, then a
 * new call, which costs again.
 */
async function press<R>(
  operation: Operation,
  call: (again: boolean) => Promise<R>,
  anew: (task: TaskView) => Promise<unknown>,
): Promise<R> {
  if (!notes.done.length || (await tasksOf(operation)).length) await settle(operation)
  const said: string[] = []
  const attempt = async <T>(name: string, work: () => Promise<T>): Promise<{ value: T } | undefined> => {
    try {
      return { value: await work() }
    } catch (error) {
      const { message, code, status } = error as Error & { code?: string; status?: number }
      said.push(message)
      tell({ step: operation, tried: name, message, code, status })
      return undefined
    }
  }
  for (let round = 0; round < 6; round++) {
    const done = await attempt('button', () => call(round > 0))
    if (done) return done.value
    if (!backEnd.account.token) await signIn().catch(() => {})
    const task = await settle(operation)
    if (task?.status === 'succeeded') continue
    if (task && round > 0) {
      const resumed = await attempt('resume', () => host.resumeTask(task.id))
      if (resumed?.value && (operation !== 'autopilot-batch' || (await settle(operation, 600))?.status === 'succeeded'))
        return resumed.value as R
      const next = await settle(operation)
      const isOffered = next?.operation !== 'write' || (next as TaskView<'write'>).needsNewCall
      if (next && next.status !== 'succeeded' && round > 1 && isOffered) {
        tell({ step: operation, anew: true, status: next.status })
        const made = await attempt('anew', () => anew(next))
        if (made?.value) return made.value as R
      }
    }
  }
  throw new Error(`no way on: ${[...new Set(said)].join(' | ')}`)
}

/** For work that begins in the background: its task tells how it ended. What is there already isn't ordered again. */
async function orderOnce(operation: Operation, order: () => Promise<unknown>, rounds?: number): Promise<TaskView> {
  const known = (await tasksOf(operation)).find(({ status }) => status === 'succeeded')
  if (known) return known
  await order()
  await setTimeout(200)
  const task = await settle(operation, rounds)
  if (task?.status !== 'succeeded') throw new Error(task?.message || `${operation} ${task?.status}`)
  return task
}

/** A small presenter of the user's own keeps every run short. */
async function importPresenter() {
  const video = process.env.FAULTS_PRESENTER!
  const { character } = (await host.importCharacter(video as never, 'p')) as unknown as { character: { id: string } }
  notes.presenter = character.id
}

/** The pack is there before anything is paid. */
async function prepareModels() {
  await host.localResources({ action: 'directory', root: models })
  await host.localResources({ action: 'install' })
  for (;;) {
    const { bundle, operation } = (await host.localSnapshot()).resources
    if (bundle.enabled) return
    if (!operation) throw new Error(bundle.message)
    await setTimeout(200)
  }
}

async function signIn() {
  await host.accountLogin({ username: DEMO_USER.email, password: DEMO_USER.password, confirm: true } as never)
}

/** Of a publication that has ended; what could not be told at once is told later, after longer and longer pauses. */
function feesToTell(): boolean {
  const { ledger } = storedPublishing(folder!)
  return Object.values(ledger?.items ?? {}).some(item => !isFinal(item) && item.status !== 'released')
}

const look = () => ({
  ...own,
  mainId: notes.talkId!,
  subtitlePreset: 'clean',
  ...(process.env.FAULTS_ARTWORK
    ? { style: 'elements' as const, visualElements: createDefaultVisualElements() }
    : { style: 'highlight' as const }),
  soundMode: 'off',
  soundVolume: 50,
  materials: [],
  disabledEffects: [],
})
/** The user looks into the list of posts on the platform. */
const isPosted = async () => {
  const { posts } = (await (await fetch(control!)).json()) as { posts: object[] }
  return posts.length > 0
}
const first = JSON.stringify({ projects: [{ id: 'p', name: '工程', created_at: 1 }], works: [] })
const steps: Record<Step, () => Promise<void>> = {
  async 'sign-in'() {
    await signIn()
    if (machine) await prepareModels()
    await host.resources(first)
    await importPresenter()
  },
  async write() {
    const request = {
      ...own,
      direction: '介绍一家花店',
      templateId: 'free',
      duration: 15,
      tone: 'natural',
      fresh: false,
    }
    const again = (task: TaskView) => host.write({ ...request, fresh: true, retryOf: task.id } as never)
    let text = ''
    ;({ text } = await press<{ text: string }>('write', () => host.write(request as never), again))
    notes.script = text
  },
  async speech() {
    const { characters } = await host.resources(first)
    const request = {
      ...own,
      text: SCRIPT,
      voiceId: characters[0]!.voiceId,
      segmentation: 'semantic-v1',
      emotionPolicy: 'semantic',
      pronunciationVersion: 1,
      ...(isHigh && { segmentBudget: 'high-talk-v1' as const }),
    } as const
    const { id } = await press(
      'speech',
      again => host.speech({ ...request, retryAnalysis: again }),
      ({ payload }) => host.speech({ ...(payload as object), fresh: true } as never),
    )
    notes.speechId = id
  },
  async talk() {
    const of = { ...own, speechId: notes.speechId! }
    const format = isHigh
      ? {
          quality: 'high',
          resolution: '768p',
          configVersion: 1,
          priceVersion: PRICES.version,
          planFingerprint: (await host.talkPlan(of as never)).fingerprint,
        }
      : { quality: 'standard', resolution: '720p', aspectRatio: 'source' }
    const request = { ...of, ...format, characterId: notes.presenter! }
    const { id } = await press(
      'talk',
      async again => {
        if (again) await importPresenter() // that is what the user is told to do when its file is lost
        return host.talk(request as never)
      },
      ({ payload }) => host.talk({ ...(payload as object), fresh: true } as never),
    )
    notes.talkId = id
  },
  async plan() {
    const { id } = await press<TaskResult>(
      'render',
      () => host.preparePackaging(look() as never),
      ({ id }) => host.retryPlanning(id),
    )
    notes.planId = id
  },
  async render() {
    const { id } = await press<TaskResult>(
      'render',
      () => host.render({ ...look(), planId: notes.planId! } as never),
      ({ id }) => host.retryPlanning(id),
    )
    notes.renderId = id
  },
  async save() {
    const video = await host.finalizePackaging({ ...own, planId: notes.renderId! })
    const { frontendState } = (await host.resources(first)) as unknown as { frontendState: { works: never[] } }
    const record = { id: video.id, ...own, title: '花', status: 'success', outputId: video.outputId }
    const state = { ...frontendState, works: frontendState.works as (typeof record)[] }
    await persistSavedWork({
      state,
      record,
      persist: () => host.saveState(JSON.stringify(state)),
      project: async id => (await host.publishingSnapshot(id)) as never,
    })
    notes.workId = video.id
  },
  async analyse() {
    const mine = () =>
      backEnd.engine.state.materials.find(({ kind, projectId }) => kind === '视频' && projectId === 'p')
    for (let round = 0; round < 8; round++) {
      if (!backEnd.account.token) await signIn().catch(() => {})
      try {
        if (!mine()) await host.importMaterials('p', 'video', [process.env.FAULTS_PRESENTER!] as never)
        else if (mine()!.analysisStatus === 'failed') await host.analyzeMaterial(mine()!.id)
      } catch (error) {
        tell({ step: 'analyse', message: (error as Error).message })
      }
      for (let n = 0; n < 100 && ['pending', 'running'].includes(mine()?.analysisStatus ?? ''); n++)
        await setTimeout(200)
      if (mine()?.analysisStatus === 'success') return
      tell({ step: 'analyse', status: mine()?.analysisStatus, message: mine()?.analysisError })
    }
    throw new Error('never analysed')
  },
  async suggest() {
    const order = () =>
      orderOnce('avatar-profile', () =>
        host.avatarSuggest({ projectId: 'p', priceVersion: PRICES.version, configVersion: 1 } as never),
      )
    await press('avatar-profile', order, order)
  },
  async words() {
    const isListed = async () => !!visibleSavedWork(await host.publishingSnapshot('p'), { id: notes.workId! })
    for (let round = 0; round < 600 && !(await isListed().catch(() => false)); round++) await setTimeout(200)
    for (let round = 0; round < 6; round++)
      try {
        if (!backEnd.account.token) await signIn().catch(() => {})
        await host.publishingCall('generatePublishDraft', [notes.workId!, null, { overwriteManual: true }])
        return
      } catch (error) {
        tell({ step: 'words', message: (error as Error).message })
        await setTimeout(300)
      }
    throw new Error('no words')
  },
  async platform() {
    await host.publishingCall('addPlatformAccount', [platform])
    await fetch(`${control}/scan`, { method: 'POST', body: JSON.stringify({ platform, uid: '1001' }) })
    for (let round = 0; round < 150; round++) {
      if ((await host.publishingSnapshot('p')).platformAccounts.length) return
      await setTimeout(200)
    }
    throw new Error('no account on the platform')
  },
  async publish() {
    const publishing = {
      call: (name: PublishingOperation, args: unknown[]) => host.publishingCall(name, args as never),
      async snapshot(projectId: string) {
        // A session that was lost shows nothing. What is on its way ends before there can be another.
        for (let tries = 0; !backEnd.account.token && tries < 60; tries++)
          await signIn().catch(error => {
            tell({ step: 'publish', signIn: error.message })
            return setTimeout(500)
          })
        return host.publishingSnapshot(projectId)
      },
    }
    for (let round = 0; round < 6; round++)
      try {
        if (!backEnd.account.token) await signIn().catch(() => {})
        const { platformAccounts, publishQueue } = await host.publishingSnapshot('p')
        const entry = {
          workId: notes.workId!,
          draft: aDraft({ accountIds: [platformAccounts[0]!.id], tags: ['咖啡'] }, { bilibili }),
        }
        const price = { billingQuote: { unitPrice: 2, priceVersion: 1 } }
        if (!publishQueue.deliveries.length) await host.publishingCall('publishBatch', [[entry], price])
        await bringToEnd(publishing, isPosted, { patience: 90_000, pause: 300 })
        return
      } catch (error) {
        tell({ step: 'publish', message: (error as Error).message })
        await setTimeout(500)
      }
    throw new Error('never published')
  },
  async music() {
    const wish = { name: '晨光', prompt: '轻快的钢琴', duration: 30 }
    const order = () => orderOnce('music', () => host.generateMusic('p', wish as never))
    await press('music', order, order)
  },
  async picture() {
    const wish = {
      projectId: 'p',
      name: '小岚',
      description: '短发，白衬衫',
      ratio: '9:16',
      priceVersion: PRICES.version,
    }
    const order = () => orderOnce('avatar-image', () => host.avatarImage(wish as never))
    notes.pictureId = (await press('avatar-image', order, order)).id
  },
  async person() {
    const look = { resolution: '768P', ratio: '9:16', handMotion: 'LOW', narration: '大家好，我是小岚。' }
    const terms = { configVersion: 1, priceVersion: PRICES.version }
    const wish = { projectId: 'p', name: '小岚', imageTaskId: notes.pictureId, duration: 5, ...look, ...terms }
    const order = () => orderOnce('avatar-video', () => host.avatarVideo(wish as never))
    await press('avatar-video', order, order)
  },
  async batch() {
    const { characters } = await host.resources(first)
    const wish = {
      batchId: `batch-${'0'.repeat(16)}`,
      projectId: 'p',
      creationIds: [`creation-${'0'.repeat(16)}`],
      characterId: notes.presenter!,
      voiceId: characters[0]!.voiceId,
      direction: '介绍一家花店',
      duration: 15,
      quality: 'standard',
      resolution: '720p',
      materials: [],
    }
    const order = () =>
      orderOnce(
        'autopilot-batch',
        async () => {
          const [known] = await tasksOf('autopilot-batch')
          if (known) await host.autopilotBatchControl({ id: known.id, action: 'resume' })
          else await host.autopilotBatch(wish as never)
        },
        600,
      )
    await press('autopilot-batch', order, order)
  },
}

try {
  for (let tries = 0; tries < 4; tries++) {
    const failed = await host.account().then(
      () => '',
      (error: Error) => error.message,
    )
    if (failed) tell({ step: 'account', message: failed })
    if (notes.done.length && !backEnd.account.token) await signIn().catch(() => {})
    if (!failed) break
  }
  await host.resources(first)
  await host.activateRecovery()
  for (const step of STEPS) {
    if (!notes.done.includes(step)) {
      const started = Date.now()
      await steps[step]()
      notes.done.push(step)
      writeFileSync(`${file}.next`, JSON.stringify(notes))
      renameSync(`${file}.next`, file!) // whole, whenever this process is killed
      tell({ done: step, ms: Date.now() - started })
    }
    if (step === until) break
  }
  // Charges that are still open are settled in the background, where one that failed is tried again after a minute.
  const open = async () =>
    chargedRecords(backEnd.engine.state).filter(
      ({ billing, localBilling }) => billing?.pending || localBilling?.phase === 'completing',
    )
  for (let round = 0; round < 450 && (await open()).length; round++) await setTimeout(200)
  const unsettled = (await open()).map(({ operation, billing }) => `${operation}: ${billing?.message ?? ''}`)
  for (let round = 0; round < 500 && feesToTell(); round++) {
    if (!backEnd.account.token) await signIn().catch(() => {})
    await host.publishingSnapshot('p').catch(() => {})
    await setTimeout(200)
  }
  tell({ finished: true, unsettled })
} catch (error) {
  tell({ failed: (error as Error).message, stack: (error as Error).stack?.split('\n').slice(1, 4).join(' ') })
}
await backEnd.close()
process.exit()
