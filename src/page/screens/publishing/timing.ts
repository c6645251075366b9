/*
 * Shows in one badge when a work goes out. A published delivery wins over all else, then a time
 * still in conflict, then a set time; without any of these the badge says that it goes out at
 * once.
 */
import { html, type TemplateResult } from 'lit-html'
import { resolve } from '../../../shared/publishing/schedule.ts'
import { shell } from '../../state/shell-state.ts'
import { publishNames, publishStatusLabel } from './delivery-status.ts'
import { knownDraft } from './drafts.ts'
import { ofWork } from './of-work.ts'

/**
 * The Swedish locale writes year-month-day, so 16 characters end at the minute, in this machine's
 * time zone.
 */
const local = (time: string) => new Date(time).toLocaleString('sv').slice(0, 16) // 2025-04-19 18:30

/** When a work goes out, or that it has. */
export function timingBadge(workId: string): TemplateResult {
  const own = ofWork(shell.data.publishing.deliveries, workId)
  if (own.some(delivery => publishStatusLabel(delivery) === publishNames.published)) return html`已发布`
  const { scheduleAt = '', conflict = false } = resolve(knownDraft(workId)?.settings ?? {})
  if (conflict) return html`时间待确认`
  return scheduleAt ? html`定时发布 <time datetime=${scheduleAt}>${local(scheduleAt)}</time>` : html`立即发布`
}
