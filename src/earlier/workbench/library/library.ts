import type { WorkbenchDraft } from '../draft.ts'
import type { Dialog, Markup } from '../kit.ts'
import { MediaMap } from '../media-files.ts'
import { catchUp, read, refill, write } from '../store.ts'
import { type AllocationRow, type AllocationSnapshot, allocate } from './allocate.ts'
import { migrateAppearances, migrateBuiltInResourceCopy, normalize, ownersIn } from './migrate.ts'
import type {
  AllocatedRole,
  Category,
  CreationGroup,
  LibraryProject,
  LibraryResource,
  WorkbenchLibrary,
} from './model.ts'
import { ensureProject, seedLibrary } from './seed.ts'

const LIBRARY_KEY = 'vocaret.m1.library'
export const DRAFT_KEY = 'vocaret.m1.draft'

/** What the page around it does for the library. */
export interface LibraryHost {
  draft: WorkbenchDraft
  render(): void
  notify(message: string): void
  dialog(title: string, content?: Markup, actions?: Markup): Dialog
  go(route: string): void
  startTasks(entries: { title: string; snapshot: AllocationSnapshot }[]): void
  renderEditorPanel(tab: 'speech' | 'subtitles'): Markup
}

export type BatchTab = 'groups' | 'allocation' | 'plans' | 'speech' | 'subtitles' | 'picker'

/** What its screens show at the moment. */
const firstScreen = () => ({
  category: 'people' as Category,
  search: '',
  page: 0,
  appearance: 0,
  editing: '',
  replacing: '',
  importPerson: '',
  coverPerson: '',
  batchTab: 'groups' as BatchTab,
  group: '',
  entry: '',
  planPage: 0,
  allocationPage: 0,
  picker: { role: 'video' as AllocatedRole, search: '', page: 0, chosen: new Set<string>() },
  selected: new Set<string>(),
})

export interface UploadFailure {
  file: File
  message: string
}

const isLibrary = ({ version, people, resources, plans, projects }: Partial<WorkbenchLibrary>) =>
  version === 1 && [people, resources, plans].every(Array.isArray) && !!projects

/** The library of this page, with what its screens share. Everybody changes the one object, which is stored as a whole. */
export class Library {
  readonly host: LibraryHost
  readonly state: WorkbenchLibrary
  readonly media = new MediaMap()
  readonly failures = new Map<string, UploadFailure>()
  readonly screen = firstScreen()
  #isTold = false // that nothing can be stored

  constructor(host: LibraryHost) {
    this.host = host
    const stored = read<WorkbenchLibrary>(LIBRARY_KEY, isLibrary)
    this.state = normalize(migrateAppearances(migrateBuiltInResourceCopy(stored ?? seedLibrary())))
    const { projects } = this.state
    const { project, projectId } = host.draft
    if (!projectId || projects[projectId] || !projects[project]) return
    projects[projectId] = projects[project]
    delete projects[project]
  }

  get project(): LibraryProject {
    const { projectId, project: name } = this.host.draft
    const project = ensureProject(this.state, projectId || name)
    project.personIds ??= ownersIn(this.state, project.pool)
    project.scripts ??= {}
    project.entryStyles ??= {}
    return project
  }

  get currentGroup(): CreationGroup | undefined {
    const { groups } = this.project
    return groups.find(({ id }) => id === this.screen.group) ?? groups[0]
  }

  get isSingle(): boolean {
    return this.host.draft.mode === 'single'
  }

  rows(): AllocationRow[] {
    return allocate(this.state, this.project, { single: this.isSingle, title: this.host.draft.title })
  }

  resource(id: string): LibraryResource | undefined {
    return this.state.resources.find(resource => resource.id === id)
  }

  /** Saves the library and the draft; the user is told once when that fails. */
  persist(): boolean {
    this.#catchUp()
    const isSaved = write(LIBRARY_KEY, this.state) && write(DRAFT_KEY, this.host.draft)
    if (!isSaved && !this.#isTold) this.host.notify('本地保存失败，草稿仍在内存中，请释放空间后重试')
    this.#isTold = !isSaved
    return isSaved
  }

  /** Takes over what other tabs have changed since. The project that is open here stays, also when it was deleted there. */
  #catchUp() {
    const { projects } = this.state
    const open = this.host.draft.projectId || this.host.draft.project
    const own = projects[open]
    catchUp(LIBRARY_KEY, this.state, isLibrary)
    if (own) projects[open] = own
  }

  /** Saves and draws anew. */
  redraw(): boolean {
    const isSaved = this.persist()
    this.host.render()
    return isSaved
  }

  /** A change that is taken back when it can't be saved. What is held of the library before is no longer part of it then. */
  change(work: () => void): boolean {
    this.#catchUp()
    const before = structuredClone(this.state)
    work()
    if (this.persist()) return true
    refill(this.state, before)
    return false
  }

  join(...ids: string[]) {
    const { project } = this
    project.pool = [...new Set([...project.pool, ...ids])]
  }

  leave(...ids: string[]) {
    const { project } = this
    project.pool = project.pool.filter(id => !ids.includes(id))
  }

  /** The address of a resource that can be played now. */
  urlFor(id: string): string | undefined {
    const shipped = this.resource(id)
    return this.media.get(id)?.url ?? (shipped?.source === 'demo' ? shipped.mediaSrc : undefined)
  }

  posterFor(id: string): string {
    return this.media.get(id)?.posterURL ?? this.resource(id)?.poster ?? 'assets/demo/insert-0.jpg'
  }

  /** The appearances of a person in this project. */
  appearancesOf(personId: string): LibraryResource[] {
    const { pool } = this.project
    return this.state.resources.filter(
      ({ id, role, personId: owner, retiredAppearance }) =>
        role === 'video' && owner === personId && !retiredAppearance && pool.includes(id),
    )
  }
}
