/*
 * Draws the choice between publishing now and at a set time, with the hints or warnings of the
 * platforms concerned. The time is worked out from the draft's settings at each drawing; a choice
 * is written back to them through `set`, which then calls `changed`. An empty time stands for
 * publishing at once.
 */
import { html, nothing, type TemplateResult } from 'lit-html'
import { platformIds } from '../../../shared/publishing/platforms.ts'
import * as schedule from '../../../shared/publishing/schedule.ts'
import { icon } from '../../kit/icon-runtime.ts'
import { segmented } from '../../kit/ui-components.ts'
import { chosenAccounts } from './accounts.ts'
import type { WorkForm } from './drafts.ts'
import { formatPublishTime, pickSchedule } from './schedule-picker.ts'

/** A time that every platform still takes when the work has been uploaded: two hours ahead, counted from then. */
const usualTime = () => new Date(Date.now() + 2.5 * 3_600_000).toISOString()

/** The one time at which a work goes out, wherever it goes. */
export function scheduleSection({ draft }: WorkForm, changed: () => void): TemplateResult {
  const { scheduleAt, conflict } = schedule.resolve(draft.settings)
  const chosen = new Set(chosenAccounts().map(({ platform }) => platform))
  // As long as no account is chosen, every platform counts, so its limits show early.
  const concerned = platformIds.filter(id => !chosen.size || chosen.has(id))
  const hints = concerned.map(schedule.hint).filter(Boolean)
  // Platforms may raise the same issue in the same words; the set shows it once.
  const issues = [...new Set(concerned.flatMap(id => schedule.issues(id, scheduleAt)))]
  // Serves both the switch and the picker. The settings are replaced before `changed` runs, so
  // whatever it does finds the new time.
  const set = (time: string) => {
    draft.settings = schedule.apply(draft.settings, time)
    changed()
  }
  // With a conflict neither way is marked, and the user has to pick one. Choosing later keeps a
  // time that is already there and otherwise takes the usual one. Issues push out the hints.
  return html`<section>
    <div class="line"><h3>作品发布时间</h3><small>此设置适用于本作品的所有发布平台和账号</small></div>
    <div class="line">${segmented({
      name: '作品发布方式',
      items: [
        ['now', '立即发布'],
        ['later', '定时发布'],
      ],
      chosen: conflict ? undefined : scheduleAt ? 'later' : 'now',
      choose: way => set(way === 'now' ? '' : scheduleAt || usualTime()),
    })}${
      scheduleAt
        ? html`<button type="button" aria-label="作品定时发布时间：${formatPublishTime(scheduleAt)}"
            @click=${() => pickSchedule(scheduleAt, set)}>${icon('calendar')}${formatPublishTime(scheduleAt)}</button>`
        : nothing
    }</div>
    ${conflict ? html`<p class="warning" role="status">旧草稿存在多个平台时间，请确认一个统一时间后发布。</p>` : nothing}
    ${
      issues.length
        ? html`<p class="warning" role="status">${issues.join('；')}</p>`
        : html`<small>${hints.join('；') || '可以选择任何未来时间'}</small>`
    }
  </section>`
}
