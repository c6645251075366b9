import { html, nothing } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import type { HostFailure } from '../../../shared/contract.ts'
import { kestoErrors } from '../../../shared/errors/error-texts.ts'
import type { PlatformAccount } from '../../../shared/publishing/account.ts'
import type { DeliveryView } from '../../../shared/publishing/delivery.ts'
import { accountDraft, draftIssues } from '../../../shared/publishing/issues.ts'
import { usesApi } from '../../../shared/publishing/prepared-page.ts'
import { openRoute } from '../../frame/dispatch.ts'
import { render } from '../../frame/render.ts'
import { visibleCompletedWorks } from '../../frame/works.ts'
import { kesto } from '../../host/adapter.ts'
import { holdOpen } from '../../kit/dialog.ts'
import { icon } from '../../kit/icon-runtime.ts'
import { status } from '../../kit/notice.ts'
import { choice } from '../../kit/ui.ts'
import { shell } from '../../state/shell-state.ts'
import { accountOf, chosenAccounts } from './accounts.ts'
import { departure, type Posting, postingList, type Source } from './confirm-view.ts'
import { publishCanConfirm } from './delivery-status.ts'
import { openDialog } from './dialogs.ts'
import { formOf } from './drafts.ts'
import { feeMessage, quoteOf, reviewedFeeMessage } from './fee.ts'
import { syncPublishing } from './sync.ts'

// Between the wish to publish and the publication: what is shown here is what is sent, or nothing is.

/** Deliveries have just been made, or sent on: the queue opens where they are. */
export const sentListeners: (() => void)[] = []

/** Are the files of these works still there? Else they are ticked no longer, and the user is told. */
export async function checkWorkFiles(workIds: string[]): Promise<boolean> {
  await syncPublishing()
  const usable = new Set(visibleCompletedWorks().map(({ id }) => id))
  if (workIds.every(id => usable.has(id))) return true
  status('成片文件已删除或移动，已取消失效选择，请重新选择作品', 'note')
  return false
}

const same = (a: unknown, b: unknown) => JSON.stringify(a) === JSON.stringify(b)

/** What the user has seen of an account. */
const identity = ({ id, platform, platformName, alias }: PlatformAccount) => ({ id, platform, platformName, alias })

/** What each account gets of a work. One that wouldn't take it keeps nobody else from it. */
function postingOf(workId: string, accounts: PlatformAccount[], several: boolean): Posting {
  const draft = structuredClone(formOf(workId).draft)
  const common = draftIssues(draft)
  if (common.length) throw new Error((several ? `《${draft.title}》` : '') + common.join('；'))
  const earlier = shell.data.publishQueue.deliveries.filter(one => one.workId === workId && one.status !== 'canceled')
  const posts = accounts.map(account => ({
    account,
    ...accountDraft(draft, account, shell.data.bilibiliCatalogs?.[account.id]),
    isRepeated: earlier.some(one => one.accountId === account.id),
  }))
  const ready = posts.filter(({ issues }) => !issues.length)
  return { workId, draft: { ...draft, accountIds: ready.map(({ account }) => account.id) }, posts }
}

interface Confirmation {
  title: string
  postings: Posting[]
  option: string
  /** Where the words of the posts come from then. */
  source: (option: boolean) => Source
  fee: string
  button: string
  cost?: string
  /** Nothing would go out. */
  isIdle?: boolean
  /** Fails when anything has changed since it was shown. */
  check: () => Promise<void>
  send: (option: boolean) => Promise<unknown>
  sent: string
  /** Once it has gone out. */
  after?(): void
  /** Tells whether a call that failed has done its work all the same. */
  hasArrived: () => boolean
}

/** Asks before works go out to the chosen accounts. */
export function confirmBatch(workIds: string[]): void {
  const accounts = structuredClone(chosenAccounts())
  if (!workIds.length) throw new Error('请先选择作品')
  if (!accounts.length) throw new Error('请选择发布账号')
  const postings = workIds.map(id => postingOf(id, accounts, workIds.length > 1))
  const { going, accounts: takers, tasks, allToAll } = departure(postings)
  const quote = quoteOf(shell.data.account.publishingPricing)
  const deliveries = () => shell.data.publishQueue.deliveries.filter(({ workId }) => workIds.includes(workId))
  const before = new Set(deliveries().map(({ id }) => id))

  openConfirmation({
    title: '确认一键发布',
    postings,
    option: '上传后先检查，确认后再发布',
    source: looksFirst => (looksFirst ? 'form' : 'services'),
    fee: tasks ? feeMessage(quote, tasks) : '完成上面的设置后，请再次点击发布。',
    button: '开始发布',
    cost: quote ? `预计${tasks * quote.unitPrice}积分` : '价格待确认',
    isIdle: !tasks,
    async check() {
      if (!quote) throw new Error('发布价格尚未确认，请返回账号页自动同步后重新发布')
      if (
        !accounts.every(account => same(identity(account), accountOf(account.id) && identity(accountOf(account.id)!)))
      )
        throw new Error('目标账号已变化，请重新确认')
      for (const { workId, draft } of going) {
        const form = formOf(workId)
        if (!same({ ...form.draft, accountIds: draft.accountIds }, draft)) throw new Error('作品内容已变化，请重新确认')
        await form.save() // nothing that was typed earlier may arrive after this
      }
    },
    send: reviewBeforePublish =>
      kesto.publishBatch(
        going.map(({ workId, draft }) => ({ workId, draft })),
        { reviewBeforePublish, billingQuote: quote },
      ),
    sent: `已加入发布队列：${allToAll ? `${going.length} 个作品 × ${takers.length} 个账号` : `${tasks} 条发布任务`}`,
    hasArrived: () => deliveries().some(({ id }) => !before.has(id)),
    // The next press is about the next work.
    after() {
      for (const { workId } of going) shell.selectedWorkIds.delete(workId)
    },
  })
}

/** Asks before a delivery goes out whose page the user has looked at. */
export function confirmReviewed(delivery: DeliveryView): void {
  const { id, workId, accountId, draft, uploadSession, reviewPageToken, reviewDraftSnapshot } =
    structuredClone(delivery)
  const account = accountOf(accountId)
  if (!account) throw new Error('发布账号已变化，请重新选择')
  const now = () => shell.data.publishQueue.deliveries.find(one => one.id === id)
  const shown = [draft, uploadSession, reviewPageToken, reviewDraftSnapshot]

  openConfirmation({
    title: '确认发布',
    postings: [{ workId, draft, posts: [{ account, draft, issues: [] }] }],
    option: '我已检查平台页面的封面、话题和发布设置',
    source: platformReviewed => (usesApi(delivery) ? 'services' : platformReviewed ? 'page' : 'form'),
    fee: reviewedFeeMessage(delivery),
    button: '确认发布',
    async check() {
      const known = now()
      const still = known && [known.draft, known.uploadSession, known.reviewPageToken, known.reviewDraftSnapshot]
      if (!known || !publishCanConfirm(known) || !same(still, shown)) throw new Error('发布任务已变化，请重新检查')
    },
    send: platformReviewed =>
      kesto.approvePublish(id, { confirm: true, platformReviewed, reviewPageToken, reviewDraftSnapshot }),
    sent: '已确认发布，正在继续处理',
    hasArrived: () => now()?.status !== 'review',
  })
}

const NEW_PRICE = '发布价格已调整，本次未创建任务、未扣积分。'

function openConfirmation(confirmation: Confirmation): void {
  const { postings, option, fee, button, cost, isIdle = false } = confirmation
  let busy = false
  let chosen = false
  let error = ''
  /** A call has failed and nobody knows what it has done: first that has to be found out. */
  let isOpen = false

  const show = (now: { busy?: boolean; error?: string }) => {
    busy = now.busy ?? busy
    error = now.error ?? error
    holdOpen(dialog, busy)
  }
  const leave = async () => {
    if (!dialog.isConnected) return // somebody else has signed in
    show({ busy: false })
    dialog.close()
    confirmation.after?.()
    for (const listener of sentListeners) listener()
    await openRoute('publishQueue')
    status(confirmation.sent, 'done')
  }
  const takeNewPrice = async () => {
    show({ error: `${NEW_PRICE}正在同步最新价格…` })
    try {
      await kesto.accountRefresh()
      show({ busy: false })
      dialog.close()
      status('发布价格已更新，本次未创建任务、未扣积分。请再次点击发布并确认最新费用', 'note')
    } catch {
      show({ busy: false, error: `${NEW_PRICE}请关闭弹窗，返回账号页自动同步后重新确认` })
    }
  }
  /** Only when the deliveries are known can it be tried again: the first try may have sent everything. */
  const findOut = async (message: string) => {
    isOpen = true
    try {
      await syncPublishing()
    } catch {
      return show({ busy: false, error: '发布结果尚未确认，请先核对，不要重复发布' })
    }
    if (confirmation.hasArrived()) return leave()
    isOpen = false
    show({ busy: false, error: message })
  }
  const confirm = async () => {
    if (busy) return
    show({ busy: true, error: '' })
    if (isOpen) return findOut('')
    try {
      if (cost && !(await checkWorkFiles(postings.map(({ workId }) => workId)))) {
        show({ busy: false })
        return dialog.close()
      }
      await confirmation.check()
    } catch (failure) {
      return show({ busy: false, error: kestoErrors.message(failure) })
    }
    if (!dialog.isConnected) return
    try {
      await confirmation.send(chosen)
    } catch (failure) {
      const { code } = failure as HostFailure
      return code === 'PRICE_CHANGED' ? takeNewPrice() : findOut(kestoErrors.message(failure))
    }
    await leave()
  }

  const dialog = openDialog(
    confirmation.title,
    () => html`${postingList(postings, confirmation.source(chosen))}
      <label class="line choice">${choice(html`<input type="checkbox" .checked=${live(chosen)} ?disabled=${busy}
        @change=${(event: Event) => {
          chosen = (event.target as HTMLInputElement).checked
          show({})
        }}>`)}${option}</label>
      ${error ? html`<p class="error" role="alert">${error}</p>` : nothing}`,
    () => html`<small>${fee}</small><button type="button" class="plain" data-vc-close ?disabled=${busy}>取消</button>
      <button type="button" class="primary" aria-busy=${busy || nothing} ?disabled=${busy || isIdle} @click=${confirm}>${
        isOpen
          ? '核对结果'
          : html`${icon('send')}${button}${cost ? html`<span class="cost">· ${cost}</span>` : nothing}`
      }</button>`,
    { id: 'publish-confirm', closeLabel: '关闭发布确认', width: '960px', layout: 'postings' },
  )
  render()
}
