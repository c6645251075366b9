import type { MusicInput } from '../../shared/library/music.ts'
import type { LibrarySettings } from '../../shared/library/preferences.ts'
import type { PublishingOperation, PublishingOperations } from '../../shared/publishing/operations.ts'
import { publishingRoutes, shell } from '../state/shell-state.ts'
import { vocaretLocal } from '../state/store.ts'
import type { Asset, Project, ProjectDraft, WorkspaceSnapshot } from '../state/types.ts'
import { keepAccount, knownAccount, readAccount } from './account.ts'
import { host } from './bridge.ts'
import { deleteLocal } from './deletion.ts'
import { vocaretLive } from './live.ts'
import { knownPublishing, readPublishing } from './publishing.ts'
import { workspaceSnapshot } from './snapshot.ts'

// What the screens ask for, whether the page answers it from its own state or the back end does.

const { state } = vocaretLocal

/** Every call of publishing is passed on by its name. */
const PUBLISHING: Record<PublishingOperation, true> = {
  importWorks: true,
  addPlatformAccount: true,
  savePlatformAccount: true,
  saveGlobalPublishDefaults: true,
  syncGlobalPublishDefaults: true,
  savePlatformPublishDefaults: true,
  checkAllPlatformAccounts: true,
  fillPlatformCredentials: true,
  checkPlatformAccount: true,
  openPlatformBackend: true,
  loginPlatform: true,
  removePlatformAccount: true,
  savePublishDraft: true,
  togglePublishSound: true,
  choosePublishCover: true,
  capturePublishCover: true,
  importDroppedPublishCover: true,
  cropPublishCover: true,
  discardPublishCover: true,
  syncWorkName: true,
  retryWorkNameSync: true,
  generatePublishDraft: true,
  publishWork: true,
  publishBatch: true,
  cancelPublish: true,
  cancelAllPublishes: true,
  publishPreview: true,
  expandPublish: true,
  collapsePublish: true,
  approvePublish: true,
  resumePublish: true,
  resumePublishes: true,
  reconcilePublish: true,
  refreshBilibiliPartitions: true,
  checkPublish: true,
  revealOutput: true,
  previewArchiveLibrary: true,
  archiveLibrary: true,
  libraryTrash: true,
  restoreLibrary: true,
  previewPurgeLibrary: true,
  purgeLibrary: true,
}

type PublishingCalls = {
  [Name in PublishingOperation]: (
    ...args: Parameters<PublishingOperations[Name]>
  ) => Promise<ReturnType<PublishingOperations[Name]>>
}

const publishing = Object.fromEntries(
  Object.keys(PUBLISHING).map(name => [
    name,
    (...args: never) => host.publishingCall(name as PublishingOperation, args),
  ]),
) as PublishingCalls

/** Nothing that can't be seen, but for what makes one emoji of several. */
const VISIBLE = /^(?:[^\p{Cc}\p{Cf}<>]|\u200D(?=\p{Extended_Pictographic})){1,80}$/u

function projectName(typed: string): string {
  const name = typed.trim()
  if (!VISIBLE.test(name)) throw new Error('工程名称需为1–80个可见字符')
  return name
}

/** The system's programs answer why something was not shown, in words of their own. */
async function opened(problem: Promise<string>, message: string): Promise<void> {
  if (await problem) throw new Error(message)
}

let info: ReturnType<typeof host.appInfo> | undefined

export const kesto = {
  ...publishing,
  platform: host.platform,

  /** The open project as the screens read it. */
  async snapshot(projectId: string): Promise<WorkspaceSnapshot> {
    if (vocaretLive.ready) await vocaretLive.refreshTasks()
    const account = await knownAccount()
    if (vocaretLive.uiReady) readAccount().catch(() => {}) // its listeners show what is newer
    const info = await kesto.appInfo()
    const publishing = publishingRoutes.includes(shell.route)
      ? await readPublishing(projectId)
      : knownPublishing(projectId)
    return workspaceSnapshot(state, projectId, account, info, publishing)
  },

  /** Asked once; a failed answer is asked for again. */
  appInfo() {
    info ??= host.appInfo().catch(error => {
      info = undefined
      throw error
    })
    return info
  },

  accountRefresh: readAccount,
  async accountSessionCheck() {
    const account = await readAccount()
    return { loggedIn: account.loggedIn, account }
  },
  /** The back end knows its server; the first argument is for callers that still name one. */
  async accountLogin(_server: string, username: string, password: string, confirm?: boolean) {
    const account = keepAccount(await host.accountLogin({ username, password, confirm }))
    delete vocaretLive.resources.tasksAt // some tasks are shown to their owner alone
    await vocaretLive.reloadLibrary().catch(() => {}) // this user's own voices; the next reload has them too
    return account
  },
  accountLogout: async () => keepAccount(await host.accountLogout()),
  accountUpdateNickname: async (nickname: string) => keepAccount(await host.accountNickname(nickname)),
  accountHistory: (cursor?: string, limit?: number) => host.accountHistory({ cursor, limit }),
  accountRegister: host.accountRegister,
  accountForgotPassword: host.accountForgot,
  registrationCode: host.registrationCode,

  createProject(name: string): string {
    const id = vocaretLocal.id()
    state.projects.push({ id, name: projectName(name), created_at: Date.now() })
    state.projectPeople[id] = []
    vocaretLive.furnish(id)
    vocaretLocal.persist()
    return id
  },

  async renameProject(id: string, newName: string): Promise<Project> {
    const name = projectName(newName)
    const project = state.projects.find(project => project.id === id)
    if (!project) throw new Error('工程不存在')
    const before = project.name
    project.name = name
    try {
      await vocaretLocal.persist()
    } catch (error) {
      project.name = before
      throw error
    }
    return project
  },

  deleteProject: (id: string) => deleteLocal('project', id),

  async saveDraft(projectId: string, draft: ProjectDraft): Promise<void> {
    state.drafts[projectId] = draft
    await vocaretLocal.persist()
  },

  voices: () => state.voices,

  async createVoice(...request: Parameters<typeof host.createVoice>): Promise<string | null> {
    const id = await host.createVoice(...request)
    if (id) await vocaretLive.reloadLibrary()
    return id
  },

  async removeVoice(id: string): Promise<void> {
    await host.removeVoice(id)
    for (const draft of Object.values(state.creatorDrafts)) if (draft.voice === id) draft.voice = ''
    await vocaretLive.reloadLibrary()
  },

  async saveLibrary(settings: LibrarySettings): Promise<LibrarySettings> {
    const library = await host.saveLibrary({ ...settings, defaultVoice: settings.defaultVoice || '' })
    state.preferences.library = library
    await vocaretLive.reloadLibrary()
    return library
  },

  /** Without files the back end lets the user choose some; so do the other imports. */
  async importMusic(...request: Parameters<typeof host.importMusic>) {
    const answer = await host.importMusic(...request)
    vocaretLive.applyMaterials(answer.materials)
    return answer
  },

  async generateMusic(projectId: string, input: MusicInput): Promise<string> {
    const id = await host.generateMusic(projectId, input)
    await vocaretLive.refreshTasks()
    return id
  },

  resumeMusic: host.resumeMusic,

  async importAssets(...request: Parameters<typeof host.importMaterials>) {
    const answer = await host.importMaterials(...request)
    vocaretLive.applyMaterials(answer.materials)
    return answer
  },

  creationsShowing: host.creationsShowing,

  async analyzeContent(id: string): Promise<{ ok: true }> {
    vocaretLive.applyMaterials(await host.analyzeMaterial(id))
    return { ok: true }
  },

  async saveAsset(id: string, patch: Partial<Asset>): Promise<Asset | undefined> {
    if (id.startsWith('material-')) await host.saveMaterial(id, patch)
    const asset = vocaretLocal.asset(id)
    if (asset) Object.assign(asset, patch)
    vocaretLocal.persist()
    return asset
  },

  async removeAsset(id: string) {
    if (id.startsWith('sfx-')) throw new Error('内置音效不可删除')
    const answer = await deleteLocal('material', id)
    for (const draft of Object.values(state.creatorDrafts)) {
      if (draft.music === id) draft.music = ''
      draft.materials = draft.materials?.filter(material => material !== id)
    }
    vocaretLocal.persist()
    return answer
  },

  windowAction: host.windowAction,
  windowState: host.windowState,
  onWindowState: host.onWindowState,
  openData: () => opened(host.openData(), '数据目录未能打开，请在文件管理器中查看'),
  openOfficialWebsite: () => opened(host.openOfficialWebsite(), '浏览器未能打开，请稍后重试'),
  quitApp: host.quitApp,
  checkUpdate: () => Promise.reject(new Error('岚音口播更新服务尚未配置，请通过云帆星图官网获取新版本')),
}
