import type { AccountSnapshot, PaymentChannel, PaymentChannelConfig, RechargeOrder } from './account/account.ts'
import type { HistoryPage } from './account/history.ts'
import type { AutopilotRequest, BatchCounts, BatchRequest } from './creation/autopilot.ts'
import type { TextResult, WriteInput } from './creation/writing-request.ts'
import type {
  AvatarImageInput,
  AvatarProfileInput,
  AvatarReferenceView,
  AvatarSaveRequest,
  AvatarVideoInput,
} from './library/avatar.ts'
import type { FaceDetection } from './library/catalog.ts'
import type { Character, CharacterView, Material, MaterialView, PickedPresenter, UserVoice } from './library/library.ts'
import type { MusicInput } from './library/music.ts'
import type { LibrarySettings } from './library/preferences.ts'
import type { SpeechRequest } from './narration/speech-request.ts'
import type { AvatarCapabilities, TalkCapabilities } from './narration/talk-capabilities.ts'
import type { TalkPlan } from './narration/talk-cuts.ts'
import type { TalkRequest } from './narration/talk-request.ts'
import type { FirstList, HostResources, StoredState } from './page-state.ts'
import type { ProductSettings } from './product-settings.ts'
import type { PublishingOperation } from './publishing/operations.ts'
import type { PublishingMark, PublishingSnapshot } from './publishing/snapshot.ts'
import type { LocalSnapshot } from './tasks/routing.ts'
import type { TaskList, TaskResult, TaskView } from './tasks/task.ts'
import type { PackagingEdit } from './video/packaging-edit.ts'
import type { OptionPreviewRequest, PlanRequest, RenderConfig, StylePreview } from './video/render-config.ts'

/**
 * Everything that the page can ask of the back end, by name. The page's `creatorHost` and the handlers of the back end
 * are both typed from this one table. `Picked` is a file that the user dropped or picked: a File in the page, its path
 * in the back end.
 */
export interface Contract<Picked> {
  /** Asks the account server. */
  account(): AccountSnapshot
  /** Who is signed in as far as this machine knows: it asks nobody. */
  knownAccount(): AccountSnapshot
  accountLogin(values: { username: string; password: string; confirm?: boolean }): AccountSnapshot
  accountLogout(): AccountSnapshot
  accountHistory(page?: { cursor?: string; limit?: number }): HistoryPage
  accountNickname(nickname: string): AccountSnapshot
  accountRegister(values: object): unknown
  registrationCode(email: string): unknown
  accountForgot(email: string): unknown
  paymentConfig(): Record<PaymentChannel, PaymentChannelConfig>
  paymentCreate(order: PaymentOrder): RechargeOrder
  paymentStatus(order: { channel: PaymentChannel; id: string; query?: boolean }): RechargeOrder
  avatarCapabilities(): AvatarCapabilities

  /** Typed call by call in the table of publishing. */
  publishingCall(name: PublishingOperation, args: unknown[]): unknown
  /** Everything, or the news since an earlier answer, by its `at`. */
  publishingSnapshot(projectId: string, since?: PublishingMark): PublishingSnapshot

  appInfo(): AppInfo
  quitApp(): unknown
  /** Why the folder could not be shown; empty when it was. So does the web site. */
  openData(): string
  openOfficialWebsite(): string
  activateRecovery(): true
  /** Of a project, or of the one in which something was made last. Comes at once, however much there is. */
  firstList(projectId?: string): FirstList | null
  /**
   * Where the back end has no page state yet, the page brings the one that it would start with. A page that is at work names
   * its last list of tasks: it gets what is new, and not its own state.
   */
  resources(firstState?: string, tasksAt?: number): HostResources
  saveState(serialized: string): true
  deleteLocal(request: DeletionRequest & { frontendState: string }): DeletionResult

  localSnapshot(): LocalSnapshot
  localMode(mode: string): never
  localResources(request: { action: string; root?: string }): unknown
  localDirectory(): string | null
  videoCapabilities(): TalkCapabilities

  write(request: WriteInput): TextResult
  speech(request: SpeechRequest): TaskResult
  talkPlan(request: { speechId: string; projectId?: string; creationId?: string }): TalkPlan
  talk(request: TalkRequest): TaskResult
  render(config: RenderConfig): TaskResult
  preparePackaging(config: RenderConfig): TaskResult
  recompose(request: PlanRequest & { requestId: string }): TaskResult
  editPackaging(request: PlanRequest & { edits: PackagingEdit }): TaskResult
  editablePreview(request: PlanRequest): TaskResult
  finalizePackaging(request: PlanRequest): TaskResult
  retryPlanning(taskId: string, planOnly?: boolean): TaskResult
  previewStyle(config: RenderConfig): StylePreview
  previewOption(request: OptionPreviewRequest): { html: string }
  /** What the task answers when it ends; each operation has an answer of its own. */
  resumeTask(taskId: string): unknown
  /** What has become of the tasks since an earlier list, by its `at`; all of them without one. */
  taskSnapshot(since?: number): TaskList
  /** The tasks of a creation, with all that they hold. */
  creationTasks(creationId: string): TaskView[]
  /** The creations whose video shows a material. */
  creationsShowing(materialId: string): string[]
  /** Under the name that the user gave it, if there is one. */
  exportMedia(mediaId: string, name?: string): { saved: boolean }
  exportBundle(request: { taskId: string; title?: string }): { saved: boolean; files?: string[] }

  autopilot(request: AutopilotRequest): TaskResult
  autopilotBatch(request: BatchRequest): BatchView
  autopilotBatchControl(request: { id: string; action: 'pause' | 'resume' }): BatchView

  avatarSuggest(input: AvatarProfileInput): TaskView
  /** Without a file the user chooses one now; null when that is cancelled. So do the imports below. */
  avatarReference(file?: Picked): AvatarReferenceView | null
  avatarImage(input: Partial<AvatarImageInput>): TaskView
  avatarVideo(input: Partial<AvatarVideoInput>): TaskView
  avatarSave(request: AvatarSaveRequest): PresenterAnswer & { task: TaskView }
  avatarResume(taskId: string): true

  saveLibrary(settings: LibrarySettings): LibrarySettings
  userVoices(): (UserVoice & { url?: string })[]
  createVoice(name: string, file?: Picked): string | null
  removeVoice(id: string): true
  importMusic(projectId: string, files?: Picked[]): { imported: number; materials: MaterialView[] }
  generateMusic(projectId: string, input: MusicInput): string
  resumeMusic(taskId: string): true
  analyzeCharacter(request: { id: string; projectId?: string }): PresenterAnswer
  saveCharacterMetadata(request: { id: string; detection?: Partial<FaceDetection> }): Character
  /** What a picked video of a person is; fails when it can't become a presenter. */
  openPresenter(file: Picked): PickedPresenter
  /** Into a project that the presenter may have been taken out of before. So does the next one. */
  importCharacter(file: Picked, projectId: string): { characters: CharacterView[]; character?: CharacterView }
  /** `refused` says what was wrong with the first file that couldn't be used. */
  importCharacters(projectId: string): { characters: CharacterView[]; imported: string[]; refused?: string }
  importMaterials(projectId: string, kind?: 'image' | 'video', files?: Picked[]): MaterialImport
  saveMaterial(
    id: string,
    patch: Partial<Pick<Material, 'name' | 'title' | 'description' | 'tags'>>,
  ): MaterialView | null
  removeMaterial(id: string): true
  analyzeMaterial(id: string): MaterialView[]
}

/** What the main window answers itself, for the caption buttons that the page draws. */
export interface WindowContract {
  windowState(): WindowState
  windowAction(action: WindowAction): WindowState | { closed: true }
}

/** What the back end tells unasked, by the member that listens. */
export interface Pushes {
  onProgress: ProgressEvent
  onAccountSynced: AccountSnapshot
  onWindowState: WindowState
}
export type PushName = keyof Pushes

export interface AppInfo extends Pick<ProductSettings, 'supportEmail' | 'paymentGateway'> {
  name: string
  version: string
  dataDirectory: string
}

export interface PaymentOrder {
  channel: PaymentChannel
  amount_cents: number
  offer_id: string
  request_key: string
}

/** A thing that goes with all that only it used. */
export interface DeletionRequest {
  kind: 'creation' | 'project' | 'example-reset' | 'material' | 'appearance' | 'work' | 'avatar-task'
  id: string
  /** Of an appearance, or of a digital person that was not saved. */
  projectId?: string
  /** Of a creation: tasks whose end is open don't block it, they are detached. */
  archivePending?: boolean
}

export interface DeletionResult {
  frontendState: StoredState
  removedBytes: number
  removedFiles: number
}

export type BatchView = TaskView & { counts: BatchCounts }

export interface PresenterAnswer {
  character: CharacterView
  characters: CharacterView[]
}

export interface MaterialImport {
  imported: number
  skipped: number
  analysisPending?: number
  materials: MaterialView[]
}

/** A task that moved, a list that changed, or files on their way into the library. */
export type ProgressEvent =
  (TaskView & { projectId?: string }) | { operation: 'material'; materials: MaterialView[] } | LibraryImport

export interface LibraryImport {
  operation: 'library-import'
  kind: 'character' | 'image' | 'video'
  stage: 'reading' | 'poster' | 'saving' | 'saved'
  fileName?: string
  total?: number
  completed?: number
}

/** State of the main window. */
export interface WindowState {
  maximized: boolean
  fullscreen: boolean
}

export type WindowAction = 'minimize' | 'toggle-maximize' | 'close'

/** A failed operation, as the page's call throws it. */
export interface HostFailure {
  message: string
  code?: string
  status?: number
  balance?: number
  required?: number
  unitPrice?: number
  priceVersion?: number
  retryAfter?: number
}

/** The reply of an operation that failed. */
export interface HostError extends HostFailure {
  __vocaretError: true
}
