import type { OutputFrame } from './creation/output-frame.ts'
import type { WriteInput } from './creation/writing-request.ts'
import type { PersonProfile } from './library/avatar-profile.ts'
import type { FaceDetection, SoundEffectEntry } from './library/catalog.ts'
import type { Character, CharacterView, Material, MaterialView } from './library/library.ts'
import type { MediaInfo } from './library/media.ts'
import type { LibrarySettings, Preferences } from './library/preferences.ts'
import type { RoutingSnapshot } from './tasks/routing.ts'
import type { TaskView } from './tasks/task.ts'
import type { SubtitleFont, SubtitlePreset, SubtitleStyle } from './video/subtitle-types.ts'
import type { VisualElementSelection } from './video/visual-elements.ts'

// Everything the page keeps for the user, saved by the back end as one file, and what the page is told at its start.
// Times are in ms since 1970.

export interface Project {
  id: string
  name: string
  created_at: number
  origin?: 'example' | 'legacy'
}

export interface Voice {
  id: string
  name: string
  description?: string
  url?: string // none when its recording is gone
  referencePreset?: boolean
  custom?: boolean // the user's own
  avatarTaskId?: string // the digital person that speaks with it
}

/** One presenter video of a person. */
export interface Appearance {
  id: string
  sourceCharacterId?: string // the presenter of the back end that holds the video
  name: string
  voiceId: string
  description: string
  video: string
  url: string
  poster: string
  width?: number
  height?: number
  duration?: number
  fileBytes?: number
  fileName?: string
  localFile?: boolean // made in the page from a picked file
  detection?: unknown
  analysis?: Character['analysis']
  avatarTaskId?: string
}

export interface Person {
  id: string
  originProjectId: string // empty: every project may show this person
  name: string
  voice: string
  description: string
  appearances: Appearance[]
}

/** A material or a piece of music in a project's library. */
export interface Asset extends Partial<Omit<Material, 'id' | 'kind'>> {
  id: string
  kind: Material['kind']
  name?: string
  state?: '可用'
  url?: string
  poster?: string
  metadata?: { video?: boolean; audio?: boolean; width?: number; height?: number; duration?: number; error?: unknown }
  fileBytes?: number
  size?: number
}

export interface Creation {
  id: string
  projectId: string
  createdAt: number
  updatedAt: number
  batchId?: string // made with others, as the one at this place among so many
  batchIndex?: number // from 1
  batchCount?: number
}

/** Every choice that the user made for a creation. Stored drafts may lack fields until they are first opened. */
export interface CreatorDraft {
  schema: number
  title: string
  projectId?: string
  quality: 'standard' | 'high'
  resolution: string
  aspectRatio: string
  formatChosen: boolean
  planId: string
  step: 0 | 1 | 2
  person: string
  appearance: string
  voice: string
  emotionPreset: string
  emotionText: string
  emotionStrength: number
  durationFactor: number
  direction: string
  script: string
  subtitle: string
  color: string
  music: string
  volume: number
  style: 'clean' | 'title' | 'highlight' | 'product' | 'elements'
  materialMode: 'smart' | 'manual'
  materials: string[]
  disabledEffects: number[]
  soundMode: 'off' | 'light' | 'rich'
  soundVolume: number
  visualDefaultsVersion: number
  visualElements: VisualElementSelection | null
  openSection: string
  retainedMainId?: string
  appearanceChangedAt?: number
  voiceChangedAt?: number
  previousScript?: string
  writer?: WriterState
  /** What it was to be about, and its place in its batch. */
  subject?: string
  autopilotId?: string
  autopilotTaken?: boolean // its finished video stands in the draft
  /** Composing again from this plan; the id stays until an answer comes, so that a second call is the same one. */
  recomposeRequest?: { planId: string; requestId: string }
  /** Its video is being saved for this user: when the application ends before that is done, the next start does it. */
  saving?: { user?: string; planId: string; snapshot: CreationSnapshot }
}

/** The script writer as it was left. */
export interface WriterState {
  direction: string
  templateId: string
  duration: number
  tone: string
  text: string
  view: 'config' | 'result'
  resultOptions?: Partial<WriteInput> // what the text was asked for with
}

/** The choices of a creation at the moment when something was made from them. */
export interface CreationSnapshot {
  script: string
  title: string
  voiceId?: string
  outputFrame?: OutputFrame
  projectId?: string
  [choice: string]: unknown
}

/** A row of the creation queue. */
export interface CreationJob {
  id: string
  projectId?: string
  creationId?: string
  title: string
  createdAt: number
  snapshot: Pick<CreationSnapshot, 'outputFrame' | 'projectId'>
  status: 'success' | 'failed' | 'queued' | 'running'
  stage: string
  error: string
  progress: number
  workId?: string
}

export interface MusicJob {
  id: string
  project?: string
  name?: string
  targetDuration?: number
  status: 'success' | 'running' | 'paused' | 'failed'
  error: string
  assetId?: string
}

/** A finished video that the user kept. */
export interface Work {
  id: string
  projectId: string
  creationId?: string
  title: string
  status: string
  type: string
  url?: string
  outputId?: string
  artifacts?: Record<string, string>
  extension?: string
  output_path?: string
  outputBytes?: number | null
  created_at?: number
  finished_at?: string | null
  progress?: number
  config?: string
  snapshot?: CreationSnapshot
  saveState?: 'pending' | 'saved'
  sourceKind?: 'talk'
  media?: Partial<MediaInfo> & Pick<MediaInfo, 'duration'>
  poster?: string
  [field: string]: unknown
}

/** The clips that a project strings together. */
export interface ProjectDraft {
  clips: { assetId: string; start: number; end: number; mute: boolean }[]
  cues?: unknown[]
  resolution: '1080p' | '720p'
  ratio: '16:9' | '9:16' | '1:1'
  mute: boolean
}

/** What the user had chosen for the next creation when leaving a project. */
export interface ProjectCreationDraft {
  direction: string
  script: string
  voice: string
  person: string
  appearance: string
  mode: string
  subtitle: string
  color: string
  creationId?: string // the one that was open
}

/** What the user has set for a digital person, and how far they are with it. */
export interface AvatarSettings {
  name: string
  person: PersonProfile
  sceneCustom: boolean // typed by the user
  description: string
  ratio: string
  referenceId: string // a picture of the user's own
  referenceName: string
  imageTaskId: string // the tasks that it follows now; empty when there are none
  videoTaskId: string
  profileTaskId: string
  profileAppliedId: string // the suggestion that `person` was last taken from
  portraitDirty: boolean // the picture shows other settings than these
  stage: 'portrait' | 'video'
  duration: number // seconds
  resolution: '768P' | '2K'
  handMotion: 'LOW' | 'MEDIUM' | 'HIGH'
  narration: string
  voiceId: string
  detection?: FaceDetection // of the finished video
  saved: boolean // it has become a presenter
}

/** A digital person in the making: from written settings, or from a picture. Each way keeps its own. */
export interface AvatarDraft extends AvatarSettings {
  owner: string
  mode: 'text' | 'reference'
  variants: { text?: AvatarSettings; reference?: AvatarSettings } // as they were last left
}

/** A caption style to choose from: a built-in one, or the user's own. */
export type Caption = SubtitlePreset & Partial<SubtitleStyle>

export type PagePreferences = Pick<Preferences, 'mode' | 'creation' | 'library'>

export interface PlatformAccount {
  id: string
  [field: string]: unknown
}

export interface PublishQueue {
  drafts: { id: string; workId: string; [field: string]: unknown }[]
  deliveries: unknown[]
}

/** All that the page keeps, saved as one JSON object. Maps are keyed by project id unless said. */
export interface FrontendState {
  projects: Project[]
  exampleProjectId: string
  people: Person[]
  projectPeople: Record<string, string[]> // the first one is the active person
  removedAppearances: Record<string, string[]> // written by the back end only
  voices: Voice[]
  assets: Record<string, Asset[]>
  works: Work[]
  jobs: CreationJob[]
  liveMusicJobs: MusicJob[]
  liveResources?: { captions: Caption[]; fonts: readonly SubtitleFont[] }
  creations: Creation[]
  creatorDrafts: Record<string, Partial<CreatorDraft>> // by creation id
  deletedCreationIds: string[]
  drafts: Record<string, ProjectDraft>
  creation: Record<string, ProjectCreationDraft>
  avatarDrafts: Record<string, AvatarDraft>
  avatarNames: Record<string, string> // by task id
  trash?: { assets?: { id: string }[] }
  accounts: PlatformAccount[]
  publishQueue: PublishQueue
  preferences: PagePreferences
  exampleProjectSelectPending?: boolean
  exampleSampleCharacterIds?: string[]
  exampleSampleNames?: Record<string, string>
  projectDefaultsVersion?: number
  exampleContentVersion?: number
}

/** The state as it lies on disk: what earlier versions and a first start did not know is missing. */
export type StoredState = Pick<FrontendState, 'projects' | 'works'> & Partial<FrontendState>

/** Music as the back end lists it: its own pieces have no project. */
export interface Music extends Partial<MaterialView> {
  id: string
  name?: string
  url: string
  duration?: number
  category?: string
}

export type SoundEffect = Pick<SoundEffectEntry, 'id' | 'name' | 'category' | 'sourceId' | 'duration'> & { url: string }

/** What the page's first list shows: the newest creations of a project. */
export interface FirstList extends Pick<HostResources, 'tasks' | 'characters'> {
  projectId: string
  frontendState: StoredState
}

/** What the back end tells the page at its start. */
export interface HostResources {
  frontendState: StoredState | null
  tasks: TaskView[]
  tasksAt?: number // names that list
  gone?: string[] // tasks that were deleted, when the list tells only what is new
  voices: Voice[]
  captions: Caption[]
  fonts: readonly SubtitleFont[]
  library: LibrarySettings
  materials: MaterialView[]
  characters: CharacterView[]
  music: Music[]
  soundEffects: SoundEffect[]
  executionMode: 'local' | 'cloud'
  routing?: RoutingSnapshot
}
