import { html, nothing, type TemplateResult } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import type { DeliveryView } from '../../../../shared/publishing/delivery.ts'
import { render } from '../../../frame/render.ts'
import type { Screen } from '../../../frame/screens.ts'
import { kesto } from '../../../host/adapter.ts'
import { isPublishingKnown } from '../../../host/publishing.ts'
import { actionButton } from '../../../kit/component-runtime.ts'
import { fullTime, shortTime } from '../../../kit/format.ts'
import { status } from '../../../kit/notice.ts'
import { kestoUI, pager, tabs } from '../../../kit/ui-components.ts'
import { shell } from '../../../state/shell-state.ts'
import { accountOf, platformName } from '../accounts.ts'
import type { PublishingActions } from '../actions.ts'
import { cancelDelivery, lostByCancelling } from '../cancelling.ts'
import { sentListeners } from '../confirm.ts'
import { publishStatusLabel } from '../delivery-status.ts'
import { askToDo } from '../dialogs.ts'
import { accountAvatar, platformLogo } from '../pictures.ts'
import { sessionListeners } from '../scope.ts'
import { isReading, readAhead, showOutcome } from '../sync.ts'
import { unread } from '../unread.ts'
import { accountNameOf, deliveryState, projectNameOf, titleOf, workPicture } from './delivery-cells.ts'
import { openDetails } from './details.ts'
import { livePicture, soundSwitch, startLivePictures } from './live-pictures.ts'
import { firstTab, firstTabs, PAGE, queuePage, queueTabs, shortTitle, tabIds } from './queue.ts'
import { start } from './start.ts'
import { canGoOn, hasSteps, shownOf, type Tab } from './statuses.ts'

// The screen "发布队列": every delivery of the signed-in person, whichever project it came from.

export const queueScreen: Screen = {
  name: '发布队列',
  menu: 'main',
  icon: 'publishQueue',
  everywhere: true,
  view: renderQueue,
  approach: readAhead,
  enter: () => void showOutcome(), // what is known shows at once
}

const shown = {
  tab: 'active' as Tab,
  /** Until the user has, the queue itself chooses where something is. */
  chosenBy: undefined as 'queue' | 'user' | undefined,
  order: firstTabs.opened,
  page: 0,
}

const begin = (order: Tab[]) => () => void Object.assign(shown, { chosenBy: undefined, order, page: 0 })
sessionListeners.push(begin(firstTabs.opened))
sentListeners.push(begin(firstTabs.sent))

const show = (change: Partial<typeof shown>) => {
  Object.assign(shown, change)
  render()
}

const deliveries = (): DeliveryView[] => shell.data.publishQueue.deliveries

function openTab(): Tab {
  const isEmpty = !deliveries().some(delivery => shownOf(delivery).tab === shown.tab)
  if (!shown.chosenBy || (shown.chosenBy === 'queue' && isEmpty)) shown.tab = firstTab(deliveries(), shown.order)
  if (!isReading()) shown.chosenBy ??= 'queue' // what was known earlier decides nothing
  return shown.tab
}

export const startQueue = () => startLivePictures(() => queuePage(deliveries(), openTab(), shown.page).rows)

const stopped = (): string[] =>
  deliveries()
    .filter(delivery => canGoOn(delivery, accountOf(delivery.accountId)?.loginStatus))
    .map(({ id }) => id)

const cancellable = (): DeliveryView[] =>
  deliveries().filter(delivery => delivery.projectId === shell.projectId && shownOf(delivery).cancel)

function askToCancel(): void {
  const open = cancellable()
  askToDo(
    `取消 ${open.length} 条发布？`,
    `“${projectNameOf(open[0]!)}”中所有未完成的发布都会取消，其他工程的不受影响。${lostByCancelling(open)}`,
    '不取消',
    [{ name: `取消 ${open.length} 条发布`, kind: 'danger', run: cancelAll }],
  )
}

async function cancelAll(): Promise<void> {
  const { canceled, confirming } = await kesto.cancelAllPublishes(shell.projectId)
  await showOutcome()
  status(`已取消 ${canceled} 条发布${confirming ? ` · ${confirming} 条已提交，继续核对结果` : ''}`, 'done')
}

export const queueActions: PublishingActions = {
  async 'publish-queue-resume-all'() {
    const count = await kesto.resumePublishes(stopped())
    await showOutcome()
    status(`${count} 条发布将依次继续`, 'done')
  },
  'publish-queue-cancel-all': askToCancel,
}

function renderQueue(): TemplateResult {
  const tab = openTab()
  const { counts, rows, page, pages } = queuePage(deliveries(), tab, shown.page)
  shown.page = page
  return html`<header class="head"><h1>发布队列</h1><small>当前账号 · 全部工程</small><div class="tools">${
    stopped().length > 1
      ? actionButton('publish-queue-resume-all', `继续 ${stopped().length} 条发布`, {
          title: '已中断或未准备完成的发布依次继续，已提交的不会再次发送',
        })
      : nothing
  }${
    cancellable().length
      ? actionButton('publish-queue-cancel-all', '取消未完成的任务', {
          kind: 'plain',
          title: '仅取消当前工程未完成的发布任务',
        })
      : nothing
  }</div></header>
    <div class="list-page">
      ${tabs({
        name: '发布状态',
        items: tabIds.map(id => ({ id, name: queueTabs[id].name, title: queueTabs[id].title, count: counts[id] })),
        chosen: tab,
        choose: id => show({ tab: id as Tab, chosenBy: 'user', page: 0 }),
      })}
      <div class="scroll">${rows.length ? table(rows) : empty(tab)}</div>
    </div>
    <footer class="dock"><small>每页 ${PAGE} 条 · 共 ${counts[tab]} 条</small><div class="end">${pager(page, pages, page => show({ page }))}</div></footer>`
}

const empty = (tab: Tab) =>
  isPublishingKnown(shell.projectId)
    ? kestoUI.empty({ icon: 'send', title: `暂无${queueTabs[tab].name}任务` })
    : unread('发布队列', 'publishQueue')

const table = (rows: DeliveryView[]) => html`<table class="deliveries">
  <thead><tr><th>作品</th><th>工程</th><th>平台账号</th><th>状态</th><th>更新时间</th></tr></thead>
  <tbody>${repeat(rows, ({ id }) => id, row)}</tbody>
</table>`

function row(delivery: DeliveryView): TemplateResult {
  const { platform, accountId, updatedAt, createdAt } = delivery
  const [title, project, account] = [titleOf(delivery), projectNameOf(delivery), accountNameOf(delivery)]
  const time = updatedAt || createdAt
  return html`<tr>
    <td>${workPicture(delivery)}<span title=${title}>${shortTitle(title)}</span></td>
    <td title=${project}>${project}</td>
    <td>${accountAvatar(accountOf(accountId) ?? { name: account })}<span title=${account}>${account}<small>${platformLogo(platform)}${platformName(platform)}</small></span></td>
    <td>${livePicture(delivery)}${state(delivery)}${
      shownOf(delivery).cancel
        ? html`<button type="button" class="plain" title="取消这条发布" aria-label="取消这条发布" @click=${() => start(cancelDelivery(delivery))}>取消</button>`
        : nothing
    }${soundSwitch(delivery)}</td>
    <td><time datetime=${new Date(time).toISOString()} title=${fullTime(time)}>${shortTime(time)}</time></td>
  </tr>`
}

/** Leads to what can be done, where there is anything. */
const state = (delivery: DeliveryView) =>
  hasSteps(delivery)
    ? html`<button type="button" class="plain" aria-haspopup="dialog" aria-label="${publishStatusLabel(delivery)}，查看发布详情"
        @click=${() => openDetails(delivery)}>${deliveryState(delivery)}</button>`
    : deliveryState(delivery, 'plain')
