import type { AccountSnapshot } from '../../shared/account/account.ts'
import type {
  Asset,
  Caption,
  CreationJob,
  MusicJob,
  Person,
  PlatformAccount,
  Preferences,
  Project,
  ProjectDraft,
  PublishQueue,
  Work,
} from '../../shared/page-state.ts'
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

/** What the screens read of the open project. On the publishing routes the publishing runtime adds its own fields. */
export interface WorkspaceSnapshot {
  version: string
  projects: Project[]
  account: AccountSnapshot
  preferences: Preferences
  assets: Asset[]
  personas: (Person & { config: string })[]
  activePersonaId: string
  draft: ProjectDraft
  tasks: Work[]
  works: Work[]
  sounds: unknown[]
  calls: unknown[]
  templates: unknown[]
  batches: unknown[]
  videoTemplates: unknown[]
  platformLogins: unknown[]
  creationQueue: QueueRow[]
  musicJobs: MusicJob[]
  platformAccounts: PlatformAccount[]
  subtitlePresets: Caption[]
  subtitleFonts: readonly SubtitleFont[]
  publishQueue: PublishQueue
  publishing: PublishQueue & { generations: unknown[] }
  publishDefaultsCatalog: { fields: Record<string, unknown> }
  trash: Record<'assets' | 'sounds' | 'works', unknown[]>
  storage: Record<string, unknown> | null
  dataDirectory: string | null
  creation: unknown
  [publishing: string]: unknown
}
