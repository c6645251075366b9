import type {
  AccountSnapshot,
  PaymentChannel,
  PaymentChannelConfig,
  RechargeOrder,
} from '../../shared/account/account.ts'
import type { TextResult, WriteInput } from '../../shared/creation/writing-request.ts'
import type { WindowAction, WindowState } from '../../shared/host-operations.ts'
import type { LibrarySettings } from '../../shared/library/preferences.ts'
import type { SpeechRequest } from '../../shared/narration/speech-request.ts'
import type { AvatarCapabilities, TalkCapabilities } from '../../shared/narration/talk-capabilities.ts'
import type { TalkPlan } from '../../shared/narration/talk-cuts.ts'
import type { TalkRequest } from '../../shared/narration/talk-request.ts'
import type { TaskResult, TaskView } from '../../shared/tasks/task.ts'
import type { RenderConfig } from '../../shared/video/render-config.ts'
import type { RenderPlan } from '../../shared/video/render-plan.ts'
import type {
  CharacterView,
  FrontendState,
  HostResources,
  MaterialView,
  RoutingSnapshot,
  WorkspaceSnapshot,
} from '../state/types.ts'
import { browserHost } from './browser-host.ts'

// The way to the back end. Only this module reads it from the window; a stand-in can take its place there.

/** What the back end tells as it happens. */
export type ProgressEvent =
  (TaskView & { projectId?: string }) | { operation: 'material'; materials: MaterialView[] } | LibraryImport

export interface LibraryImport {
  operation: 'library-import'
  kind: 'character' | 'image' | 'video'
  stage: 'reading' | 'poster' | 'saving' | 'saved'
  fileName: string
  total: number
  completed: number
}

export interface CleanupRequest {
  kind: 'project' | 'creation' | 'material' | 'appearance' | 'work' | 'avatar-task' | 'example'
  id: string
  projectId?: string
  archivePending?: boolean
  frontendState: string
}

export interface CleanupResult {
  frontendState: FrontendState
  removedBytes: number
  removedFiles: number
}

export interface ImportResult {
  imported: number
  skipped: number
  analysisPending?: number
  materials: MaterialView[]
}

type Unsubscribe = () => void
interface Owner {
  projectId: string
  creationId: string
}

/** The first seconds of a creation in its style: a page that plays by itself, or a video. */
export interface StylePreviewResult {
  id: string // the task that holds the plan
  plan: RenderPlan
  duration: number
  html?: string
  url?: string
  width?: number
  height?: number
}

export interface CreatorHost {
  readonly live: boolean
  readonly platform: string
  readonly nativeTitlebar: boolean

  onProgress(listener: (event: ProgressEvent) => void): Unsubscribe
  onAccountSynced(listener: (account: AccountSnapshot) => void): Unsubscribe
  onWindowState(listener: (state: WindowState) => void): Unsubscribe
  windowAction(action: WindowAction): Promise<WindowState | { closed: true }>
  windowState(): Promise<WindowState>

  account(): Promise<AccountSnapshot>
  accountLogin(values: { username: string; password: string; confirm?: boolean }): Promise<AccountSnapshot>
  accountLogout(): Promise<AccountSnapshot>
  accountHistory(page: { cursor?: string; limit?: number }): Promise<{ items: unknown[]; [field: string]: unknown }>
  accountNickname(nickname: string): Promise<AccountSnapshot>
  accountRegister(values: object): Promise<unknown>
  registrationCode(email: string): Promise<unknown>
  accountForgot(email: string): Promise<unknown>
  paymentConfig(): Promise<Record<PaymentChannel, PaymentChannelConfig>>
  paymentCreate(order: object): Promise<RechargeOrder>
  paymentStatus(order: { channel: PaymentChannel; id: string; query?: boolean }): Promise<RechargeOrder>
  avatarCapabilities(): Promise<AvatarCapabilities>

  publishingCall(name: string, args: unknown[]): Promise<unknown>
  publishingSnapshot(projectId: string): Promise<Partial<WorkspaceSnapshot>>

  appInfo(): Promise<{ name: string; version: string; dataDirectory: string }>
  quitApp(): Promise<void>
  openData(): Promise<string>
  openOfficialWebsite(): Promise<void>
  activateRecovery(): Promise<true>
  resources(firstState?: string): Promise<HostResources>
  saveState(serialized: string): Promise<true>
  /** Returns when the state is on disk; only for a window that is about to close. */
  saveStateSync(serialized: string): true
  deleteLocal(request: CleanupRequest): Promise<CleanupResult>

  localSnapshot(): Promise<RoutingSnapshot & { [field: string]: unknown }>
  localMode(mode: string): Promise<never>
  localResources(request: { action: string; root?: string }): Promise<unknown>
  localDirectory(): Promise<string | null>
  videoCapabilities(): Promise<TalkCapabilities>

  write(request: WriteInput): Promise<TextResult>
  speech(request: SpeechRequest): Promise<TaskResult>
  talkPlan(request: Owner & { speechId: string }): Promise<TalkPlan>
  talk(request: TalkRequest): Promise<TaskResult>
  render(config: RenderConfig): Promise<TaskResult>
  preparePackaging(config: RenderConfig): Promise<TaskResult>
  recompose(request: Owner & { planId: string; requestId: string }): Promise<TaskResult>
  editPackaging(request: Owner & { planId: string; edits: object }): Promise<TaskResult>
  editablePreview(request: Owner & { planId: string }): Promise<TaskResult>
  finalizePackaging(request: Owner & { planId: string }): Promise<TaskResult>
  retryPlanning(taskId: string): Promise<TaskResult>
  previewStyle(config: RenderConfig): Promise<StylePreviewResult>
  previewOption(config: RenderConfig): Promise<unknown>
  resumeTask(taskId: string): Promise<unknown>
  taskSnapshot(): Promise<TaskView[]>
  exportMedia(mediaId: string): Promise<{ saved: boolean }>
  exportBundle(request: { taskId: string; title: string }): Promise<{ saved: boolean; files?: string[] }>
  autopilot(input: object): Promise<TaskResult>
  autopilotBatch(input: object): Promise<TaskView>
  autopilotBatchControl(request: { id: string; action: 'pause' | 'resume' }): Promise<TaskView>

  avatarSuggest(input: object): Promise<TaskView>
  avatarReference(file?: File): Promise<unknown>
  avatarImage(input: object): Promise<TaskView>
  avatarVideo(input: object): Promise<TaskView>
  avatarSave(input: object): Promise<{ character: CharacterView; characters: CharacterView[]; task: TaskView }>
  avatarResume(taskId: string): Promise<true>

  saveLibrary(settings: LibrarySettings): Promise<LibrarySettings>
  userVoices(): Promise<unknown[]>
  createVoice(name: string, file?: File): Promise<string | null>
  removeVoice(id: string): Promise<unknown>
  importMusic(projectId: string, files?: File[]): Promise<{ imported: number; materials: MaterialView[] }>
  generateMusic(projectId: string, input: object): Promise<string>
  resumeMusic(taskId: string): Promise<true>
  analyzeCharacter(request: { id: string; projectId: string }): Promise<{
    character: CharacterView
    characters: CharacterView[]
  }>
  saveCharacterMetadata(request: { id: string; detection: unknown }): Promise<unknown>
  importCharacter(file: File): Promise<{ characters: CharacterView[]; character?: CharacterView | null }>
  importCharacters(): Promise<CharacterView[]>
  importMaterials(projectId: string, kind?: 'image' | 'video', files?: File[]): Promise<ImportResult>
  saveMaterial(id: string, patch: object): Promise<MaterialView | null>
  removeMaterial(id: string): Promise<true>
  analyzeMaterial(id: string): Promise<MaterialView[]>
}

declare global {
  var creatorHost: CreatorHost | undefined
}

export const UNPREPARED = '本机资源准备失败，请重新启动客户端'

/** In the application's window a missing bridge is a fault: every call fails, and with the first one the start. */
const missing = new Proxy({ live: true, platform: '' } as CreatorHost, {
  get(fixed, name: string) {
    if (name in fixed) return Reflect.get(fixed, name)
    return name.startsWith('on') ? () => () => {} : () => Promise.reject(new Error(UNPREPARED))
  },
})

const ownWindow = () => ['127.0.0.1', 'localhost'].includes(globalThis.location?.hostname)

export const host = globalThis.creatorHost ?? (ownWindow() ? missing : browserHost)
