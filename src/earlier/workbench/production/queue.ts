/*
 * Shows the tasks being made and moves them on. The queue page filters and lists them, and each
 * row offers the step that suits its state; the stage page shows one task that awaits
 * confirmation, with its snapshot beside it. The bench's activeTask id links the two pages.
 * Actions replace entries in the session's task list or change them in place, then draw again, and
 * a task that has passed its last phase leads on to the works page.
 */
import { html, nothing } from 'lit-html'
import type { Actions } from '../actions.ts'
import type { Workbench } from '../bench.ts'
import {
  button,
  dataTable,
  emptyState,
  field,
  type Markup,
  onAction,
  pageHeading,
  segment,
  statusMark,
  type Tone,
} from '../kit.ts'
import { activeTask, preview } from './preview.ts'
import { advance, confirmPhase, makeTasks, type ProductionTask, phases, retryTask, stopTask } from './tasks.ts'

// What is being made, and the check of one of its phases.

const STATES: Record<ProductionTask['state'], [text: string, tone: Tone]> = {
  queued: ['排队中', 'neutral'],
  requires_confirmation: ['待确认', 'info'],
  succeeded: ['已完成', 'success'],
  failed: ['失败', 'danger'],
  unknown: ['结果未知', 'warning'],
  stopped: ['已停止后续', 'neutral'],
}
const FILTERS = [
  ['all', '全部'],
  ['requires_confirmation', '待确认'],
  ['succeeded', '已完成'],
  ['failed', '失败'],
  ['unknown', '未知'],
] as const

/** What can be done with a task now. */
const NEXT: Partial<Record<ProductionTask['state'], [action: string, text: string]>> = {
  requires_confirmation: ['inspect', '检查并继续'],
  failed: ['retry', '恢复失败项'],
  unknown: ['query', '查询原任务'],
  succeeded: ['work', '检查成片'],
}

export function queuePage({ session, filter }: Workbench): Markup {
  const { tasks } = session
  // Used for the rows and for the counts on the filters, so the two cannot disagree.
  const of = (state: string) => tasks.filter(task => state === 'all' || task.state === state)
  const rows = of(filter)
  // The task's id is joined to the action name; handlers such as 'inspect-' and 'retry-' receive
  // it as their second argument.
  const next = ({ id, state }: ProductionTask) =>
    NEXT[state] ? button(NEXT[state][1], { action: `${NEXT[state][0]}-${id}`, small: true }) : '后续步骤已停止'
  const create = button('去创作', { action: 'go-editor', variant: 'primary' })
  return html`${pageHeading('创作队列', '执行、费用与产物分别记录，未知结果先查询。', tasks.length ? button('停止未提交步骤', { action: 'stop-all' }) : create)}
    ${segment(
      '任务筛选',
      filter,
      FILTERS.map(([id, name]) => [id, `${name} ${of(id).length}`]),
      filter => ({ filter }),
    )}
    ${
      rows.length
        ? dataTable<ProductionTask>(
            '制作任务',
            [
              {
                label: '口播内容',
                render: ({ title, id }) => html`<b>${title}</b><small>${id.slice(0, 8)} · 任务快照</small>`,
              },
              { label: '当前阶段', render: ({ phase }) => phases[phase]! },
              { label: '状态', render: ({ state }) => statusMark(...STATES[state]) },
              {
                label: '积分 / 产物',
                render: ({ billing, artifact }) =>
                  html`${billing === 'simulated' ? '—' : '待核对'}<small>${artifact === 'demo_ready' ? '预览可用' : '尚未就绪'}</small>`,
              },
              { label: '操作', render: next },
            ],
            rows,
          )
        : tasks.length
          ? emptyState(
              '没有匹配的任务',
              '试试查看全部任务。',
              button('显示全部', { action: 'filter-all', variant: 'primary' }),
            )
          : emptyState('还没有制作任务', '从一条口播开始，也可以批量创建。', create)
    }`
}

export function stagePage(bench: Workbench): Markup {
  const task = activeTask(bench)
  // Only a task that awaits confirmation can be checked. With none active, or one in another
  // state, the queue is shown in place of the check.
  if (task?.state !== 'requires_confirmation') return queuePage(bench) // the way back leads here, too
  const { title, phase, approvedScript, snapshot } = task
  const name = phases[phase]!
  // The position in this list is the phase, so the order must match the phases. Only one entry is
  // drawn, which is why two fields can share the id that the confirmation reads. The fourth phase
  // has nothing to fill in.
  const checks: Markup[] = [
    field({ id: 'stage-script', label: '主题', value: title }),
    field({
      id: 'stage-script',
      label: '文案',
      multiline: true,
      rows: 9,
      value: approvedScript ?? snapshot.script ?? '',
    }),
    html`<p>试听生成结果，再确认是否进入人物画面阶段。</p>${button('试听声音', { action: 'listen', icon: 'play' })}`,
    nothing,
    html`<p>检查字幕、声音和画面后，将本条加入作品。发布需另行发起。</p>`,
  ]
  return html`${pageHeading('阶段检查', `${title} · 第${phase + 1}阶段`, button('返回创作队列', { action: 'go-queue' }))}
    <ol class="steps">${phases.map((name, at) => html`<li aria-current=${at === phase ? 'step' : nothing}>${at + 1} ${name}</li>`)}</ol>
    <div class="vc-beside"><section class="lib-details"><h2>${name.replace('检查', '')}检查</h2>${checks[phase]}<p role="alert" class="error" id="stage-error"></p>
      <div class="line">${button('确认本条并继续', { action: 'confirm-stage', variant: 'primary' })}${button('确认本批同阶段', { action: 'confirm-batch' })}</div>
      <small>当前任务使用提交时的快照。新草稿编辑不会修改已提交任务。</small></section>${preview(bench, `${name}预览`)}</div>`
}

/**
 * The list is assigned anew, so a task object held from before may no longer be the one in the
 * session; look it up again afterwards.
 */
const replace = ({ session }: Workbench, change: (task: ProductionTask) => ProductionTask) => {
  session.tasks = session.tasks.map(change)
}

/**
 * Stores the edited text on the active task first and confirms afterwards, so that the confirmed
 * task carries the edit. With a batch, other tasks move on too, but each keeps its own title and
 * script.
 */
function stageAdvance(bench: Workbench, withBatch: boolean) {
  const task = activeTask(bench)
  if (!task) return
  const text = document.querySelector<HTMLInputElement>('#stage-script')?.value
  // Only the first two phases have a text field; later ones find none and must not be held back by
  // that.
  if (task.phase < 2 && !text?.trim()) {
    document.getElementById('stage-error')!.textContent = '内容不能为空，请先填写。'
    return
  }
  if (text && task.phase === 0) task.title = text
  // Every confirmed script raises the revision by one, starting from 0, so the first one is
  // revision 1.
  if (text && task.phase === 1)
    Object.assign(task, { approvedScript: text, contentRevision: (task.contentRevision ?? 0) + 1 })
  // The active task is always meant; others only if they wait in the same phase. This reads
  // task.phase while the list is being mapped, so confirmPhase must answer a new task: altering
  // the active one would change the comparison for those after it.
  const isMeant = (other: ProductionTask) =>
    other.id === task.id || (withBatch && other.phase === task.phase && other.state === 'requires_confirmation')
  replace(bench, other => (isMeant(other) ? confirmPhase(other) : other))
  // The task is looked up again because the list was replaced. Unless it is finished, the page is
  // drawn for its next phase.
  if (activeTask(bench)?.state !== 'succeeded') return bench.render()
  bench.go('works')
  bench.notify('已加入作品')
}

/** Entries that the library hands over become tasks at once. */
export function startTasks(bench: Workbench, entries: { title: string; snapshot: ProductionTask['snapshot'] }[]) {
  for (const { title, snapshot } of entries) {
    // Each entry has its own snapshot, so tasks are made one at a time, and the entry's title
    // replaces the generated one.
    const made = makeTasks(1, snapshot).map(task => ({ ...task, title }))
    bench.session.tasks.push(...advance(made, bench.draft.runMode))
  }
}

/**
 * Another filter gives another list, so paging starts again at the first page.
 */
export const setFilter = (bench: Workbench, filter: string) => {
  Object.assign(bench, { filter, listPage: 0 })
  bench.render()
}

export const queueActions: Actions<Workbench> = {
  'inspect-'(bench, id) {
    bench.activeTask = id
    bench.go('stage')
  },
  'confirm-stage': bench => stageAdvance(bench, false),
  'confirm-batch': bench => stageAdvance(bench, true),
  'stop-all'(bench) {
    // Every task is passed in; which states are left as they are is up to stopTask.
    replace(bench, stopTask)
    bench.render()
    bench.notify('已停止未提交步骤；未知任务仍需查询')
  },
  // Puts up to two unfinished tasks into the states 'failed' and 'unknown' for a demonstration.
  // The filtered list holds the same objects as the session, so assigning to them changes the
  // queue itself.
  inject(bench) {
    const open = bench.session.tasks.filter(({ state }) => state !== 'succeeded' && state !== 'unknown')
    if (open[0]) Object.assign(open[0], { state: 'failed', phase: 2 })
    if (open[1]) Object.assign(open[1], { state: 'unknown' })
    bench.render()
    bench.notify('已演示失败和结果未知；其余独立任务保留')
  },
  'retry-'(bench, id) {
    const dialog = bench.dialog(
      '恢复失败项',
      nothing,
      button('恢复任务', { action: 'retry-confirm', variant: 'primary' }),
    )
    onAction(dialog, 'retry-confirm', () => {
      // Tasks other than the chosen one pass through unchanged. retryTask throws for a task that
      // has not failed; the queue offers this action for failed ones only.
      replace(bench, task => (task.id === id ? retryTask(task) : task))
      dialog.close()
      bench.render()
    })
  },
  'query-'(bench) {
    // The dialog only closes again: the task stays 'unknown' and keeps its place in the queue.
    const dialog = bench.dialog('查询原任务', nothing, button('保留待核对', { action: 'keep-unknown' }))
    onAction(dialog, 'keep-unknown', dialog.close)
  },
  'filter-all': bench => setFilter(bench, 'all'),
}
