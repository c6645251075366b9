import { beginningOf } from '../../../shared/creation/title.ts'
import { latest } from '../../../shared/latest.ts'
import type { DraftContent, PlatformSettings } from '../../../shared/publishing/draft.ts'
import { type CopyField, checkedDraft } from '../../../shared/publishing/draft-fields.ts'
import type { PlatformId } from '../../../shared/publishing/platforms.ts'
import { workName } from '../../frame/works.ts'
import { kesto } from '../../host/adapter.ts'
import { isPublishingKnown, readPublishing } from '../../host/publishing.ts'
import { status } from '../../kit/notice.ts'
import { shell } from '../../state/shell-state.ts'
import { vocaretLocal } from '../../state/store.ts'
import type { Work } from '../../state/types.ts'
import { accountOf, beginWith, chosenAccountIds } from './accounts.ts'
import { ofWork } from './of-work.ts'
import { sessionListeners } from './scope.ts'

// The words that each work goes out with, as the user edits them. There is one form for a work, and one chain of saves:
// each sends the form as it is by then, so that nothing older can come after something newer.

/** A field of the work, or of one platform that has words of its own. */
export type Edited = CopyField | `platform:${PlatformId}:${Exclude<CopyField, 'shortTitle'>}`

export interface WorkForm {
  workId: string
  draft: DraftContent
  /** What the model had to say of its title, until somebody changes that. */
  titleWarning: string
  /** How often each field was changed by hand: an answer that was asked for earlier leaves it alone. */
  edits: Partial<Record<Edited, number>>
  /** The draft as it is on disk. */
  saved: string
  /** Resolves once everything that was in the form before this call is there. */
  save: () => Promise<void>
}

const TITLE_FROM_NAME = 30

/** What a work is called before anybody has thought of a title. */
const firstTitle = (work: Work): string =>
  beginningOf(work.title?.trim() || workName(work).replace(/\.[^.]*$/, ''), TITLE_FROM_NAME)

const firstDraft = (work: Work): DraftContent =>
  checkedDraft({ title: firstTitle(work), shortTitle: '', accountIds: [] })

const forms = new Map<string, WorkForm>()
sessionListeners.push(() => forms.clear())

const storedDraft = (workId: string): DraftContent | undefined => ofWork(shell.data.publishQueue.drafts, workId)[0]

/** What is known of a work's words, for lists: no form is made for it. */
export const knownDraft = (workId: string): DraftContent | undefined => forms.get(workId)?.draft ?? storedDraft(workId)

/** What is sent of a draft: an account that was removed is none to publish to. */
const textOf = ({ accountIds, ...draft }: DraftContent): string =>
  JSON.stringify({ ...draft, accountIds: accountIds.filter(accountOf) })

async function send(form: WorkForm): Promise<void> {
  const { workId, draft, saved } = form
  if (forms.get(workId) !== form) throw new Error('账号已变化，请重新打开后保存')
  const text = textOf(draft)
  if (text === saved) return
  await kesto.savePublishDraft(workId, JSON.parse(text))
  form.saved = text
  forgetLeft(workId)
}

/** The one form of a work. What the user writes stays in it until the session ends. */
export function formOf(workId: string): WorkForm {
  const known = forms.get(workId)
  if (known) return known
  const work = shell.data.works.find(({ id }) => id === workId)
  if (!work) throw new Error('作品不存在，请刷新作品列表')
  const stored = storedDraft(workId)
  const left = leftDraft(workId)
  const whole = { updatedAt: 0, ...firstDraft(work), ...stored, ...left, workId }
  whole.title ||= firstTitle(work)
  const { workId: _, updatedAt: __, ...draft } = structuredClone(whole)
  const saved = stored && !left ? textOf(draft) : ''
  const form: WorkForm = { workId, draft, titleWarning: '', edits: {}, saved, save: latest(() => send(form)) }
  forms.set(workId, form)
  if (left) saveSoon(form)
  return form
}

/** What was typed when the window closed: it lies in the page's own state until the back end has it. */
const leftDraft = (workId: string): DraftContent | undefined => {
  const mine = vocaretLocal.state.publishQueue.drafts.find(
    left => left.workId === workId && left.id === shell.data.account.user?.id,
  )
  return mine?.draft as DraftContent | undefined
}

function forgetLeft(workId: string): void {
  const { publishQueue } = vocaretLocal.state
  const others = publishQueue.drafts.filter(left => left.workId !== workId)
  if (others.length === publishQueue.drafts.length) return
  publishQueue.drafts = others
  vocaretLocal.persist()
}

/** The last save of a closing window waits for the disk, and the back end may not hear of anything else any more. */
export function startDrafts(): void {
  addEventListener('beforeunload', () => {
    const id = shell.data.account.user?.id ?? ''
    const unsaved = [...forms.values()].filter(({ draft, saved }) => textOf(draft) !== saved)
    const { publishQueue } = vocaretLocal.state
    const others = publishQueue.drafts.filter(({ workId }) => !forms.has(workId))
    publishQueue.drafts = [...others, ...unsaved.map(({ workId, draft }) => ({ id, workId, draft }))]
  })
}

/** The form that the editor shows. */
export function openForm(workId: string): WorkForm {
  const form = formOf(workId)
  beginWith(form.draft.accountIds)
  return form
}

/** Nobody waits for it; only a failure is told. */
function saveSoon(form: WorkForm): void {
  form.save().catch((error: Error) => {
    if (forms.get(form.workId) === form) status(`自动保存失败：${error.message}`)
  })
}

/** Saves what the user has just changed. */
export function keep(form: WorkForm): void {
  form.draft.accountIds = chosenAccountIds()
  saveSoon(form)
}

/** A creation has another name: so have its works, but for titles that somebody has written. */
export async function nameWorks(creationId: string, title: string): Promise<void> {
  const works = vocaretLocal.state.works.filter(work => work.creationId === creationId)
  if (!works.length) return
  const { projectId } = shell
  if (!isPublishingKnown(projectId)) {
    const answer = await readPublishing(projectId)
    if (projectId !== shell.projectId) return
    Object.assign(shell.data, answer)
  }
  for (const work of works) {
    const before = firstTitle(work)
    work.title = title
    if (!shell.data.works.some(({ id }) => id === work.id)) continue
    const form = formOf(work.id)
    if (form.draft.fieldOrigins?.title || form.draft.title !== before) continue
    form.draft.title = firstTitle(work)
    saveSoon(form)
  }
  vocaretLocal.persist()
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

/** The words and settings of one platform; what is absent there comes from the work. */
export function platformRow({ draft: { settings } }: WorkForm, platform: PlatformId): PlatformSettings {
  settings.platforms ??= {}
  return (settings.platforms[platform] ??= {})
}

/** Topics as they are typed: with or without their signs, parted by anything. */
export const topicsIn = (text: string): string[] => [...new Set(text.split(/[\s,，#]+/).filter(Boolean))]
