import type { HardwareReport, PublicBundleSnapshot } from '../../shared/tasks/routing.ts'
import type { SubtitleFont, SubtitlePreset, SubtitleStyle } from '../../shared/video/subtitle-types.ts'

// All that the studio asks of a back end, and the records that come of it.

export interface Voice {
  id: string
  name: string
  custom?: boolean
  url?: string
}

/** As whom a project speaks. */
export interface Persona {
  id: string
  name: string
  updated_at?: string // also its version
  voice?: string
  voiceName?: string
  position?: string
  audience?: string
  direction?: string
  tone?: string
  avoid?: string
}

export interface Material {
  id: string
  name: string
  kind: '视频' | '图片' | '音频'
  state: string
  url: string
  poster?: string
  category?: string
  description?: string
  analysisStatus?: string
  size?: number
  mtime?: number
  analysis?: { size?: number; mtime?: number } | null // of the file that it was made for
  metadata?: { video?: boolean; width?: number; height?: number; duration?: number }
}

export interface Template {
  id: string
  name: string
  structure?: string
  visuals?: string
}

export interface TemplateGroup {
  id: string
  name: string
  description?: string
  children?: readonly Template[]
}

/** What a step costs, as the account's price list has it. */
export interface PriceRow {
  capability: string
  credits: number
  quantity: number
  unit: string
  configured?: boolean
}

/** A video of a presenter. */
export interface Appearance {
  id: string
  name: string
  description?: string
  video: string
  poster?: string
  width: number
  height: number
  duration: number
  voiceId?: string
}

export interface Presenter {
  id: string
  name: string
  description: string
  voice: string
  appearances: Appearance[]
}

/** What was chosen for one narration by a presenter. */
export interface QuickChoices {
  person: string
  appearance: string
  mode: 'batch' | 'fine' // from a direction, or with a script
  direction: string
  script: string
  voice: string // empty: the presenter's own
  subtitle: 'clean' | 'warm' | 'none'
  color: string
  filterPerson: string
}

/** Everything of one project that the studio shows; it comes whole. */
export interface StudioData {
  account: { loggedIn: boolean; user: { id?: string; username?: string } | null; pricing: PriceRow[] }
  projects: { id: string; name: string }[]
  personas: Persona[]
  activePersonaId: string
  assets: Material[]
  videoTemplates: readonly TemplateGroup[]
  subtitlePresets: readonly SubtitlePreset[]
  subtitleFonts: readonly SubtitleFont[]
  /** As a task store or the page's own state keeps them. */
  creationQueue: object[]
  /** Where things are made. */
  mode?: 'cloud' | 'local'
  people: Presenter[]
  plan?: CreationPlan // as it was saved
  choices?: QuickChoices // as they were left
  resolution: string // that new videos begin with
}

export interface CreationBatchForm {
  videoCount: number
  shotCount: number
  resolution: string
  ratio: string
  voice: string
  bgmId: string
  voiceVolume: number // from 0 to 2
  bgmVolume: number
  brief: string
  subtitleStyle: Partial<SubtitleStyle>
  templateId: string
  templateGroup: string
}

export interface CreationShot {
  id: string
  assetId: string
  text: string
  /** What stands below the picture, where it differs from the narration; an empty text is none. */
  subtitleText?: string
  keywords: string[]
}

export interface CreationPlan {
  brief: string
  shots: CreationShot[]
  outputRatio: string
  subtitleStyle: Partial<SubtitleStyle>
  count: number
  templateId?: string
  personaVersion?: string
}

export interface CreationEditInput {
  voice: string
  bgmId: string
  resolution: string
  ratio: string
  voiceVolume: number
  bgmVolume: number
  subtitleStyle: Partial<SubtitleStyle>
}

export interface CreationEdit {
  plan: CreationPlan
  input: CreationEditInput
  revision: string
}

/** One creation with what can be changed of it. */
export interface CreationEditContext {
  taskId: string
  canEdit: boolean
  regenerationBlockedReason?: string
  /** A rewrite of its shots whose end nobody knows yet. */
  planRewrite?: { status: string; canRetry?: boolean }
  revision: string
  task: { status: string; output_path?: string | null; title?: string }
  assets: Material[]
  musicAssets?: { id: string; name: string }[]
  plan: CreationPlan
  input: Partial<CreationEditInput>
}

/** The resource pack, and the disks that it can lie on where they are known. */
export interface ResourceState extends PublicBundleSnapshot {
  hardware: HardwareReport & { disks?: { path: string; freeBytes: number }[] }
}

export interface StudioServices {
  platform: string
  snapshot(projectId: string): Promise<StudioData>
  voices(mode: string): Promise<Voice[]>
  /** The finished video of a creation, as a player takes it. */
  outputPreview(id: string): string
  revealOutput(id: string): Promise<unknown>
  importMaterials(projectId: string): Promise<{ imported: number }>
  /** Asks for a name and answers the id of the project; none when the user thought better of it. */
  newProject(): Promise<string | undefined>

  createAIBatch(projectId: string, form: CreationBatchForm): Promise<{ taskIds: string[] } | undefined>
  retryTask(id: string): Promise<unknown>
  cancelTask(id: string): Promise<unknown>

  creationTaskEditor(id: string): Promise<CreationEditContext>
  saveCreationTaskEdit(id: string, edit: CreationEdit): Promise<CreationEditContext>
  rewriteCreationTaskPlan(id: string, edit: CreationEdit): Promise<CreationEditContext>
  regenerateCreationTask(id: string, edit: CreationEdit & { replaceOriginal: boolean }): Promise<unknown>

  generatePersona(projectId: string, prompt: string): Promise<Partial<Persona>>
  /** Without an id a new one is made. Answers its id. */
  savePersona(projectId: string, persona: Omit<Persona, 'id'> & { id?: string }): Promise<string>
  selectPersona(projectId: string, id: string): Promise<unknown>
  generatePlan(projectId: string, brief: string, wish: { templateId: string; count: number }): Promise<CreationPlan>
  savePlan(projectId: string, plan: CreationPlan): Promise<unknown>
  aiTask(projectId: string, request: CreationEditInput & { plan: CreationPlan }): Promise<string>
  saveCreationDefaults(defaults: { resolution: string }): Promise<unknown>
  /** Keeps the presenters of a project as they are now. */
  savePeople(projectId: string, people: Presenter[]): Promise<unknown>
  saveChoices(projectId: string, choices: QuickChoices): Promise<unknown>

  setMode(mode: 'cloud'): Promise<unknown>
  modelResourceSnapshot(refresh: boolean): Promise<ResourceState>
  modelResourceDisk(path: string): Promise<ResourceState>
  modelResourceBundleAction(action: 'enable' | 'repair'): Promise<unknown>
  modelResourcePause(): Promise<unknown>
  modelResourceDirectory(): Promise<unknown>

  /** Why something can't be done here at all: its button says so, and isn't there to fail. */
  refusals: Partial<Record<keyof StudioServices, string>>
  /** Shows a failure in a way of its own, such as the way to more credits. */
  takeFailure(failure: unknown): boolean
}
