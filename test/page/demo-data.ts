import { PRICES, SUMMARY } from '../../dev/stand-ins/account/prices.ts'
import type { CreatorDraft, HostResources, StoredState, Work } from '../../src/page/state/types.ts'
import type { AccountSnapshot } from '../../src/shared/account/account.ts'
import { cloudRouting, type LocalSnapshot } from '../../src/shared/tasks/routing.ts'
import type { TaskView } from '../../src/shared/tasks/task.ts'
import { fonts, presets } from '../../src/shared/video/subtitle-styles.ts'
import { createDefaultVisualElements } from '../../src/shared/video/visual-elements.ts'
import { character, FRAME, material, type Stage, task, tasksOf } from './demo-work.ts'

// A florist who also keeps a tea room, some weeks after she began: two projects, with work in every state.

const SPRING = 'spring'
const TEA = 'tea'
const MINUTE = 60_000

const characters = [
  character('a1', '小满 · 店内暖光', 'xiaoman'),
  character('a2', '小满 · 窗边', 'window'),
  character('a3', '阿程 · 茶室', 'tea', { voiceId: 'calm' }),
  character('a4', '阿程 · 长桌横拍', 'tea-wide', { voiceId: 'calm', width: 1920, height: 1080 }),
]

const voices = [
  ['morning', '清晨女声', '清亮自然，适合生活分享'],
  ['calm', '沉稳男声', '清晰、有条理，适合专业讲解'],
  ['story', '故事女声', '节奏舒缓，适合娓娓道来'],
  ['user-xiaoman', '小满的声音', '我的音色'],
].map(([id = '', name = '', description]) => ({
  id,
  name,
  description,
  url: `/media/voice-${id}.m4a`,
  ...(id.startsWith('user-') && { custom: true }),
}))

const FLOWER_CARE = `很多朋友把花买回家，三天就蔫了。其实不是花不好，是少做了三件小事。
第一，回家先剪根。斜着剪掉两厘米，让花重新喝得上水。
第二，水不要贪多。花瓶里放三分之一就够，每天换一次。
第三，别放在果盘旁边。水果放出的气体，会让花开得快，谢得也快。
做到这三点，一束花多陪你一个星期。我是小满，下次教你怎么挑花。`

/** Newest first: how old, where it stands, what it is called and what is said in it. */
const creations: [string, number, Stage, string, string][] = [
  [SPRING, 2, 'talking', '春天第一束花怎么养', FLOWER_CARE],
  [
    SPRING,
    9,
    'composing',
    '母亲节花束，别再只选康乃馨',
    '母亲节的花，别再只选康乃馨了。芍药像她年轻的时候，洋桔梗像她现在的脾气。挑一束她会多看两眼的。',
  ],
  [
    SPRING,
    40,
    'talked',
    '新茶上市，三句话讲清楚好在哪',
    '这一泡是清明前采的头茬，叶子小，香气却最足。先看干茶，再闻杯盖，最后才喝。',
  ],
  [
    SPRING,
    130,
    'failed',
    '剪根这件小事，九成人做错了',
    '剪刀要斜着下，切口越大喝水越多。剪完马上进水，别放在台面上晾着。',
  ],
  [
    SPRING,
    1500,
    'finished',
    '郁金香为什么一到家就弯腰',
    '它不是蔫了，是在找光。转个方向，再把水位降到三分之一，第二天就站起来。',
  ],
  [
    SPRING,
    2900,
    'finished',
    '别把花放在果盘旁边',
    '成熟的水果会放出一种气体，花闻到就以为自己该谢了。离远一点，多开三天。',
  ],
  [
    SPRING,
    4400,
    'draft',
    '三十块钱，也能搭一束体面的花',
    '主花一支就够，剩下的交给叶材。颜色不超过三种，看起来就不便宜。',
  ],
  [SPRING, 5900, 'draft', '未命名创作', ''],
  [
    TEA,
    300,
    'finished',
    '第一次来店里的客人，我都先请他喝这一杯',
    '这杯茶不贵，但是最诚实。水温低一点，香气就出来了；水温高一点，苦味也藏不住。',
  ],
  [TEA, 7300, 'draft', '新茶怎么存', '新茶怕光，怕热，怕潮，也怕和别的东西放在一起。小罐分装，喝一罐开一罐。'],
]

const draft = (projectId: string, title: string, script: string, stage: Stage): Partial<CreatorDraft> => ({
  schema: 9,
  title,
  projectId,
  script,
  quality: 'standard',
  resolution: '1080p',
  aspectRatio: 'source',
  formatChosen: false,
  planId: '',
  step: stage === 'finished' ? 2 : stage === 'talked' || stage === 'composing' ? 1 : 0,
  person: characters[projectId === TEA ? 2 : 0]!.id,
  appearance: characters[projectId === TEA ? 2 : 0]!.id,
  voice: projectId === TEA ? 'calm' : 'morning',
  emotionPreset: 'smart',
  subtitle: 'clean',
  visualDefaultsVersion: 4,
  visualElements: createDefaultVisualElements(),
})

export function demoData(): { account: AccountSnapshot; resources: HostResources } {
  const now = Date.now()
  const state: StoredState = {
    projects: [
      { id: SPRING, name: '春季上新', created_at: now - 9000 * MINUTE },
      { id: TEA, name: '茶室日常', created_at: now - 8000 * MINUTE },
    ],
    exampleProjectId: 'vocaret-example',
    works: [],
    creations: [],
    creatorDrafts: {},
  }
  const tasks = creations.flatMap(([projectId, minutesAgo, stage, title, script], index) => {
    const id = `creation-demo-${index}`
    const chosen = draft(projectId, title, script, stage)
    const owner = { id, projectId, characterId: chosen.appearance!, voiceId: chosen.voice! }
    const made = tasksOf({ ...owner, title, script, stage, minutesAgo })
    const at = now - minutesAgo * MINUTE
    state.creations!.push({ id, projectId, createdAt: at, updatedAt: made[0]?.updatedAt ?? at })
    state.creatorDrafts![id] = chosen
    if (stage === 'finished') {
      const { id: workId, url, outputId, artifacts, quality } = made[0] as TaskView<'render'>
      chosen.planId = workId
      const record = { url, outputId, artifacts, quality, snapshot: { script, title, voiceId: chosen.voice! } }
      state.works!.push({ ...finished(workId, projectId, id, title, at), ...record })
    }
    return made
  })
  const song = { projectId: SPRING, name: '雨后的花店', prompt: '轻快的木吉他', duration: 60 }
  tasks.unshift(task('music', song, { status: 'running', executing: true, progress: 35, message: '正在生成音乐' }))
  return { account: account(), resources: { ...library(), tasks, frontendState: state } }
}

const finished = (id: string, projectId: string, creationId: string, title: string, created_at: number): Work => ({
  id,
  projectId,
  creationId,
  title,
  status: 'success',
  type: 'ai',
  extension: 'mp4',
  output_path: `/岚音口播/作品/${title}.mp4`,
  outputBytes: 18_620_000,
  created_at,
  progress: 100,
  subtitleMode: 'burned',
  saveState: 'saved',
  config: JSON.stringify({
    ratio: FRAME.ratio,
    resolution: `${FRAME.width} × ${FRAME.height}`,
    clips: [],
    ai: { count: 1 },
  }),
})

const library = (): Omit<HostResources, 'tasks' | 'frontendState'> => ({
  characters,
  voices,
  captions: [...presets],
  fonts: [...fonts],
  library: { favoriteVoices: ['morning'], defaultVoice: 'morning', captionTemplates: [] },
  materials: [
    material(SPRING, 'm1', '剪根特写', 'trim.mp4'),
    material(SPRING, 'm2', '窗台上的花瓶', 'vase.jpg', { category: '门店' }),
    material(SPRING, 'm3', '果盘', 'fruit.jpg'),
    material(SPRING, 'm4', '今早的花束', 'bouquet.jpg', { analysisStatus: 'running', description: '', tags: [] }),
    material(SPRING, 'm5', '店里常放的歌', 'song.m4a'),
    material(TEA, 'm6', '第一泡', 'tea.mp4'),
  ],
  music: [
    { id: 'sunny', name: '晴天散步', duration: 12, url: '/media/music-sunny.m4a', category: '预置配乐', kind: '音频' },
    {
      id: 'breeze',
      name: '午后微风',
      duration: 12,
      url: '/media/music-breeze.m4a',
      category: '预置配乐',
      kind: '音频',
    },
  ],
  soundEffects: [
    ['柔和滑入', '转场', 'whoosh/soft', 0.62],
    ['翻页', '转场', 'page/turn', 0.55],
    ['轻点', '提示', 'tick/light', 0.18],
    ['水滴', '提示', 'drop/clear', 0.34],
    ['打字', '文字', 'type/keys', 1.2],
  ].map(([name, category, sourceId, duration]) => ({
    ...({ name, category, sourceId, duration } as {
      name: string
      category: string
      sourceId: string
      duration: number
    }),
    id: `sfx-${sourceId}`,
    url: '/media/sfx-soft.m4a',
  })),
  executionMode: 'cloud',
  routing: cloudRouting,
})

/** A machine that leaves the models to the cloud. */
export const device = (): LocalSnapshot => ({
  ...cloudRouting,
  mode: 'cloud',
  supported: false,
  installationReady: false,
  checks: [
    { label: 'Windows x64 系统', ok: true },
    { label: 'NVIDIA 显卡，显存 8GB 及以上', ok: false },
  ],
  resources: {
    root: 'D:\\VocaretLocal',
    supported: true,
    repairable: false,
    operation: null,
    hardware: { platform: 'win32', arch: 'x64', ramBytes: 2 ** 35, gpus: [], gpuError: '', freeBytes: 0, maxVramMB: 0 },
    bundle: {
      name: '创作资源包',
      size: 25.3e9,
      loaded: 0,
      progress: 0,
      complete: false,
      enabled: false,
      status: 'idle',
      message: '',
    },
  },
})

const account = (): AccountSnapshot => ({
  server: 'https://account.example',
  loggedIn: true,
  user: { id: 'user-xiaoman', username: 'xiaoman@huajian.example', nickname: '林小满' },
  balance: 1286,
  sessionRevision: 1,
  pricing: PRICES.rules,
  creationPricing: PRICES,
  avatarVideoPrices: SUMMARY.avatar_video_prices ?? [],
  publishingPricing: { configured: true, unitPrice: 2, priceVersion: 1, unit: 'platform_account_video' },
  access: SUMMARY,
  ledger: [],
  calls: [],
  lastSynced: Date.now(),
  credentialStorage: { locked: false, reauthenticationRequired: false },
  musicPricing: SUMMARY.music_pricing,
  musicCapabilities: { max_duration: 120, durations: [30, 60, 90, 120] },
  capabilities: { copy: true, vision: true, select: true, tts: true, asr: true, music: true },
})
