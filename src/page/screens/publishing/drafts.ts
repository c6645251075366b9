import { latest } from '../../../shared/latest.ts'
import type { DraftContent, PublishSettings } from '../../../shared/publishing/draft.ts'
import type { PlatformId } from '../../../shared/publishing/platforms.ts'
import { workName } from '../../frame/works.ts'
import { kesto } from '../../host/adapter.ts'
import { status } from '../../kit/notice.ts'
import { shell } from '../../state/shell-state.ts'
import type { Work } from '../../state/types.ts'
import { accountOf, beginWith, chosenAccountIds } from './accounts.ts'
import { sessionListeners } from './scope.ts'

// The words that each work goes out with, as the user edits them. There is one form for a work, and one chain of saves:
// each sends the form as it is by then, so that nothing older can come after something newer.

export type CopyField = 'title' | 'shortTitle' | 'description' | 'tags'
/** A field of the work, or of one platform that has words of its own. */
export type Edited = CopyField | `platform:${PlatformId}:${Exclude<CopyField, 'shortTitle'>}`

export interface WorkForm {
  workId: string
  draft: DraftContent
  /** What the model had to say of its title, until somebody changes that. */
  titleWarning: string
  /** How often each field was changed by hand: an answer that was asked for earlier leaves it alone. */
  edits: Partial<Record<Edited, number>>
  /** Resolves once everything that was in the form before this call is on disk. */
  save: () => Promise<void>
}

const usual: PublishSettings = {
  visibility: 'public',
  allowDownload: true,
  scheduleAt: '',
  declaration: '',
  location: '',
  collection: '',
  hotspot: '',
  bilibili: { copyright: 'original', partitionId: '', source: '', creationStatementId: '-1' },
}

const TITLE_FROM_NAME = 30

/** What a work is called before anybody has thought of a title. */
const firstTitle = (work: Work): string =>
  (work.title?.trim() || workName(work).replace(/\.[^.]*$/, '')).slice(0, TITLE_FROM_NAME)

const firstDraft = (work: Work): DraftContent => ({
  title: firstTitle(work),
  shortTitle: '',
  description: '',
  tags: [],
  accountIds: [],
  coverId: '',
  coverIds: { portrait: '', landscape: '' },
  coverTime: 0,
  settings: structuredClone(usual),
  chapters: [],
})

const forms = new Map<string, WorkForm>()
sessionListeners.push(() => forms.clear())

const storedDraft = (workId: string): DraftContent | undefined =>
  shell.data.publishing.drafts.find(draft => draft.workId === workId)

/** What is known of a work's words, for lists: no form is made for it. */
export const knownDraft = (workId: string): DraftContent | undefined => forms.get(workId)?.draft ?? storedDraft(workId)

/** The one form of a work. What the user writes stays in it until the session ends. */
export function formOf(workId: string): WorkForm {
  const known = forms.get(workId)
  if (known) return known
  const work = shell.data.works.find(({ id }) => id === workId)
  if (!work) throw new Error('作品不存在，请刷新作品列表')
  const stored = storedDraft(workId)
  const {
    workId: _,
    updatedAt: __,
    ...draft
  } = structuredClone({ updatedAt: 0, workId, ...firstDraft(work), ...stored })
  const form: WorkForm = { workId, draft, titleWarning: '', edits: {}, save: saving() }
  forms.set(workId, form)
  return form

  function saving() {
    let saved = stored ? JSON.stringify(draft) : ''
    return latest(async () => {
      if (forms.get(workId) !== form) throw new Error('账号已变化，请重新打开后保存')
      const accountIds = form.draft.accountIds.filter(accountOf)
      const now = JSON.stringify({ ...form.draft, accountIds })
      if (now === saved) return
      await kesto.savePublishDraft(workId, JSON.parse(now))
      saved = now
    })
  }
}

/** The form that the editor shows. */
export function openForm(workId: string): WorkForm {
  const form = formOf(workId)
  beginWith(form.draft.accountIds)
  return form
}

/** Saves what the user has just changed. Nobody waits for it; only a failure is told. */
export function keep(form: WorkForm): void {
  form.draft.accountIds = chosenAccountIds()
  form.save().catch((error: Error) => {
    if (forms.get(form.workId) === form) status(`自动保存失败：${error.message}`)
  })
}

export function markEdited({ draft, edits }: WorkForm, field: Edited): void {
  draft.fieldOrigins = { ...draft.fieldOrigins, [field]: 'manual' }
  edits[field] = (edits[field] ?? 0) + 1
}

/** The user has written something. */
export function write<Field extends CopyField>(form: WorkForm, field: Field, value: NonNullable<DraftContent[Field]>) {
  if (JSON.stringify(form.draft[field]) === JSON.stringify(value)) return
  Object.assign(form.draft, { [field]: value })
  if (field === 'title') form.titleWarning = ''
  markEdited(form, field)
  keep(form)
}

/** Topics as they are typed: with or without their signs, parted by anything. */
export const topicsIn = (text: string): string[] => [...new Set(text.split(/[\s,，#]+/).filter(Boolean))]
