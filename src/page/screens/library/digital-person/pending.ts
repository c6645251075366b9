/*
 * Draws a card for each digital person that is not saved yet and keeps those cards current.
 * `followDigitalPeople` listens to task changes and also polls every second; both repaint through
 * `vocaretLive.paintLibrary`, and a task change updates the open workshop too. Each call adds
 * another listener and another poll, so it should run once.
 */
import { html, nothing, type TemplateResult } from 'lit-html'
import { styleMap } from 'lit-html/directives/style-map.js'
import { liveListeners, vocaretLive } from '../../../host/live.ts'
import { icon } from '../../../kit/icon-runtime.ts'
import { poll } from '../../../kit/poller.ts'
import { shell } from '../../../state/shell-state.ts'
import { vocaretLocal } from '../../../state/store.ts'
import { library } from '../tab.ts'
import { followWorkshop, openDigitalPerson } from './dialog.ts'
import { discard } from './discard.ts'
import type { ImageTask, VideoTask } from './settings.ts'
import {
  findTask,
  isActive,
  isAvatarTask,
  isDiscardable,
  isDone,
  nameOf,
  pendingResults,
  phaseOf,
  waitedFor,
} from './tasks.ts'

/** Stands among the presenters for somebody who is none yet. */
export function pendingCard(task: ImageTask | VideoTask): TemplateResult {
  const { id } = task
  const name = nameOf(task)
  const active = isActive(task)
  // A video shows the picture it was made from. If that task can't be found or isn't done, the
  // card falls back to the uploaded reference, and without one to an icon.
  const picture = task.operation === 'avatar-image' ? task : findTask('avatar-image', task.payload.imageTaskId)
  const reference = task.payload.referenceId && `/media/${encodeURIComponent(task.payload.referenceId)}`
  const shown = isDone(picture) ? picture!.url : reference
  // A finished result is marked `waiting`, since it still has to be saved. Statuses that are
  // neither done nor active, such as `failed`, pass through unchanged.
  const mark = isDone(task) ? 'waiting' : active ? 'running' : task.status
  const now = isDone(task) && task.operation === 'avatar-video' ? '待保存形象' : phaseOf(task)
  // Goes by the card's own task, not by the picture shown: a finished picture under a running
  // video still gets 0.3.
  const done = styleMap({ '--done': isDone(task) ? '0.9' : '0.3' })
  return html`<div><button type="button" class="card" aria-haspopup="dialog" aria-label="${now}：${name}" data-avatar-job=${id}
      @click=${() => openDigitalPerson(id)}>${
        shown
          ? html`<img class="developing" style=${done} src=${shown} alt="">`
          : html`<span class="swatch">${icon(task.operation === 'avatar-video' ? 'video' : 'image')}</span>`
      }<span><b>${name}</b><span class="status" data-status=${mark}>${now}</span>${
        active ? html`<small>${waitedFor(task)}</small>` : nothing
      }</span></button>${
        isDiscardable(task)
          ? html`<button type="button" class="plain icon-only" aria-label="删除${name}" title="删除" data-avatar-delete=${id}
            @click=${() => discard(id)}>${icon('trash-2')}</button>`
          : nothing
      }</div>`
}

/** Shows what becomes of digital people, whether or not their dialog is open. */
export function followDigitalPeople(): void {
  liveListeners.task.push(task => {
    if (!isAvatarTask(task) || task.billingOwner !== shell.data.account.user?.id) return
    const voice = task.operation === 'avatar-video' && task.voiceExtraction?.status === 'succeeded' && task.voiceId
    // Without this check, each later event of the same finished task would reload the library
    // again.
    const isNew = voice && !vocaretLocal.state.voices.some(({ id }) => id === voice)
    if (isNew) vocaretLive.reloadLibrary().catch(() => {}) // the next reload has it too
    followWorkshop()
    vocaretLive.paintLibrary()
  })
  // Waiting times are only visible on the people tab and only grow for active tasks, so otherwise
  // there is nothing to repaint.
  const needed = () => library.tab === 'people' && pendingResults().some(isActive)
  poll(async () => vocaretLive.paintLibrary(), { every: 1000, needed }) // cards count the seconds
}
