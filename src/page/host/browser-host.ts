import { fonts, presets } from '../../shared/video/subtitle-styles.ts'
import { pickFiles, readVideo } from '../kit/picked-video.ts'
import { nobody } from '../state/shell-state.ts'
import { vocaretLocal } from '../state/store.ts'
import type { FrontendState, HostResources, MaterialView } from '../state/types.ts'
import type { CreatorHost } from './bridge.ts'

// The page on a web site, with no application around it: a place to look around in. Everything stays in this browser,
// nothing is charged, and what needs the application says so.

const { state } = vocaretLocal

const refuse = (message: string) => async () => {
  throw new Error(message)
}

const account = {
  ...nobody,
  server: 'local',
  loggedIn: true,
  user: { id: 'vocaret-local', username: '苏晴', nickname: '苏晴' },
  balance: 1200,
}

function resources(): HostResources {
  // Addresses of picked files, and work that ran in the page, ended with the last page.
  state.works = state.works.filter(({ url }) => url)
  state.jobs = state.jobs.filter(({ status }) => status !== 'running')
  return {
    frontendState: null,
    tasks: [],
    voices: [
      { id: 'warm', name: '温和女声', description: '自然、亲切，适合生活分享' },
      { id: 'calm', name: '沉稳男声', description: '清晰、有条理，适合专业讲解' },
    ],
    captions: [...presets],
    fonts: [...fonts],
    library: state.preferences.library,
    materials: [],
    characters: [],
    music: [],
    soundEffects: [],
    executionMode: 'cloud',
  }
}

async function importMaterials(projectId: string) {
  const files = await pickFiles('video/*')
  const videos = await Promise.allSettled(files.map(readVideo))
  const materials = videos.flatMap((video, index) => {
    if (video.status === 'rejected') return []
    const { name, size } = files[index]!
    const id = vocaretLocal.id()
    vocaretLocal.ephemeral.set(id, files[index]!)
    const words = { name, title: name.replace(/\.[^.]*$/, ''), category: '未分类', description: '', tags: [] }
    const state = { kind: '视频', state: '可用', analysisStatus: 'pending', fileBytes: size, size }
    return [{ id, projectId, videoId: id, ...words, ...state, ...video.value } as unknown as MaterialView]
  })
  return { imported: materials.length, skipped: files.length - materials.length, materials }
}

const platformAccount = (id: unknown) => state.accounts.find(account => account.id === id)!

const publishing: Record<string, (...args: unknown[]) => unknown> = {
  addPlatformAccount: refuse('暂时无法打开平台登录窗口，请稍后重试'),
  loginPlatform: refuse('平台登录将在正式客户端中接入，当前未发起授权'),
  openPlatformBackend: refuse('当前未连接平台后台'),
  removePlatformAccount: id => void (state.accounts = state.accounts.filter(account => account.id !== id)),
  savePlatformAccount: (id, patch) => Object.assign(platformAccount(id), patch),
  checkPlatformAccount: id =>
    Object.assign(platformAccount(id), { checkedAt: Date.now(), loginMessage: '请先登录平台账号' }),
  checkAllPlatformAccounts: () => ({ checked: state.accounts.length }),
  savePublishDraft(workId, fields) {
    const { drafts } = state.publishQueue
    let draft = drafts.find(known => known.workId === workId)
    if (!draft) drafts.push((draft = { id: vocaretLocal.id(), workId: String(workId) }))
    return Object.assign(draft, fields)
  },
  revealOutput(workId) {
    const { url, title, extension = 'mp4' } = state.works.find(({ id }) => id === workId) ?? {}
    if (!url) throw new Error('成片文件不可用，请重新生成')
    Object.assign(document.createElement('a'), { href: url, download: `${title}.${extension}` }).click()
  },
}

const ofProject = ({ works, projects }: FrontendState, projectId: string) =>
  works.filter(work => work.projectId === projectId || !projects.some(({ id }) => id === work.projectId))

const silent = () => () => {}

const operations: Partial<CreatorHost> = {
  live: false,
  platform: 'browser',
  nativeTitlebar: true,
  onProgress: silent,
  onAccountSynced: silent,
  onWindowState: silent,
  account: async () => account,
  knownAccount: async () => account,
  accountHistory: async () => ({ items: [] }),
  appInfo: async () => ({
    name: '岚音',
    version: '',
    dataDirectory: '岚音口播/本机工程',
    supportEmail: '',
    paymentGateway: '',
  }),
  activateRecovery: async () => true,
  resources: async () => resources(),
  taskSnapshot: async () => ({ at: 0, tasks: [] }),
  importMaterials,
  analyzeMaterial: refuse('请在素材详情中补充内容描述，视频理解服务尚未连接'),
  deleteLocal: refuse('请在最新版客户端中清理本地文件'),
  publishingSnapshot: async projectId => {
    const works = ofProject(state, projectId)
    const none = { drafts: [], deliveries: [] }
    return { tasks: works, works, publishing: none, publishQueue: none, platformAccounts: [], platformLogins: [] }
  },
  async publishingCall(name, args) {
    const answer = await (publishing[name] ?? refuse('此功能暂不可用，请更新岚音口播后重试'))(...args)
    vocaretLocal.persist()
    return answer as never
  },
}

export const browserHost = new Proxy(operations as CreatorHost, {
  get: (known, name) => Reflect.get(known, name) ?? refuse('此功能暂不可用，请更新岚音口播后重试'),
})
