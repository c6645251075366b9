import type { AccountSnapshot } from '../../shared/account/account.ts'
import type {
  Asset,
  Caption,
  CreationJob,
  MusicJob,
  PagePreferences,
  Person,
  Project,
  ProjectDraft,
} from '../../shared/page-state.ts'
import type { PublishingSnapshot } from '../../shared/publishing/snapshot.ts'
import type { SubtitleFont } from '../../shared/video/subtitle-types.ts'

export type { CharacterView, MaterialView } from '../../shared/library/library.ts'
export type * from '../../shared/page-state.ts'
export type { RoutingSnapshot } from '../../shared/tasks/routing.ts'

export interface QueueRow extends CreationJob {
  projectName: string
  templateName: string
  batchName: string
  ratio: string
  resolution: string
  outputBytes: number | null
  output_path: string
}

/** What the screens read of the open project, with all that publishing has told of it so far. */
export interface WorkspaceSnapshot extends PublishingSnapshot {
  version: string
  projects: Project[]
  account: AccountSnapshot
  preferences: PagePreferences
  assets: Asset[]
  personas: (Person & { config: string })[]
  activePersonaId: string
  draft: ProjectDraft
  sounds: unknown[]
  calls: unknown[]
  templates: unknown[]
  batches: unknown[]
  videoTemplates: unknown[]
  creationQueue: QueueRow[]
  musicJobs: MusicJob[]
  subtitlePresets: Caption[]
  subtitleFonts: readonly SubtitleFont[]
  storage: Record<string, unknown> | null
  dataDirectory: string | null
  supportEmail: string
  creation: unknown
}
