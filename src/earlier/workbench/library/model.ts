import type { SubtitlePreset } from '../../../shared/video/subtitle-types.ts'
import type { NamedPerson, SharedResource, SingleProject } from '../../shared/single-creation-model.ts'
import type { WorkbenchDraft } from '../draft.ts'
import type { ResourceEdit } from './resource-edits.ts'

/** The categories of the library, in the order of every list. */
export const roles = {
  people: '人物库',
  voice: '音色库',
  intro: '片头库',
  ending: '片尾库',
  insert: '插入素材库',
  music: '音乐库',
  background: '背景素材',
} as const
export type Category = keyof typeof roles

/** What an entry of a batch gets from the library, in the order in which it is given out. */
export const allocatedRoles = ['video', 'voice', 'intro', 'insert', 'music', 'ending'] as const
export type AllocatedRole = (typeof allocatedRoles)[number]
export const ROLE_NAMES: Record<AllocatedRole, string> = {
  video: '人物形象',
  voice: '音色',
  intro: '片头',
  insert: '插入素材',
  music: '音乐',
  ending: '片尾',
}
export type Role = AllocatedRole | 'background'

export interface LibraryPerson extends NamedPerson {
  coverId?: string
}

export interface LibraryResource extends SharedResource {
  role: Role
  source: 'demo' | 'local'
  /** Where its description comes from. Without one, a clip is never chosen by itself. */
  analysis: 'demo' | 'pending' | 'manual' | 'ai' | 'not_required'
  description: string
  tags: string[]
  fileName?: string
  mime?: string
  hash?: string
  errorMessage?: string
  descriptionSavedAt?: number
  mediaSrc?: string
  poster?: string
}

export type CaptionChoice = Partial<Pick<WorkbenchDraft, 'subtitle' | 'subtitlePreset' | 'subtitleCustom'>>

export interface CreationGroup extends CaptionChoice {
  id: string
  name: string
  theme: string
  personId: string
  /** Empty for the person's own. */
  voiceId: string
  count: number
  /** What the group may use; everything of the project where it is absent. */
  pool?: string[]
}

/** The user's own choice for a role; empty where it isn't used at all. */
export type Choices = Partial<Record<string, string>>

export interface LibraryProject extends SingleProject {
  groups: CreationGroup[]
  overrides: Record<string, Choices>
  entryStyles: Record<string, CaptionChoice>
  titles: Record<string, string>
  scripts: Record<string, string>
  planId: string
}

const STYLE = ['subtitlePreset', 'subtitle', 'subtitleCustom', 'ratio', 'runMode', 'speechTemplate'] as const

/** An arrangement that is kept to be used again, also in another project. */
export interface NarrationPlan extends Pick<LibraryProject, 'groups' | 'single' | 'pool'> {
  id: string
  name: string
  version: 1
  style: Pick<WorkbenchDraft, (typeof STYLE)[number]>
}

export interface PersonDraft {
  name: string
  voiceId: string
  firstAppearanceName?: string
}

export interface WorkbenchLibrary {
  version: 1
  people: LibraryPerson[]
  resources: LibraryResource[]
  projects: Record<string, LibraryProject>
  plans: NarrationPlan[]
  resourceDrafts?: Record<string, ResourceEdit>
  personDrafts?: Record<string, PersonDraft>
  appearanceCreationDrafts?: Record<string, string>
}

export const emptyProject = (): LibraryProject => ({
  pool: [],
  personIds: [],
  groups: [],
  overrides: {},
  entryStyles: {},
  titles: {},
  scripts: {},
  single: { personId: '', voiceId: '', fixed: {} },
  planId: '',
})

export const appearanceName = ({ appearanceName, name }: LibraryResource): string => appearanceName || name

/** The caption settings of a group over those of the draft. */
export const captionOf = ({ subtitle, subtitlePreset, subtitleCustom }: CaptionChoice): CaptionChoice => ({
  ...(subtitle && { subtitle }),
  ...(subtitlePreset && { subtitlePreset, subtitleCustom: {} }),
  ...(Object.keys(subtitleCustom ?? {}).length > 0 && { subtitleCustom, subtitlePreset: '' }),
})

/** Whoever chooses a template wants to see subtitles that look like it; a group without one follows the draft again. */
export const captionFrom = (subtitlePreset: string): CaptionChoice => ({
  subtitle: subtitlePreset ? 'template' : undefined,
  subtitlePreset,
  subtitleCustom: {},
})

export type CaptionStyle = Partial<SubtitlePreset>

export function savePlan(library: WorkbenchLibrary, project: LibraryProject, name: string, draft: WorkbenchDraft) {
  const { groups, single, pool } = project
  const style = {
    ...Object.fromEntries(STYLE.map(key => [key, draft[key]])),
    subtitleCustom: draft.subtitleCustom ?? {},
  }
  const plan = structuredClone({
    id: crypto.randomUUID(),
    name,
    version: 1,
    groups,
    single,
    pool,
    style,
  }) as NarrationPlan
  library.plans.push(plan)
  return plan
}

/** The project keeps its own range, titles and scripts: a plan takes nothing away. */
export function applyPlan(project: LibraryProject, plan: NarrationPlan, draft: WorkbenchDraft) {
  const { id: planId, groups, single, pool, style } = structuredClone(plan)
  const ranged = groups.map(group => ({ ...group, pool: group.pool ?? [...pool] }))
  Object.assign(project, { groups: ranged, single, overrides: {}, entryStyles: {}, planId })
  Object.assign(draft, style)
}
