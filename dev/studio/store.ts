import { speechGroups } from '../../src/earlier/shared/template-catalog.ts'
import type {
  CreationEdit,
  CreationEditContext,
  CreationPlan,
  CreationShot,
  Material,
  PriceRow,
  ResourceState,
  StudioData,
  StudioServices,
} from '../../src/earlier/studio/services.ts'
import { fonts, presets } from '../../src/shared/video/subtitle-styles.ts'

// A back end for the studio that lives in the page. It makes nothing, but it behaves: what is ordered takes its time and
// costs credits, an edit that is too old is refused, and an answer can get lost.

/** How the next call of an operation goes, instead of well. */
export interface Turn {
  lost?: true // it is done, and nobody hears of it
  broken?: true // it stopped on the way, and can go on
  refuse?: object
  hold?: true // until `release`
}

/** As a task store keeps it. */
interface Job {
  id: string
  project_id: string
  status: string
  progress: number // from 0 to 1
  phase: string
  error?: string
  output_path: string
  created_at: string
  title: string
  templateName: string
  ratio: string
  resolution: string
  batchId?: string
  batchName?: string
  index?: number
  total?: number
  replaces?: string
  ends?: 'failed'
}

interface Edit {
  revision: string
  plan: CreationPlan
  input: CreationEditContext['input']
  planRewrite?: CreationEditContext['planRewrite']
}

const MINUTE = 60_000
const PRICE = 12 // credits of one video
const REWRITE = 3

const video = (id: string, name: string, file: string, description: string): Material => ({
  id,
  name,
  description,
  kind: '视频',
  state: '可用',
  url: `/media/${file}.mp4`,
  poster: `/media/${file}.jpg`,
  analysisStatus: 'success',
  metadata: { video: true, width: 1080, height: 1920, duration: 6 },
})

const ASSETS: Record<string, Material[]> = {
  spring: [
    video('trim', '剪根特写', 'trim', '斜着剪掉花茎末端'),
    video('window', '窗边的花', 'window', '窗台上的一束花'),
    video('shop', '店内暖光', 'xiaoman', '主理人在店里讲话'),
    { id: 'song', name: '店里常放的歌', kind: '音频', state: '可用', url: '/media/song.m4a' },
  ],
  tea: [video('tea', '第一泡', 'tea', '往盖碗里注水')],
}

const PRICES: PriceRow[] = [
  { capability: 'copy', credits: 2, quantity: 1, unit: 'CALL' },
  { capability: 'select', credits: 1, quantity: 1, unit: 'CALL' },
  { capability: 'tts', credits: 2, quantity: 100, unit: 'CHAR' },
]

const NARRATION = ['先剪根，再换水。', '避开阳光直射。', '三天换一次水。', '别放在果盘旁边。', '挑花要看花苞。']

export function createStore({ pace = 900, credits = 200 } = {}) {
  const projects = [
    { id: 'spring', name: '春季上新' },
    { id: 'tea', name: '茶室日常' },
  ]
  let made = 0
  const newId = (kind: string) => `${kind}-${++made}`
  const turns: Partial<Record<string, Turn[]>> = {}
  const calls: { name: string; args: unknown[] }[] = []
  const held: (() => void)[] = []
  const edits = new Map<string, Edit>()
  const blocked = new Map<string, string>()
  const refusals: StudioServices['refusals'] = {}

  const ago = (minutes: number) => new Date(Date.now() - minutes * MINUTE).toISOString()
  const job = (title: string, fields: Partial<Job> = {}): Job => ({
    id: newId('task'),
    project_id: 'spring',
    title,
    status: 'queued',
    progress: 0,
    phase: '排队中',
    output_path: `D:\\岚音口播\\${title}.mp4`, // where it will be
    created_at: ago(0),
    templateName: '步骤教学',
    ratio: '9:16',
    resolution: '1080p',
    ...fields,
  })
  const done = (title: string, minutes: number): Job =>
    job(title, { status: 'success', progress: 1, phase: '', created_at: ago(minutes) })
  let resolution = '1080p'
  let jobs: Job[] = [
    done('郁金香为什么一到家就弯腰', 300),
    job('剪根这件小事', { status: 'failed', progress: 0.4, error: '配音服务暂时繁忙', created_at: ago(400) }),
    ...['三十块钱的花束', '母亲节花束', '别把花放在果盘旁边'].map((title, at) => done(title, 500 + at * 90)),
    { ...done('新茶怎么存', 60), project_id: 'tea' },
  ]

  const persona = { position: '开了八年花店', audience: '刚开始养花的人', tone: '亲切', voice: 'xiaoman' }
  const personas: Record<string, StudioData['personas']> = {
    spring: [
      { id: 'owner', name: '花店主理人', updated_at: ago(900), ...persona },
      { id: 'teacher', name: '花艺老师', updated_at: ago(800), direction: '一节课讲清一件事' },
    ],
    tea: [{ id: 'host', name: '茶室主人', updated_at: ago(700) }],
  }
  const active: Record<string, string> = {}
  const choices: Record<string, StudioData['choices']> = {}
  const plans: Record<string, CreationPlan> = {}
  let mode: StudioData['mode'] = 'local'
  const shape = { width: 1080, height: 1920, duration: 6 }
  const people: Record<string, StudioData['people']> = {
    spring: [
      {
        id: 'xiaoman',
        name: '小满',
        voice: 'xiaoman',
        description: '花店主理人，适合养花知识',
        appearances: [
          {
            id: 'warm',
            name: '店内暖光',
            description: '正面半身，浅色围裙',
            video: '/media/xiaoman.mp4',
            poster: '/media/xiaoman.jpg',
            ...shape,
          },
          { id: 'bright', name: '窗边', video: '/media/window.mp4', poster: '/media/window.jpg', ...shape },
        ],
      },
    ],
  }
  const bundle: ResourceState = {
    root: 'D:\\岚音口播\\Local',
    supported: true,
    repairable: true,
    operation: null,
    hardware: {
      platform: 'win32',
      arch: 'x64',
      ramBytes: 32 * 1024 ** 3,
      freeBytes: 210 * 1024 ** 3,
      gpus: [{ name: 'NVIDIA GeForce RTX 4060', vendor: 'NVIDIA', vramMB: 8188, freeMB: 7600, driver: '560.1' }],
      gpuError: '',
      maxVramMB: 8188,
      disks: ['C:', 'D:'].map((path, at) => ({
        path,
        freeBytes: (40 + at * 170) * 1024 ** 3,
        totalBytes: 500 * 1024 ** 3,
      })),
    },
    bundle: {
      name: '创作资源',
      size: 18 * 1024 ** 3,
      loaded: 0,
      complete: false,
      enabled: false,
      status: 'idle',
      progress: 0,
      message: '',
    },
  }

  const shots = (count: number, from = 0): CreationShot[] =>
    Array.from({ length: count }, (_, at) => ({
      id: newId('shot'),
      text: NARRATION[(from + at) % NARRATION.length]!,
      keywords: [],
      assetId: ASSETS.spring![at % 3]!.id,
    }))
  const editOf = (id: string): Edit => {
    const { title, ratio, resolution } = find(id)
    const style = { presetId: 'clean' }
    const plan = { brief: title, shots: shots(3), outputRatio: ratio, subtitleStyle: style, count: 3 }
    const edit = edits.get(id) ?? {
      revision: newId('revision'),
      plan,
      input: { voice: 'xiaoman', bgmId: '', ratio, resolution, subtitleStyle: style },
    }
    edits.set(id, edit)
    return edit
  }
  const find = (id: string): Job => {
    const found = jobs.find(job => job.id === id)
    if (!found) throw new Error('创作任务不存在')
    return found
  }
  const contextOf = (id: string): CreationEditContext => {
    const { status, output_path, title, project_id } = find(id)
    const assets = ASSETS[project_id] ?? []
    return {
      taskId: id,
      canEdit: !['queued', 'running', 'canceling', 'waiting_balance'].includes(status),
      regenerationBlockedReason: blocked.get(id),
      task: { status, output_path, title },
      assets: assets.filter(({ kind }) => kind === '视频'),
      musicAssets: assets.filter(({ kind }) => kind === '音频'),
      ...editOf(id),
    }
  }
  /** An edit that was made of an older state would replace what came after it. */
  const current = (id: string, { revision }: CreationEdit): Edit => {
    const edit = editOf(id)
    if (edit.revision !== revision) throw new Error('分镜已在别处更新，请重新打开编辑')
    return edit
  }
  const afford = (required: number) => {
    if (credits < required)
      throw Object.assign(new Error('积分不足'), { code: 'INSUFFICIENT_BALANCE', balance: credits, required })
  }
  const put = (job: Job) => {
    jobs = [job, ...jobs]
    return job.id
  }

  /** One at a time moves on, as long as something waits. */
  const work = () => {
    const now = jobs.find(({ status }) => status === 'running') ?? jobs.findLast(({ status }) => status === 'queued')
    if (!now) return
    if (now.status === 'queued') {
      if (credits < PRICE) return void Object.assign(now, { status: 'waiting_balance', phase: '积分不足，充值后继续' })
      credits -= PRICE
    }
    const progress = Math.min(1, now.progress + 0.34)
    Object.assign(now, { status: 'running', progress, phase: progress < 0.5 ? '正在配音' : '正在合成画面' })
    if (now.ends && progress > 0.5) Object.assign(now, { status: now.ends, error: '配音服务暂时繁忙' })
    else if (progress === 1) {
      Object.assign(now, { status: 'success', phase: '' })
      jobs = jobs.filter(({ id }) => id !== now.replaces)
    }
  }
  const timer = setInterval(work, pace)

  const operations: Omit<StudioServices, 'platform' | 'refusals' | 'takeFailure' | 'outputPreview'> = {
    async snapshot(projectId) {
      return structuredClone({
        account: { loggedIn: true, user: { id: 'lin' }, pricing: PRICES },
        projects,
        personas: personas[projectId] ?? [],
        activePersonaId: active[projectId] ?? '',
        assets: ASSETS[projectId] ?? [],
        videoTemplates: speechGroups,
        subtitlePresets: presets,
        subtitleFonts: fonts,
        creationQueue: jobs.map(job => ({
          ...job,
          projectName: projects.find(({ id }) => id === job.project_id)?.name,
        })),
        people: people[projectId] ?? [],
        choices: choices[projectId],
        plan: plans[projectId],
        mode,
        resolution,
      })
    },
    voices: async () => [
      { id: 'morning', name: '清晨女声', url: '/media/voice-morning.m4a' },
      { id: 'xiaoman', name: '小满的声音', custom: true, url: '/media/voice-user-xiaoman.m4a' },
    ],
    revealOutput: async () => true,
    async newProject() {
      const id = newId('project')
      projects.push({ id, name: '新工程' })
      return id
    },
    async importMaterials(projectId) {
      ASSETS[projectId] = [...(ASSETS[projectId] ?? []), video(newId('asset'), '新拍的花束', 'trim', '一束刚包好的花')]
      return { imported: 1 }
    },

    async createAIBatch(projectId, { videoCount, brief, ratio, resolution, templateId }) {
      afford(PRICE) // the others wait when there is no more
      const template = speechGroups.flatMap(({ children }) => children).find(({ id }) => id === templateId)!
      const batch = { batchId: newId('batch'), batchName: brief || template.name, total: videoCount }
      const taskIds = Array.from({ length: videoCount }, (_, at) =>
        put(
          job(`${batch.batchName} ${at + 1}`, {
            ...batch,
            created_at: new Date(Date.now() + at).toISOString(), // they keep their order
            project_id: projectId,
            index: at + 1,
            templateName: template.name,
            ratio,
            resolution,
          }),
        ),
      )
      return { taskIds }
    },
    async retryTask(id) {
      Object.assign(find(id), { status: 'queued', progress: 0, phase: '排队中', error: undefined })
    },
    async cancelTask(id) {
      Object.assign(find(id), { status: 'canceled', phase: '' })
    },

    creationTaskEditor: async id => structuredClone(contextOf(id)),
    async saveCreationTaskEdit(id, edit) {
      current(id, edit)
      edits.set(id, { plan: edit.plan, input: edit.input, revision: newId('revision') })
      return structuredClone(contextOf(id))
    },
    async rewriteCreationTaskPlan(id, edit) {
      const { plan } = current(id, edit)
      afford(REWRITE)
      credits -= REWRITE
      const written = { ...edit.plan, shots: shots(plan.shots.length, 2) }
      edits.set(id, { plan: written, input: edit.input, revision: newId('revision') })
      return structuredClone(contextOf(id))
    },
    async regenerateCreationTask(id, { replaceOriginal, ...edit }) {
      current(id, edit)
      if (blocked.has(id)) throw new Error(blocked.get(id))
      afford(PRICE)
      const { title, project_id, templateName } = find(id)
      const { ratio, resolution } = edit.input
      put(
        job(replaceOriginal ? title : `${title}（新）`, {
          project_id,
          templateName,
          ratio,
          resolution,
          ...(replaceOriginal && { replaces: id }),
        }),
      )
    },

    generatePersona: async () => ({ name: '园艺爱好者', position: '阳台种了三十盆花', tone: '像朋友聊天' }),
    async savePersona(projectId, persona) {
      const id = persona.id ?? newId('persona')
      const others = (personas[projectId] ?? []).filter(one => one.id !== id)
      personas[projectId] = [...others, { ...persona, id, updated_at: new Date().toISOString() }]
      return id
    },
    async selectPersona(projectId, id) {
      active[projectId] = id
    },
    async generatePlan(_, brief, { templateId, count }) {
      return { brief, templateId, count, shots: shots(count), outputRatio: '9:16', subtitleStyle: {} }
    },
    async savePlan(projectId, plan) {
      plans[projectId] = plan
    },
    async aiTask(projectId, { plan, ratio, resolution }) {
      afford(PRICE)
      return put(job(plan.brief, { project_id: projectId, ratio, resolution }))
    },
    async saveCreationDefaults(defaults) {
      resolution = defaults.resolution
    },
    async saveChoices(projectId, chosen) {
      choices[projectId] = { ...chosen }
    },
    async savePeople(projectId, changed) {
      people[projectId] = changed // with the addresses of picked files, which last as long as this store
    },

    async setMode(wanted) {
      mode = wanted
    },
    modelResourceSnapshot: async () => structuredClone(bundle),
    async modelResourceDisk(path) {
      bundle.root = `${path}\\岚音口播\\Local`
      return structuredClone(bundle)
    },
    async modelResourceBundleAction() {
      Object.assign(bundle, { operation: { active: true } })
      Object.assign(bundle.bundle, { status: 'running', progress: 0.37, message: '正在下载创作资源' })
    },
    async modelResourcePause() {
      bundle.operation = null
      bundle.bundle.status = 'paused'
    },
    modelResourceDirectory: async () => {},
  }

  /** A rewrite that stopped on the way is there to be gone on with. */
  const breakOff = (id: string) => {
    editOf(id).planRewrite = { status: 'failed', canRetry: true }
  }
  const answered = Object.entries(operations).map(([name, operation]) => [
    name,
    async (...args: unknown[]) => {
      calls.push({ name, args: structuredClone(args) })
      const turn = turns[name]?.shift()
      if (turn?.hold) await new Promise<void>(go => held.push(go))
      if (turn?.refuse) throw Object.assign(new Error(), turn.refuse)
      if (turn?.broken) breakOff(args[0] as string)
      if (turn?.broken) throw new TypeError('fetch failed')
      const answer = await (operation as (...args: unknown[]) => Promise<unknown>)(...args)
      if (turn?.lost) throw new TypeError('fetch failed')
      return answer
    },
  ])
  return {
    services: {
      ...(Object.fromEntries(answered) as typeof operations),
      platform: 'win32',
      refusals,
      outputPreview: () => '/media/finished.mp4',
      takeFailure: () => false,
    } satisfies StudioServices as StudioServices,
    calls,
    next: (name: keyof typeof operations, turn: Turn) => void (turns[name] ??= []).push(turn),
    release: () => held.shift()?.(),
    /** Something can't be done here at all. */
    refuse: (name: keyof typeof operations, reason: string) => void (refusals[name] = reason),
    /** Says why a creation can't be made again. */
    block: (id: string, reason: string) => void blocked.set(id, reason),
    spend: (left: number) => void (credits = left),
    jobs: () => jobs,
    /** Does at once what would take so many turns. */
    pass(steps: number) {
      for (let step = 0; step < steps; step++) work()
    },
    close: () => clearInterval(timer),
  }
}

export type Store = ReturnType<typeof createStore>
