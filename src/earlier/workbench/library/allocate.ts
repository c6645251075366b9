/*
 * Builds one row for each entry of a batch, or for the single narration, and freezes a row into
 * what a task needs. allocate walks the groups in order and hands each entry to entryOf, which
 * picks a resource per role from candidates. A use count shared by the whole run lets later
 * entries see what earlier ones took, so the order of entries matters for inserts and for reuse
 * warnings. A missing optional resource becomes a warning, a missing video or voice a reason for
 * blocking.
 */
import type { WorkbenchDraft } from '../draft.ts'
import {
  type AllocatedRole,
  allocatedRoles,
  type CaptionChoice,
  type Choices,
  type CreationGroup,
  captionOf,
  type LibraryPerson,
  type LibraryProject,
  type LibraryResource,
  type Role,
  type WorkbenchLibrary,
} from './model.ts'

// Which resource goes into which entry of a batch. It depends on nothing but the data, so that paging changes nothing.

export interface AllocationRow {
  id: string
  groupId: string
  groupName: string
  person: Pick<LibraryPerson, 'id' | 'name'> & Partial<LibraryPerson>
  title: string
  script: string
  style: CaptionChoice
  selected: Record<AllocatedRole, LibraryResource | null>
  warnings: string[]
  /** Why it can't be made. */
  blocked: string[]
  overridden: boolean
}

/**
 * A role with a word here may stay empty; one without it blocks the entry.
 */
const OPTIONAL: Partial<Record<AllocatedRole, string>> = {
  intro: '片头',
  insert: '插入素材',
  music: '音乐',
  ending: '片尾',
}

/** May it be chosen by itself? Clips need a description for that. */
export function usable(resource: LibraryResource): boolean {
  if (resource.disabled || resource.retiredAppearance || resource.state !== 'ready') return false
  const { role, mime = '', analysis } = resource
  const isPlain = role === 'voice' || role === 'music' || (role === 'background' && !mime.startsWith('video/'))
  return isPlain || ['demo', 'manual', 'ai'].includes(analysis)
}

export const candidates = (
  library: WorkbenchLibrary,
  { pool }: Pick<LibraryProject, 'pool'>,
  role: Role,
  personId?: string,
) =>
  library.resources.filter(
    resource =>
      resource.role === role &&
      pool.includes(resource.id) &&
      (personId === undefined || resource.personId === personId) &&
      usable(resource),
  )

/**
 * What converts to 0 or NaN becomes 1. Rounding up comes last and can't pass the limit: 19.2 gives
 * 20.
 */
const entriesOf = ({ count }: CreationGroup) => Math.ceil(Math.min(20, Math.max(1, Number(count) || 1)))

interface Options {
  single?: boolean
  title?: string
  nonce?: number
}

export function allocate(
  library: WorkbenchLibrary,
  project: LibraryProject,
  { single: isSingle = false, title = '', nonce = 0 }: Options = {},
): AllocationRow[] {
  const { personId, voiceId, fixed } = project.single
  // Shaped as a group so that the same loop serves both modes. It has no pool of its own, so the
  // project's whole pool applies.
  const single = { id: 'single', name: '单条创作', personId, voiceId, count: 1, theme: title }
  const used = new Map<string, number>()
  const rows: AllocationRow[] = []
  for (const group of isSingle ? [single] : project.groups) {
    const range = (group as CreationGroup).pool
    // A group's own range can only narrow the project's: a resource taken out of the project is
    // out of the group too.
    const scope = { pool: range ? project.pool.filter(id => range.includes(id)) : project.pool }
    for (let i = 0; i < entriesOf(group); i++) {
      // Overrides, titles and scripts are stored under this id, so they belong to the position
      // within the group.
      const id = `${group.id}-${i}`
      // The turn runs on across groups: after a first group of three, the second starts at turn 3,
      // moved on by the nonce.
      rows.push(
        entryOf({
          library,
          project,
          group,
          scope,
          used,
          id,
          explicit: (isSingle ? fixed : project.overrides[id]) ?? {},
          title: isSingle ? title : project.titles[id] || `${group.theme} · ${i + 1}`,
          turn: rows.length + nonce,
        }),
      )
    }
  }
  return rows
}

interface Entry {
  library: WorkbenchLibrary
  project: LibraryProject
  group: CreationGroup
  scope: Pick<LibraryProject, 'pool'>
  used: Map<string, number>
  id: string
  explicit: Choices
  title: string
  turn: number
}

function entryOf(entry: Entry): AllocationRow {
  const { library, project, group, scope, used, id, explicit, title, turn } = entry
  const person = library.people.find(person => person.id === group.personId)
  const warnings: string[] = []
  const blocked: string[] = []
  const matches = ({ tags }: LibraryResource) =>
    tags.filter(tag => title.includes(tag) || group.theme.includes(tag)).length
  const times = (id: string) => used.get(id) ?? 0

  function choose(role: AllocatedRole): LibraryResource | null {
    const own = explicit[role]
    // An own choice may come from the whole project pool, even from outside the group's range.
    const range = own === undefined ? scope : project
    const found = candidates(library, range, role, role === 'video' ? group.personId : undefined)
    const ofVoice = role === 'voice' ? group.voiceId || person?.voiceId : undefined
    // An empty own choice passes `??` and counts as a choice; for an optional role it means that
    // nothing is wanted.
    const wanted = own ?? ofVoice
    const word = OPTIONAL[role]
    if (wanted === '' && word) return null
    // Inserts go by matching tags, then fewest uses, then id; the others by turn, so two intros
    // alternate as 0, 1, 0. With nothing found, the remainder is NaN and the index gives
    // undefined.
    const chosen =
      wanted !== undefined
        ? found.find(({ id }) => id === wanted)
        : role === 'insert'
          ? found.toSorted(
              (one, other) =>
                matches(other) - matches(one) || times(one.id) - times(other.id) || (one.id < other.id ? -1 : 1),
            )[0]
          : found[turn % found.length]
    if (chosen) {
      if (role !== 'voice' && times(chosen.id)) warnings.push(`${chosen.name} · 自动复用`)
      if (role === 'insert' && !matches(chosen)) warnings.push('片中匹配不足，请检查分配')
      // Counted after the check above, or the first use would already be told as a repeat.
      used.set(chosen.id, times(chosen.id) + 1)
      return structuredClone(chosen)
    }
    if (word) warnings.push(`${word}${wanted === undefined ? '库无可用资源' : '指定资源不可用'}，已跳过`)
    else blocked.push(role === 'video' ? '缺少该人物可用视频' : '缺少可用音色')
    return null
  }

  // choose fills `warnings` and `blocked` while `selected` is built; the row holds the same
  // arrays, so their place in the literal doesn't matter.
  return {
    id,
    groupId: group.id,
    groupName: group.name,
    title,
    person: person ? { ...person } : { id: group.personId, name: '人物缺失' },
    script: project.scripts[id] ?? '',
    style: { ...captionOf(group), ...project.entryStyles[id] },
    selected: Object.fromEntries(allocatedRoles.map(role => [role, choose(role)])) as AllocationRow['selected'],
    warnings,
    blocked,
    overridden: Object.keys(explicit).length > 0,
  }
}

export type AllocationSnapshot = ReturnType<typeof snapshotAllocation>

/** All that an entry is made from: later changes of the draft and the library don't reach it. */
export function snapshotAllocation(row: AllocationRow, draft: WorkbenchDraft) {
  const chosen = Object.entries(row.selected).filter(([, resource]) => resource)
  // Later spreads win: the row's style over the draft's, then the row's script unless it is empty.
  // Without a voice, spreading null adds nothing.
  return structuredClone({
    ...draft,
    ...row.style,
    script: row.script || draft.script,
    allocation: row,
    personId: row.person.id,
    personName: row.person.name,
    ...(row.selected.voice && { voiceResourceId: row.selected.voice.id }),
    materialUnderstanding: Object.fromEntries(
      chosen.map(([role, resource]) => {
        const { id: assetId, source, analysis, description } = resource!
        return [role, { assetId, source, analysis, description }]
      }),
    ),
  })
}
