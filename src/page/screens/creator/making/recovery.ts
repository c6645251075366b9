import { html, nothing } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import type { WriteInput } from '../../../../shared/creation/writing-request.ts'
import { wasUseless } from '../../../../shared/tasks/links.ts'
import type { Operation, TaskView } from '../../../../shared/tasks/task.ts'
import { render } from '../../../frame/render.ts'
import { host } from '../../../host/bridge.ts'
import { vocaretLive } from '../../../host/live.ts'
import { vcModal } from '../../../kit/dialog.ts'
import { status } from '../../../kit/notice.ts'
import { working } from '../../../kit/working.ts'
import { vocaretLocal } from '../../../state/store.ts'
import { openWriter } from '../content/writer.ts'
import { draft, save } from '../draft.ts'
import { feeAgain } from '../fees.ts'
import { session } from '../session.ts'
import { creator, liveTasks, messageOf, whileOpen } from '../state.ts'
import { confirmNewCall } from './generate.ts'
import { inputOf, isReplaced, isSegment, lacksPlan, mayCallAnew, ownerOf } from './records.ts'

// Work that stopped is never sent again by itself: here the user lets it go on, or asks for something new.

const NAMES: Partial<Record<Operation, string>> = {
  speech: '配音',
  talk: '口播生成',
  render: '成片合成',
  write: '文案创作',
}
const STATUSES: Partial<Record<TaskView['status'], string>> = {
  unknown: '待查询',
  interrupted: '已中断',
  failed: '未完成',
  'download-lost': '下载待核对',
}

const rows = () =>
  liveTasks().filter(
    task =>
      ownerOf(task) === creator.creationId &&
      !task.internal &&
      !isSegment(task) &&
      task.operation in NAMES &&
      !isReplaced(task, liveTasks()) &&
      task.status !== 'succeeded' &&
      task.status !== 'planned',
  )

/** Is there any for the user to decide about? */
export const hasStopped = () => rows().some(({ executing }) => !executing)

function wayOn(task: TaskView): string {
  if (task.operation === 'render') return lacksPlan(task) ? '查看原结果' : '继续合成'
  return task.submitted ? '查询原任务' : '继续任务'
}

type Answer = Partial<{ text: string }>

function callAnew({ id, operation, payload }: TaskView): Promise<unknown> {
  const again = { ...payload, fresh: true }
  if (operation === 'render') return host.retryPlanning(id)
  if (operation === 'write') return host.write({ ...(again as WriteInput), retryOf: id })
  return operation === 'talk'
    ? host.talk(again as Parameters<typeof host.talk>[0])
    : host.speech(again as Parameters<typeof host.speech>[0])
}

/** A text that came after all waits in the script writer. */
function keepText(task: TaskView, text: string): void {
  const choices = vocaretLocal.state.creatorDrafts[ownerOf(task)]
  if (!choices) return
  const { direction = '', templateId = 'free', duration = 30, tone = 'natural' } = inputOf(task)
  const writer = choices.writer ?? { direction, templateId, duration, tone }
  choices.writer = { ...writer, text, resultOptions: inputOf(task), view: 'result' }
  save(ownerOf(task))
}

export async function recoverTasks(): Promise<void> {
  const isOpen = whileOpen()
  await vocaretLive.refreshTasks().catch(() => {})
  const work = working<string>(() => dialog, { otherwise: '生成未完成，请重试' })

  async function settle(task: TaskView, anew: boolean) {
    if (anew && !(await confirmNewCall())) return
    await work.run(async () => {
      const answer = (await (anew ? callAnew(task) : host.resumeTask(task.id))) as Answer
      await vocaretLive.refreshTasks().catch(() => {})
      if (task.operation === 'write' && answer?.text) keepText(task, answer.text)
      if (isOpen()) {
        const { step } = draft()
        creator.sessions.delete(creator.creationId)
        const { main, final } = session()
        draft().step = Math.min(step, final ? 2 : main ? 1 : 0) as typeof step
        save()
        render()
      }
      dialog.close()
      status('原任务已更新', 'done')
      if (task.operation === 'write' && isOpen()) openWriter()
    }, `${task.id} ${anew}`)
  }

  const row = (task: TaskView) => {
    const { id, operation, remoteId, executing } = task
    const said = inputOf(task).text
    const button = (anew: boolean, label: unknown) =>
      html`<button type="button" ?disabled=${!!work.now} aria-busy=${work.now === `${id} ${anew}` || nothing} @click=${() => settle(task, anew)}>${label}</button>`
    return html`<li><div><h3>${NAMES[operation]} · ${wasUseless(task) ? '未完成' : (STATUSES[task.status] ?? '进行中')}</h3>
      <p>${messageOf(task, '继续处理原任务，不重复提交')}</p><small>${said ? `“${said.slice(0, 60)}” · ` : ''}任务 ${remoteId ?? id}</small></div>${
        executing
          ? nothing
          : html`${wasUseless(task) ? nothing : button(false, wayOn(task))}${mayCallAnew(task) ? button(true, html`重新生成（新调用）${feeAgain(operation, inputOf(task))}`) : nothing}`
      }</li>`
  }
  const dialog = vcModal(
    '任务详情',
    () => html`${rows().length ? html`<ul class="rows">${repeat(rows(), ({ id }) => id, row)}</ul>` : html`<p>没有待恢复任务。</p>`}
      <p class="error" role="alert" data-recover-error>${work.error}</p>`,
    undefined,
    { width: '640px' },
  )
}
