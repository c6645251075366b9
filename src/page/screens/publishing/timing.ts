import { html, type TemplateResult } from 'lit-html'
import { resolve } from '../../../shared/publishing/schedule.ts'
import { knownDraft } from './drafts.ts'

const local = (time: string) => new Date(time).toLocaleString('sv').slice(0, 16) // 2025-04-19 18:30

/** When a work goes out. */
export function timingBadge(workId: string): TemplateResult {
  const { scheduleAt = '', conflict = false } = resolve(knownDraft(workId)?.settings ?? {})
  if (conflict) return html`时间待确认`
  return scheduleAt ? html`定时发布 <time datetime=${scheduleAt}>${local(scheduleAt)}</time>` : html`立即发布`
}
