/*
 * Lists the narrations spoken outside a creation and gives each a row by its status: a finished
 * one gets a sound row with export and delete, another its progress or a button to go on. The
 * tasks are read from the live resources whenever the list is built. Resuming and deleting run
 * through the `Work` that the dialog passes in, and while it is busy those buttons are disabled in
 * all rows.
 */
import { html, nothing, type TemplateResult } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import { kestoErrors } from '../../../../shared/errors/error-texts.ts'
import { wasUseless } from '../../../../shared/tasks/links.ts'
import { taskRule } from '../../../../shared/tasks/status.ts'
import type { TaskView } from '../../../../shared/tasks/task.ts'
import { host } from '../../../host/bridge.ts'
import { deleteLocal } from '../../../host/deletion.ts'
import { vocaretLive } from '../../../host/live.ts'
import { kestoConfirm } from '../../../kit/confirm.ts'
import { icon } from '../../../kit/icon-runtime.ts'
import { soundRow } from '../../../kit/voice-player.ts'
import { exportSound } from '../../../player/exports.ts'
import { dropMedia } from '../../../player/video-stage.ts'
import { shell } from '../../../state/shell-state.ts'
import { cost, speechFee } from '../../creator/fees.ts'

type Narration = TaskView<'speech'>

/** What was spoken in these projects without a creation around it, the newest first. */
export const narrations = (...projects: string[]): Narration[] =>
  (vocaretLive.resources.tasks as Narration[]).filter(
    ({ operation, payload, internal, detached, retryTaskId }) =>
      operation === 'speech' &&
      !retryTaskId &&
      payload.alone &&
      projects.includes(payload.projectId!) &&
      !internal &&
      !detached,
  )

/** What the dialog around the list does, one thing at a time. */
interface Work {
  /**
   * Not empty while a job runs; the rows only test whether it is.
   */
  now: string
  run(job: () => unknown): unknown
}

export const narrationList = (work: Work) =>
  html`<ul class="sounds" aria-label="已生成的配音">${repeat(
    narrations(shell.projectId, ''), // what was spoken before there was a project is in each
    ({ id }) => id,
    task => (task.status === 'succeeded' ? spoken(task, work) : unfinished(task, work)),
  )}</ul>`

/**
 * The default stands in for a missing name only; an empty string stays empty.
 */
export const nameOf = ({ name = '配音' }: Narration) => name

function spoken(task: Narration, work: Work): TemplateResult {
  const { id, outputId, url, payload } = task
  const name = nameOf(task)
  const save = html`<button type="button" class="plain icon-only" aria-label="导出${name}" title="导出"
    @click=${() => exportSound(outputId!, name)}>${icon('download')}</button>`
  return soundRow({ id, name, url, about: payload.text, end: html`${save}${bin(task, work)}` })
}

function unfinished(task: Narration, work: Work): TemplateResult {
  const { id, payload, executing, message } = task
  const name = nameOf(task)
  // A running task shows its script; a stopped one shows why, or a general line when the message
  // yields no text.
  const about = executing ? payload.text : kestoErrors.message(message) || '配音还没有完成'
  const goOn = () => work.run(() => host.resumeTask(id))
  // Decides the label: a task that was useless is generated anew and shows its price, any other
  // just continues. Both buttons call the same `resumeTask`.
  const isAnew = wasUseless(task)
  const { text: script, durationFactor = 1 } = payload
  const label = isAnew ? html`重新生成${cost(speechFee({ script, durationFactor }))}` : '继续'
  // The bin is left out while the task executes, and also when it has begun and can continue. A
  // task that has not begun, or is to be made anew, can be deleted.
  return html`<li><span><b title=${name}>${name}</b><small title=${about}>${about}</small></span>${
    executing
      ? html`<span class="status" role="status" data-status="running">生成中…</span>`
      : html`<button type="button" ?disabled=${!!work.now} @click=${goOn}>${label}</button>${taskRule(task).begun && !isAnew ? nothing : bin(task, work)}`
  }</li>`
}

/**
 * The click may land on the icon inside the button, so the row is found from the target upwards.
 */
const bin = (task: Narration, work: Work) =>
  html`<button type="button" class="plain icon-only" aria-label="删除${nameOf(task)}" title="删除" ?disabled=${!!work.now}
    @click=${({ target }: Event) => remove(task, work, (target as Element).closest('li')!)}>${icon('trash-2')}</button>`

async function remove(task: Narration, work: Work, row: HTMLElement): Promise<void> {
  const { response } = await kestoConfirm({
    title: '删除这段配音？',
    message: `“${nameOf(task)}”将从本机删除，已导出的文件会保留。`,
    buttons: ['取消', '删除'],
    type: 'warning',
  })
  // The response is the index in `buttons`: 0 is 取消, 1 is 删除.
  if (response !== 1) return
  await work.run(async () => {
    // The row's media is dropped before the file is deleted, and given back if that fails. The
    // error is thrown again so that `work.run` still learns of it.
    const giveBack = dropMedia(row)
    await deleteLocal('material', task.id).catch(error => {
      giveBack()
      throw error
    })
  })
}
