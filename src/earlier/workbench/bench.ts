import type { SingleCreator } from './creator/single.ts'
import type { WorkbenchDraft, WorkbenchPerson } from './draft.ts'
import type { Dialog, Markup } from './kit.ts'
import type { LibraryController } from './library/controller.ts'
import type { Prepared } from './production/preparation.ts'
import type { ProductionTask } from './production/tasks.ts'
import type { WorkbenchAccount } from './publishing/account-list.ts'

/** A demonstration post. It keeps what its account was called: the account may be gone when it is looked at. */
export interface Publication {
  id: string
  workId: string
  accountId: string
  alias: string
  platform: string
  title: string
  schedule: string
  review: boolean
  state: 'queued' | 'review' | 'processing' | 'unknown' | 'published'
}

export interface PublishForm {
  /** Of the first chosen work, and whose it is: another one has a title of its own. */
  title: string
  workId: string
  description: string
  tags: string
  time: 'now' | 'scheduled'
  schedule: string
  review: boolean
  accounts: string[]
}

/** What a project has made in this visit. It isn't stored. */
export interface ProjectSession {
  tasks: ProductionTask[]
  publications: Publication[]
  person: WorkbenchPerson
  publishForm: PublishForm
}

/** All that the pages of the workbench share. */
export interface Workbench {
  draft: WorkbenchDraft
  session: ProjectSession
  accounts: WorkbenchAccount[]
  media: Prepared
  library: LibraryController
  creator: SingleCreator
  route: string
  preparationTab: 'people' | 'voices' | 'assets'
  editorTab: string
  publishTab: 'time' | 'accounts' | 'content'
  platformTab: string
  platformPage: number
  filter: string
  listPage: number
  activeTask: string
  selected: Set<string>
  captionAdvancedOpen: boolean
  personVideoURL: string

  render(): void
  go(route: string): void
  dialog(title: string, content?: Markup, actions?: Markup): Dialog
  notify(message: string): void
  persistDraft(): boolean
  /** Stores the draft a moment after the last key. */
  save(): void
}
