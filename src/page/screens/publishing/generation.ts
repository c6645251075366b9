import { html, nothing } from 'lit-html'
import type { BillingCapability } from '../../../shared/account/billing.ts'
import { operationEstimate } from '../../../shared/account/pricing.ts'
import type { HostFailure } from '../../../shared/contract.ts'
import { sharedCopyIssues } from '../../../shared/publishing/copy.ts'
import type { GeneratedDraft } from '../../../shared/publishing/draft.ts'
import { render } from '../../frame/render.ts'
import { failureTakers } from '../../frame/run.ts'
import { confirmedAccount, readAccount } from '../../host/account.ts'
import { kesto } from '../../host/adapter.ts'
import { status } from '../../kit/notice.ts'
import { fresh, isStale } from '../../kit/scope.ts'
import { shell } from '../../state/shell-state.ts'
import type { Work } from '../../state/types.ts'
import { cost } from '../creator/fees.ts'
import { assertPrice } from '../library/prices.ts'
import { adopt, refusal, starting } from './adopt.ts'
import { formOf, type WorkForm } from './drafts.ts'
import { confirmOverwrite } from './overwrite.ts'
import { project, session, sessionListeners } from './scope.ts'
import { showOutcome } from './sync.ts'

// A model writes the words of works, one work after the other. The user goes on working meanwhile.

interface Batch {
  total: number
  current: number
  /** Another project or person doesn't wait for it. */
  signal: AbortSignal
}

let batch: Batch | undefined
const messages = new Map<string, string>()
sessionListeners.push(() => messages.clear())

const running = () => (batch?.signal.aborted ? undefined : batch)

export const isGenerating = (): boolean => !!running()

/** What a button says that has works written: how far that is, or what it costs. */
export function writingLabel(name: string, works: Work[]): unknown {
  const now = running()
  if (now) return `填写中 ${now.current}/${now.total}`
  return html`${name}${works.length ? cost(writingFee(works)) : nothing}`
}

/** What it costs to have the words of these works written. */
export function writingFee(works: Work[]): string {
  const credits = writingCredits(works)
  return credits === null ? '费用待确认' : `${credits}积分`
}

function writingCredits(works: Work[]): number | null {
  const credits = works.map(wordsCredits)
  return credits.includes(null) ? null : credits.reduce<number>((sum, one) => sum + one!, 0)
}

const price = (capability: BillingCapability, units?: number) =>
  operationEstimate(shell.data.account.creationPricing, capability, units)

/** A video that has no subtitles and scenes to go by is watched before anything is written about it. */
function wordsCredits({ type, sourceKind, media }: Work): number | null {
  const isWatched = type === 'imported' || sourceKind === 'talk'
  const [writing, watching] = [price('SCRIPT'), isWatched ? price('VIDEO_UNDERSTAND', media?.duration) : 0]
  return writing === null || watching === null ? null : writing + watching
}

/** What there is to say of a work's words, last of all. */
export const generationMessage = (workId: string): string => messages.get(workId) ?? ''

export function tell(workId: string, message: string): void {
  messages.set(workId, message)
  render()
}

const DEFERRED = '文案已保存，作品名称暂未同步，请稍后重试同步名称'

/** Gives a work's file the name that the work has got. That it can't now is no failure of the words. */
async function syncName({ workId, draft }: WorkForm): Promise<string> {
  const { generationRequestId, title } = draft
  if (!generationRequestId) return ''
  const receipt = await kesto
    .syncWorkName(workId, { generationRequestId, title })
    .catch(() => ({ status: 'deferred', message: DEFERRED }))
  return receipt.status === 'applied' ? '' : (receipt.message ?? DEFERRED)
}

/** What the user has to look at before these words can go out. */
const needsReview = ({ draft, titleWarning }: WorkForm, { platformWarnings = {} }: GeneratedDraft): string =>
  titleWarning ||
  (draft.copySchemaVersion === 1 && sharedCopyIssues(draft).join('；')) ||
  Object.values(platformWarnings).join('；')

/** Words that had a fault: whoever asks once more wants others, under this key. */
const anew = new Map<string, string>()
sessionListeners.push(() => anew.clear())

/** Has one work written. Answers what the user has to look at. */
async function writeWork(form: WorkForm): Promise<string> {
  const { workId } = form
  const before = starting(form)
  const asked = kesto.generatePublishDraft(workId, anew.get(workId) ?? null, { overwriteManual: true })
  const result = await fresh(asked, session, project)
  const refused = refusal(result)
  anew.set(workId, crypto.randomUUID())
  if (refused) throw new Error(refused)
  adopt(form, before, result)
  render()
  const review = needsReview(form, result)
  if (!review) anew.delete(workId)
  else {
    tell(workId, '文案已填写，请调整标红字段')
    return review
  }
  await fresh(form.save(), session, project)
  const nameMessage = await fresh(syncName(form), session, project)
  tell(workId, nameMessage || result.generationNotice || '')
  return ''
}

interface Written {
  completed: number
  failures: string[]
  reviews: string[]
}

async function writeWorks(ids: string[], own: Batch): Promise<Written> {
  const written: Written = { completed: 0, failures: [], reviews: [] }
  for (const id of ids) {
    own.current++
    const place = `${own.current}/${own.total}`
    tell(id, `正在填写 ${place}`)
    status(`正在生成发布内容 ${place}`)
    try {
      const review = await writeWork(formOf(id))
      written.completed++
      if (review) written.reviews.push(review)
    } catch (error) {
      if (isStale(error)) {
        messages.delete(id) // nobody waits for it any more
        throw error
      }
      const failure = error as HostFailure
      written.failures.push(failure.message)
      tell(id, failure.message)
      if (failure.code === 'INSUFFICIENT_BALANCE') {
        failureTakers.some(takes => takes(failure))
        break // the next ones would fail alike
      }
    }
  }
  return written
}

function outcomeOf({ completed, failures, reviews }: Written, total: number): string {
  if (failures.length) return `已填写 ${completed}/${total} 部作品 · ${failures[0]}`
  if (reviews.length) return `文案已填写 · ${reviews[0]}`
  return total === 1 ? '发布内容已填写，请检查后发布' : `已为 ${completed} 部作品填写发布内容，请检查后发布`
}

/** Has the words of these works written. What the user has typed is replaced only with their consent. */
export async function generateCopy(workIds: string[]): Promise<void> {
  if (isGenerating()) return
  const ids = [...new Set(workIds)]
  if (!ids.length) throw new Error('请先选择作品')
  const works = shell.data.works.filter(({ id }) => ids.includes(id))
  let isAgreed = false
  await assertPrice(
    () => writingCredits(works),
    async () => {
      isAgreed = await confirmOverwrite(ids, writingFee(works))
      if (isAgreed) await confirmedAccount()
    },
  )
  if (!isAgreed || isGenerating()) return
  const own: Batch = { total: ids.length, current: 0, signal: project.signal }
  batch = own
  try {
    const written = await writeWorks(ids, own)
    await fresh(showOutcome(), session, project)
    status(outcomeOf(written, ids.length), written.failures.length ? 'failed' : 'done')
  } catch (error) {
    if (!isStale(error)) throw error
  } finally {
    if (batch === own) batch = undefined
    render()
    readAccount().catch(() => {}) // what it has cost
  }
}
