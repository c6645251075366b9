/*
 * Shows the creations of the open project as a table with filters and pages, with dialogs for
 * details and for previewing a finished video. Rows are derived from studio.data whenever they are
 * needed, while the chosen filter, the page and a busy flag are kept between drawings. Details,
 * preview, retry and cancel receive an id and look the row up again, so they act on its present
 * state and do nothing if it is gone. Retry and cancel share one path that admits a single change
 * at a time.
 */
import { html, nothing, type TemplateResult } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import { actionButton } from '../../../page/kit/component-runtime.ts'
import { redraw, vcModal } from '../../../page/kit/dialog.ts'
import { shortTime } from '../../../page/kit/format.ts'
import { kestoUI, pager, tabs } from '../../../page/kit/ui-components.ts'
import { resolutionLabel } from '../../../shared/creation/output-format.ts'
import { keepWith, offer, type Studio } from '../core.ts'
import { openVideo } from '../video-dialog.ts'
import {
  type CreationQueueRow,
  creationQueueFailureSummary,
  creationQueueFilters,
  creationQueueView,
  type Filter,
  queueRow,
  retryOf,
  statusOf,
} from './rows.ts'

/** All creations of the open project, and what can be done about each. */
export function createQueue(studio: Studio) {
  // `isBusy` belongs to the whole queue, not to a row: it is handed to the retry and cancel
  // buttons of every row.
  const shown = studio.kept(() => ({ filter: 'all' as Filter, page: 0, isBusy: false }))
  // The dialogs now open, held so they can be redrawn together and closed before a preview.
  const dialogs = new Set<HTMLDialogElement>()

  // Signed out, the queue is empty whatever the data holds. The project is compared after
  // queueRow, which brings both spellings of its id into one field.
  const rows = (): CreationQueueRow[] =>
    studio.data.account.loggedIn
      ? studio.data.creationQueue.map(queueRow).filter(({ projectId }) => projectId === studio.projectId)
      : []
  // Searches this project's rows only, so an id from another project finds nothing.
  const creationQueueTask = (id: string) => rows().find(row => row.id === id)
  // Merges the change into the kept state and draws; what is not named stays as it was.
  const look = (change: Partial<ReturnType<typeof shown>>) => {
    Object.assign(shown(), change)
    studio.show()
  }

  // Gives nothing when the row has no retry. A failed local row reads 重试 in the table and 重试本地创作
  // in the details, which ask for the primary kind.
  const retryButton = (row: CreationQueueRow, kind = 'plain') => {
    const name = retryOf(row)
    const place = kind === 'primary' && row.mode === 'local' ? '本地创作' : ''
    return name
      ? actionButton('creation-queue-retry', name + place, {
          id: row.id,
          kind,
          ...offer(studio, 'retryTask', shown().isBusy),
        })
      : nothing
  }
  // A status without a mark, such as success, gets no data-status attribute at all, since
  // `nothing` removes it.
  const badge = (row: CreationQueueRow) => {
    const { name, mark } = statusOf(row)
    return html`<span class="status" data-status=${mark ?? nothing}>${name}${row.status === 'running' ? ` ${row.progress}%` : ''}</span>`
  }
  const cells = (row: CreationQueueRow): TemplateResult => {
    const { id, title, status, isBatch, index, total, batchName } = row
    // A success without an output path has nothing to preview, so its title stays plain text.
    const isDone = status === 'success' && !!row.output_path
    // False for other statuses, which makes the tooltip fall back to the batch name and the small
    // line to the place in the batch.
    const why = ['failed', 'interrupted'].includes(status) && creationQueueFailureSummary(row)
    const place = isBatch ? `第 ${index} / ${total} 条` : '单条创作'
    return html`<td title=${why || batchName}>${
      isDone ? actionButton('creation-queue-preview', title, { id, kind: 'link' }) : html`<b>${title}</b>`
    }<small class="cut">${why ? `原因：${why}` : place}</small></td>
      <td>${row.projectName}<small class="cut">${row.templateName}</small></td>
      <td>${row.ratio || '—'}<small>${resolutionLabel(row.resolution) || '—'}</small></td>
      <td><button type="button" class="plain" data-action="creation-queue-details" data-id=${id} title=${
        row.error || row.phase || statusOf(row).name
      }>${badge(row)}</button></td>
      <td>${Number.isFinite(row.createdAt) ? shortTime(row.createdAt) : '—'}</td>
      <td>${actionButton('creation-edit-open', status === 'success' ? '编辑' : '查看', { id, kind: 'plain' })}${retryButton(row)}${
        statusOf(row).cancel
          ? actionButton('creation-queue-cancel', '取消', {
              id,
              kind: 'plain',
              ...offer(studio, 'cancelTask', shown().isBusy),
            })
          : nothing
      }</td>`
  }

  const view = (): TemplateResult => {
    const { filter, page: wanted } = shown()
    // The page drawn may be lower than the one wanted, when rows have gone or the list is short.
    // It is not written back, so the wanted page returns if the rows do.
    const { rows: listed, empty, counts, total, page, pages } = creationQueueView(rows(), filter, wanted)
    const name = filter === 'all' ? '创作' : creationQueueFilters[filter]
    return html`<div class="line">${tabs({
      name: '创作状态',
      items: Object.entries(creationQueueFilters).map(([id, name]) => ({ id, name, count: counts[id] })),
      chosen: filter,
      data: id => ({ action: 'creation-queue-filter', id }),
    })}<span class="end"></span>${actionButton('creation-queue-refresh', '刷新', { kind: 'plain' })}</div>
      ${
        listed.length
          ? html`<table class="creation-queue"><thead><tr>${[
              '视频',
              '工程与模板',
              '画面',
              '状态',
              '创建时间',
              '操作',
            ].map(head => html`<th>${head}</th>`)}</tr></thead><tbody>${repeat(
              listed,
              ({ id }) => id,
              row => html`<tr data-id=${row.id}>${cells(row)}</tr>`,
            )}${Array.from({ length: empty }, () => html`<tr aria-hidden="true"><td colspan="6"></td></tr>`)}</tbody></table>`
          : kestoUI.empty({
              title: `暂无${name}任务`,
              ...(filter === 'all' && { action: 'creation-start', label: '开始创作' }),
            })
      }<div class="line"><small>每页 10 条 · 共 ${total} 条</small><span class="end"></span>${pager(page, pages, page => look({ page }))}</div>`
  }

  /** Opens what belongs to a row; it goes with the project. */
  const keepOpen = (dialog: HTMLDialogElement) => {
    // Every dialog registered here leaves the set through its own close event, however it was
    // closed.
    dialogs.add(dialog)
    dialog.addEventListener('close', () => dialogs.delete(dialog))
    return keepWith(studio, dialog)
  }
  const details = (id: string) => {
    if (!creationQueueTask(id)) return
    // Evaluated anew at each redraw, so an open dialog follows its row's status and progress.
    const content = () => {
      const row = creationQueueTask(id)
      if (!row) {
        // Put off until the running code has finished, because `dialog` may not be assigned yet
        // while its first content is made.
        queueMicrotask(() => dialog.close())
        return nothing as unknown as TemplateResult
      }
      const { localFailure, isBatch, index, total } = row
      return html`<h3>${row.title}</h3><p>${row.projectName}${isBatch ? ` · 第 ${index} / ${total} 条` : ''}</p><p>${badge(row)}</p>${
        localFailure
          ? html`<p>失败原因：${localFailure.reason}</p><p>处理建议：${localFailure.suggestion}</p>`
          : html`<p>${row.error || row.phase || statusOf(row).name}</p>`
      }`
    }
    const actions = () => {
      // The row may have vanished since the dialog opened; then only the close button remains.
      const row = creationQueueTask(id)
      return html`<button type="button" class="plain" data-vc-close>关闭</button>${row ? retryButton(row, 'primary') : nothing}`
    }
    const dialog: HTMLDialogElement = keepOpen(
      vcModal('创作详情', content, actions, { id: 'creation-queue-details', closeLabel: '关闭创作详情' }),
    )
  }
  const preview = (id: string) => {
    const row = creationQueueTask(id)
    // The same condition under which the table offers the preview, tested again because the row
    // may have changed since it was drawn.
    if (row?.status !== 'success' || !row.output_path) return
    // Deleting from a Set while walking it is allowed, so the close listeners can't upset this
    // loop.
    for (const dialog of dialogs) dialog.close()
    const url = studio.services.outputPreview(id)
    let isLost = false
    const dialog = keepOpen(
      openVideo(
        row.title,
        { label: '作品预览', url },
        () =>
          html`<small role="status">${isLost ? '文件可能已移动，请在输出文件夹中检查。' : nothing}</small>${actionButton(
            'creation-queue-reveal',
            '文件夹',
            { id, kind: 'end' },
          )}`,
        '关闭作品预览',
      ),
    )
    // A media error event does not bubble, so the listener has to sit on the video itself. The
    // redraw then shows the note that the file may have moved.
    dialog.querySelector('video')!.addEventListener('error', () => {
      isLost = true
      redraw(dialog)
    })
  }

  /** The buttons of all rows wait for one of them. */
  const change = async (
    id: string,
    may: (row: CreationQueueRow) => unknown,
    work: (id: string) => Promise<unknown>,
  ) => {
    const row = creationQueueTask(id)
    // Held in a variable so that the flag is cleared on the same object it was set on.
    const now = shown()
    // A second click, a vanished row, or a row whose status no longer permits the change ends here
    // without a request.
    if (now.isBusy || !row || !may(row)) return
    // Set and drawn before the first await, so no other change can slip in while the request runs.
    now.isBusy = true
    studio.show()
    try {
      await studio.mine(work(id))
      // Still within the busy time, so the buttons are not released before the queue has caught up
      // with the change.
      await studio.catchUp()
    } finally {
      // Runs after a failure too, or one rejected request would block the buttons for good; the
      // error still reaches the caller.
      now.isBusy = false
      studio.show()
    }
  }

  return {
    view,
    creationQueueTask,
    // Narrower than the active filter: a row waiting for balance is listed there but does not
    // count as moving.
    isMoving: () => rows().some(({ status }) => ['queued', 'running', 'canceling'].includes(status)),
    /** Shows what is under way, from its first page. */
    follow: () => look({ filter: 'active', page: 0 }),
    redrawDialogs() {
      for (const dialog of dialogs) redraw(dialog)
    },
    actions: {
      // An unknown id is ignored. The page goes back to the first, as the old number belonged to
      // another list.
      filter: (id: string) => id in creationQueueFilters && look({ filter: id as Filter, page: 0 }),
      refresh: () => studio.refresh(),
      details,
      preview,
      reveal: (id: string) => studio.services.revealOutput(id),
      // The name of the retry doubles as permission: a row without one is refused.
      retry: (id: string) => change(id, retryOf, studio.services.retryTask),
      cancel: (id: string) => change(id, row => statusOf(row).cancel, studio.services.cancelTask),
    } satisfies Record<string, (id: string) => unknown>,
  }
}
