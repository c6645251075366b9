import type { CreatorHost } from '../../src/page/host/bridge.ts'
import type { CharacterView, FrontendState } from '../../src/page/state/types.ts'
import type { AccountSnapshot, RechargeOrder } from '../../src/shared/account/account.ts'
import type { HostFailure, PaymentOrder, ProgressEvent, WindowState } from '../../src/shared/contract.ts'
import { changed } from '../../src/shared/document-changes.ts'
import type { FaceDetection } from '../../src/shared/library/catalog.ts'
import { mediaFrame } from '../../src/shared/narration/talk-format.ts'
import type { PublishingOperation } from '../../src/shared/publishing/operations.ts'
import type { Operation, TaskResult, TaskView } from '../../src/shared/tasks/task.ts'
import { motionIsGenerated } from '../../src/shared/video/generated-motion.ts'
import type { RenderConfig } from '../../src/shared/video/render-config.ts'
import type { SubtitleCue } from '../../src/shared/video/subtitle-types.ts'
import { demoData, device } from './demo-data.ts'
import { character, FRAME, material, outcome, planOf, secondsOf, stepsOf, task } from './demo-work.ts'
import { fakePublishing } from './fake-publishing.ts'

// Stands in for the back end, so that the whole page runs in any browser and in tests: it keeps what is saved, takes
// its time, tells of progress, and fails on request.

/** How the next call of an operation goes, instead of at once and well. */
export interface Turn {
  delay?: number
  refuse?: Partial<HostFailure>
  /** It is done, and the answer never comes. */
  lost?: boolean
  /** The answer waits for `release`. */
  hold?: boolean
  /** Paid work whose end nobody knows: the task becomes "unknown" and can be asked for with `resumeTask`. */
  open?: boolean
  /** Paid work that fails on the way, with this message. */
  fail?: string
  /** The call of paid work fails, and the work goes on at its `release`. */
  breaks?: boolean
}

interface Edits {
  kind?: string
  title?: string
  cues?: SubtitleCue[]
}

type Name =
  | keyof { [N in keyof CreatorHost as CreatorHost[N] extends (...args: never[]) => Promise<unknown> ? N : never]: 1 }
  | PublishingOperation

export interface FakeOptions {
  /** Milliseconds between two steps of long work. */
  pace?: number
}

export function fakeHost({ pace = 0 }: FakeOptions = {}) {
  const { account: signedIn, resources } = demoData()
  let account = signedIn
  let closingFails = false
  const local = device()
  const calls: { name: string; args: unknown[] }[] = []
  const turns = new Map<string, (Turn & { released?: Promise<void> })[]>()
  const standing = new Map<string, Turn & { released?: undefined }>()
  const held = new Map<string, () => void>()
  const listeners = {
    progress: new Set<(event: ProgressEvent) => void>(),
    account: new Set<(account: AccountSnapshot) => void>(),
    window: new Set<(state: WindowState) => void>(),
  }
  const pause = (time: number) => new Promise(resolve => setTimeout(resolve, time))
  const copy = <T>(value: T): T => structuredClone(value)

  function subscribe<T>(to: Set<(value: T) => void>) {
    return (listener: (value: T) => void) => {
      to.add(listener)
      return () => void to.delete(listener)
    }
  }
  function push<T>(to: Set<(value: T) => void>, value: T) {
    for (const listener of to) listener(copy(value))
  }
  /** The page may hear of it only when it asks. */
  const setAccount = (next: AccountSnapshot, tell = true) => {
    account = next
    if (tell) push(listeners.account, account)
    return account
  }

  const notify = (changed: TaskView, fields: Partial<TaskView>) => {
    Object.assign(changed, fields, { updatedAt: Date.now(), eventSequence: (changed.eventSequence ?? 0) + 1 })
    push(listeners.progress, changed)
  }
  const scriptOf = ({ payload }: TaskView): string => {
    const { text, mainId, speechId } = payload as { text?: string; mainId?: string; speechId?: string }
    const source = resources.tasks.find(({ id }) => id === (speechId ?? mainId))
    return text ?? (source ? scriptOf(source) : '')
  }
  const presenterOf = ({ payload }: TaskView): CharacterView | undefined => {
    const { characterId, mainId } = payload
    return characterId
      ? resources.characters.find(({ id }) => id === characterId)
      : mainId
        ? presenterOf(find(mainId))
        : undefined
  }
  const resultOf = (done: TaskView): TaskResult => ({
    id: done.id,
    subtitleMode: done.payload.subtitleMode ?? 'burned',
    outputId: done.outputId,
    url: done.url,
    outputFrame: done.payload.outputFrame,
    ...(done.operation === 'render' && { plan: done.plan, quality: done.quality }),
    warnings: done.warnings ?? [],
    artifacts: done.artifacts,
    ...done.media,
  })

  /** Paid work in its steps. */
  async function run(work: TaskView, turn: Turn = {}, ending: Partial<TaskView> = {}): Promise<TaskResult> {
    const known = { estimate: { low: 110, high: 160, samples: 12 }, remoteId: turn.open ? undefined : `job-${work.id}` }
    for (const step of stepsOf(work)) {
      notify(work, { status: 'running', executing: true, attentionRequired: false, ...known, ...step })
      await pause(pace)
    }
    if (turn.fail) {
      notify(work, { status: 'failed', executing: false, message: turn.fail })
      throw new Error(turn.fail)
    }
    const message = '连接中断，任务结果待核对'
    if (turn.open) {
      notify(work, { status: 'unknown', executing: false, attentionRequired: true, message })
      throw new Error(message)
    }
    if (turn.breaks) {
      notify(work, { status: 'unknown', executing: true, message })
      new Promise<void>(resolve => held.set(work.operation, resolve)).then(() => run(work))
      throw new Error(message)
    }
    notify(work, {
      ...outcome(work, scriptOf(work), presenterOf(work)),
      message: '',
      executing: false,
      ...ending,
    } as Partial<TaskView>)
    return resultOf(work)
  }
  const start = (operation: Operation, payload: object) => {
    const form = operation === 'render' ? { compositionVersion: 15, subtitleMode: 'overlay' } : {}
    const work = task(operation, { ...form, ...payload })
    const presenter = presenterOf(work)
    work.payload.outputFrame ??= presenter ? mediaFrame(presenter) : FRAME
    resources.tasks.unshift(work)
    return work
  }
  const begin =
    (operation: Operation, ending?: Partial<TaskView>) =>
    (payload: object, turn?: Turn): Promise<TaskResult> =>
      run(start(operation, payload), turn, ending)
  /** Answers at once; the work tells how far it is. */
  const making = (operation: Operation) => (payload: object, turn?: Turn) => {
    const work = Object.assign(start(operation, payload), { billingOwner: account.user?.id })
    run(work, turn).catch(() => {})
    return work
  }
  const planned = begin('render', { status: 'planned', url: undefined, outputId: undefined })
  const find = (id: string) => resources.tasks.find(candidate => candidate.id === id)!
  /** Another video from the plan of an earlier one. */
  const again =
    (subtitleMode: string) =>
    ({ planId, edits, ...owner }: { planId: string; edits?: Edits; planningRetryOf?: string }, turn?: Turn) => {
      const { plan, payload } = find(planId) as TaskView<'render'>
      const { kind, cues, title } = edits ?? {}
      const changes = kind === 'subtitles' ? { subtitleCues: cues, subtitleEdited: true } : title ? { title } : {}
      return run(
        start('render', { ...payload, ...owner, subtitleMode }),
        turn,
        plan && { plan: { ...plan, ...changes } },
      )
    }
  const batchOf = (batch: TaskView): TaskView => {
    const { creationIds } = batch.payload as { creationIds?: string[] }
    const total = creationIds?.length ?? 0
    return Object.assign(batch, { counts: { total, completed: 0, failed: 0, pending: total } })
  }

  const orders: Record<string, RechargeOrder> = {}
  const publishing = fakePublishing(() => resources.frontendState?.works ?? [])
  const operations: Record<string, (...args: never[]) => unknown> = {
    account: () => account,
    knownAccount: () => account,
    accountLogin: ({ username, password }: { username: string; password: string }) => {
      if (password === 'wrong')
        throw { code: 'INVALID_CREDENTIALS', message: '邮箱或密码有误，请重新输入', status: 401 }
      return setAccount({ ...signedIn, user: { ...signedIn.user!, username } })
    },
    accountLogout: () => setAccount({ ...account, loggedIn: false, user: null, balance: null }),
    accountNickname: (nickname: string) => setAccount({ ...account, user: { ...account.user!, nickname } }),
    accountHistory: () => ({ items: [], total: 0 }),
    paymentConfig: () => {
      const packs = [
        { id: 'small', amount_cents: 1000, credits: 1000 },
        { id: 'large', amount_cents: 10_000, credits: 10_800, bonus_credits: 800 },
      ]
      return { alipay: { enabled: false, packs }, wechat: { enabled: true, packs } }
    },
    paymentCreate: ({ request_key: id, amount_cents }: PaymentOrder) => {
      const order = { status: 'PENDING' as const, amount_cents, credits: 1000, expires_at: Date.now() + 300_000 }
      return (orders[id] ??= { id, ...order, qr_image: 'data:image/svg+xml;base64,PHN2Zy8+' })
    },
    paymentStatus: ({ id }: { id: string }) => orders[id],
    appInfo: () => ({
      name: '岚音',
      version: '0.0.0',
      dataDirectory: '/岚音口播/Library',
      supportEmail: 'support@lanyin.example',
      paymentGateway: 'https://payments.example',
    }),
    windowState: () => ({ maximized: false, fullscreen: false }),
    windowAction: () => ({ maximized: false, fullscreen: false }),
    activateRecovery: () => true,

    firstList(projectId = 'spring') {
      const { frontendState, tasks, characters } = resources
      return frontendState && { projectId, frontendState, tasks, characters }
    },
    resources: (firstState?: string) => {
      if (firstState) resources.frontendState ??= JSON.parse(firstState)
      return resources
    },
    creationsShowing: () => [resources.frontendState!.creations![0]!.id],
    saveState: (changes: string) => {
      resources.frontendState = changed(resources.frontendState!, JSON.parse(changes))
      return true
    },
    deleteLocal: ({ kind, id, frontendState }: { kind: string; id: string; frontendState: string }) => {
      const state: FrontendState = JSON.parse(frontendState)
      const others = <T extends { id: string }>(list: T[]) => list.filter(entry => entry.id !== id)
      if (kind === 'project') state.projects = others(state.projects)
      if (kind === 'work') state.works = others(state.works)
      if (kind === 'creation') {
        state.creations = others(state.creations)
        state.deletedCreationIds.push(id)
        delete state.creatorDrafts[id]
      }
      if (kind === 'avatar-task') resources.tasks = others(resources.tasks)
      if (kind === 'material') {
        resources.materials = others(resources.materials)
        for (const [project, assets] of Object.entries(state.assets)) state.assets[project] = others(assets)
      }
      resources.frontendState = state
      return { frontendState: state, removedBytes: 1, removedFiles: 1 }
    },
    publishingSnapshot: (projectId: string) => {
      const works = resources.frontendState?.works?.flatMap(work => {
        const { url, media, artifactURLs } = find(work.id)
        return work.projectId === projectId ? { ...work, url, media, poster: artifactURLs.cover ?? '' } : []
      })
      return publishing.snapshot(projectId, works ?? [])
    },
    publishingCall: (name: keyof typeof publishing.operations, args: never[]) => {
      const operation = publishing.operations[name] as ((...args: never[]) => unknown) | undefined
      if (!operation) throw new Error('发布操作无效')
      return operation(...args)
    },

    videoCapabilities: () => ({
      ready: true,
      resolutions: ['720p', '1080p', '2k', '4k'],
      routes: {},
      qualities: {
        standard: { available: true, resolutions: ['720p', '1080p', '2k', '4k'] },
        high: { available: true, resolutions: ['768p', '2k'], configVersion: 1 },
        cloud_standard: true,
        hardware_supported: false,
        resources_ready: false,
        hardware_state: 'unsupported',
        allowed: ['standard', 'high'],
      },
    }),
    avatarCapabilities: () => {
      const rule = (credits: number) => ({ credits, quantity: 1, version: 1, configured: true, unit: 'SECOND' })
      const resolutions = [
        { id: '768P', available: true, price: rule(6) },
        { id: '2K', available: true, price: rule(12) },
      ]
      const [imagePrice, suggestionPrice] = [rule(12), rule(2)]
      return { video: { available: true, config_version: 1, resolutions }, imagePrice, suggestionPrice }
    },
    avatarSuggest: making('avatar-profile'),
    avatarImage: making('avatar-image'),
    // It goes by the name that its picture was ordered with.
    avatarVideo: (input: { imageTaskId: string }, turn?: Turn) => {
      const picture = find(input.imageTaskId) as TaskView<'avatar-image'>
      return making('avatar-video')({ ...input, name: picture.payload.name }, turn)
    },
    avatarReference: () => ({ id: 'xiaoman.jpg', url: '/media/xiaoman.jpg', width: 900, height: 1600, ratio: '9:16' }),
    avatarResume: (id: string) => {
      run(find(id))
      return true
    },
    avatarSave: ({ taskId, name }: { taskId: string; name: string }) => {
      const work = find(taskId) as TaskView<'avatar-video'>
      const saved = character(`${Date.now()}`, name, 'window', { voiceId: work.voiceId!, description: '' })
      resources.characters = [...resources.characters, saved]
      notify(work, { savedCharacterId: saved.id } as Partial<TaskView>)
      return { character: saved, characters: resources.characters, task: work }
    },
    localSnapshot: () => local,
    localResources({ action }: { action: string }) {
      const { bundle } = local.resources
      const isRunning = action !== 'pause' && action !== 'check'
      local.resources.operation = isRunning ? { active: true } : null
      bundle.status = isRunning ? 'running' : action === 'pause' ? 'paused' : bundle.status
    },

    write: async ({ direction, ...owner }: { direction: string }, turn?: Turn) => {
      const work = start('write', { direction, ...owner })
      await run(work, turn)
      const text = `很多人问我：${direction}。其实答案很简单，先做对第一步，剩下的就顺了。\n我是小满，下次见。`
      return { text, model: 'demo', taskId: work.id }
    },
    speech: begin('speech'),
    talk: begin('talk'),
    talkPlan: ({ speechId }: { speechId: string }) => {
      const seconds = secondsOf(scriptOf(find(speechId)))
      const count = Math.ceil(seconds / 14)
      const duration = seconds / count
      const part = {
        duration,
        audioDuration: Math.max(2, duration),
        generationDuration: Math.max(4, Math.ceil(duration)),
      }
      const segments = Array.from({ length: count }, (_, index) => ({ index, start: index * duration, ...part }))
      return { version: 1, duration: seconds, count, segments, fingerprint: 'f'.repeat(64) }
    },
    render: ({ planId = '', ...config }: RenderConfig, turn?: Turn) => {
      const { plan, payload } = (find(planId) ?? {}) as Partial<TaskView<'render'>>
      if (payload && payload.mainId !== config.mainId) throw new Error('画面配置已变化，请重新预览')
      const work = Object.assign(start('render', config), { renderIntent: 'render' })
      return run(work, turn, plan && { plan })
    },
    preparePackaging: planned,
    recompose: again('overlay'),
    editPackaging: again('overlay'),
    editablePreview: again('overlay'),
    finalizePackaging: again('burned'),
    retryPlanning: (id: string) => {
      const answer = again('overlay')({ planId: id, planningRetryOf: id })
      notify(find(id), { retryTaskId: resources.tasks[0]!.id })
      return answer
    },
    previewStyle: async (config: RenderConfig, turn?: Turn) => {
      const { id, plan } = config.planId ? resultOf(find(config.planId)) : await planned(config, turn)
      const shown = motionIsGenerated(config.visualElements)
        ? { url: '/media/finished.mp4' }
        : { html: '<body style="margin:0;background:#17201c;color:#f2f5ef;font:40px sans-serif">一束花怎么养得久' }
      return { id, plan: plan ?? planOf(''), duration: 8, ...shown }
    },
    autopilotBatch: (input: object) => {
      const batch = start('autopilot-batch', input)
      notify(batch, { status: 'running', executing: true, progress: 0, message: '正在创作第 1 条' })
      return batchOf(batch)
    },
    autopilotBatchControl: ({ id, action }: { id: string; action: string }) => {
      const paused = action === 'pause'
      const message = paused ? '批量创作已暂停' : '正在创作第 1 条'
      notify(find(id), { status: paused ? 'paused' : 'running', executing: !paused, message })
      return batchOf(find(id))
    },
    resumeTask: (id: string, turn?: Turn) => {
      const work = find(id)
      work.progressAttempt = (work.progressAttempt ?? 0) + 1
      return run(work, turn)
    },
    taskSnapshot: () => ({ at: 0, tasks: resources.tasks }),
    exportMedia: () => ({ saved: true }),
    exportBundle: () => ({ saved: true, files: ['郁金香.mp4', '郁金香.jpg'] }),

    saveLibrary(settings: typeof resources.library) {
      const shipped = resources.captions.filter(({ id }) => !id.startsWith('custom-'))
      resources.captions = [...shipped, ...settings.captionTemplates]
      return (resources.library = settings)
    },
    createVoice: (name: string) => {
      const voice = { id: `user-${name}`, name, custom: true, url: '/media/voice-morning.m4a' }
      resources.voices.push(voice)
      return voice.id
    },
    removeVoice: (id: string) => void (resources.voices = resources.voices.filter(voice => voice.id !== id)),
    generateMusic: (projectId: string, input: object) => {
      const work = start('music', { projectId, ...input })
      run(work)
      return work.id
    },
    resumeMusic: () => true,
    importMusic: (projectId: string) => {
      resources.materials.push(material(projectId, `${Date.now()}`, '新导入的音乐', 'song.m4a'))
      return { imported: 1, materials: resources.materials }
    },
    importMaterials: (projectId: string, kind = 'video') => {
      const file = kind === 'image' ? 'bouquet.jpg' : 'trim.mp4'
      resources.materials.push(material(projectId, `${Date.now()}`, '新导入的素材', file))
      return { imported: 1, skipped: 0, analysisPending: 0, materials: resources.materials }
    },
    saveMaterial: (id: string, patch: object) => {
      const saved = resources.materials.find(known => known.id === id)
      return saved ? Object.assign(saved, patch) : null
    },
    analyzeMaterial: (id: string) => {
      Object.assign(resources.materials.find(known => known.id === id)!, { analysisStatus: 'success' })
      return resources.materials
    },
    openPresenter: () => ({ width: 1080, height: 1920, duration: 8 }),
    importCharacter: (file: File) => {
      const imported = character(`${Date.now()}`, file.name.replace(/\.\w+$/, ''), 'window', { fileName: file.name })
      resources.characters = [...resources.characters, imported]
      return { characters: resources.characters, character: imported }
    },
    importCharacters: () => ({ characters: resources.characters, imported: [] }),
    saveCharacterMetadata: ({ id, detection }: { id: string; detection: FaceDetection }) =>
      Object.assign(resources.characters.find(known => known.id === id)!, { detection }),
    analyzeCharacter: ({ id }: { id: string }) => ({
      characters: resources.characters,
      character: resources.characters.find(known => known.id === id),
    }),
  }

  /** Every operation takes its turn: it waits, refuses or stays open as asked for, and answers with a copy. */
  async function call(name: string, args: unknown[]): Promise<unknown> {
    calls.push({ name, args })
    const asked = name === 'publishingCall' ? String(args[0]) : name
    const turn = turns.get(asked)?.shift() ?? standing.get(asked) ?? {}
    await pause(turn.delay ?? 0)
    await turn.released
    if (turn.refuse) throw Object.assign(new Error(turn.refuse.message), turn.refuse)
    const operation = operations[name] as ((...args: unknown[]) => unknown) | undefined
    if (!operation) throw new Error('此功能暂不可用，请更新岚音口播后重试')
    const answer = await operation(...args, ...(turn.open || turn.fail || turn.breaks ? [turn] : []))
    if (turn.lost) throw new Error('无效的客户端请求')
    return copy(answer)
  }

  const fixed = {
    live: true,
    platform: 'linux',
    nativeTitlebar: true,
    onProgress: subscribe(listeners.progress),
    onAccountSynced: subscribe(listeners.account),
    onWindowState: subscribe(listeners.window),
    saveStateSync(changes: string) {
      calls.push({ name: 'saveStateSync', args: [changes] })
      if (closingFails) throw new Error('草稿未能写入本机，请检查磁盘空间后重试')
      resources.frontendState = changed(resources.frontendState!, JSON.parse(changes))
      return true
    },
  }
  const creatorHost = new Proxy(fixed, {
    get: (known, name: string) => Reflect.get(known, name) ?? ((...args: unknown[]) => call(name, args)),
  }) as unknown as CreatorHost

  return {
    creatorHost,
    /** Everything that was asked of the back end, in order. */
    calls,
    /** What the back end holds; change it freely. */
    resources,
    /** What this machine says of running models itself. */
    local,
    /** By the key under which they were asked for. */
    orders,
    /** Accounts, drafts and deliveries. */
    publishing,
    next(name: Name, turn: Turn): void {
      const released = turn.hold ? new Promise<void>(resolve => held.set(name, resolve)) : undefined
      turns.set(name, [...(turns.get(name) ?? []), { ...turn, released }])
    },
    release: (name: Name): void => held.get(name)?.(),
    /** How all calls go from now on: for what the page also asks by itself. */
    always: (name: Name, turn: Turn): void => void standing.set(name, turn),
    tell: (event: ProgressEvent): void => push(listeners.progress, event),
    account: () => account,
    setAccount,
    failClosing: (fails: boolean): void => void (closingFails = fails),
    /** Lets the work that is under way go on for as long as the page is open. */
    keepMoving(every = 2000): void {
      setInterval(() => {
        for (const moving of resources.tasks)
          if (moving.status === 'running' && moving.progress! < 97) notify(moving, { progress: moving.progress! + 1 })
      }, every)
    },
  }
}

export type FakeHost = ReturnType<typeof fakeHost>
