import { html, nothing, type TemplateResult } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import type { HistoryEntry } from '../../../../shared/account/history.ts'
import { fullTime } from '../../../kit/format.ts'
import { options, select } from '../../../kit/select.ts'
import { openEvidence } from './evidence.ts'
import { history, readHistory, showBy, turnTo } from './history.ts'
import { changeText, entryName, statusOf, timeOf } from './words.ts'

const SIZES = ['10', '20', '50', '100'].map(id => ({ id, name: id }))

/** What each credit was spent on, page by page. `shown` runs after another page was asked for. */
export function renderRecords(shown: () => void): TemplateResult {
  const { result, page, size, busy, problem } = history
  if (!result && !busy && !problem) readHistory() // the page was loaded here
  const turn = (how: () => Promise<void>) => async () => {
    await how()
    shown()
  }
  const button = (name: string, how: () => Promise<void>, disabled = false) =>
    html`<button type="button" class="plain" ?disabled=${busy || disabled} @click=${turn(how)}>${name}</button>`
  const resize = (event: Event) => turn(() => showBy(Number((event.target as HTMLSelectElement).value)))()
  return html`<h2>积分与创作记录</h2>
    <table class="records">
      <thead><tr><th>内容</th><th>时间</th><th>状态</th><th>积分变动</th><th>变动后余额</th><th>明细</th></tr></thead>
      <tbody>${result?.items.length ? repeat(result.items, ({ id }) => id, row) : html`<tr><td colspan="6">${emptyText()}</td></tr>`}</tbody>
    </table>
    <div class="line"><small class="quiet">每页${select(
      html`<select aria-label="每页记录数量" @change=${resize}>${options(SIZES, String(size))}</select>`,
    )}条 · 第 ${page + 1} 页</small><div class="end">${button('上一页', turnTo.previous, !page)}${button(
      '下一页',
      turnTo.next,
      !result?.has_more,
    )}${button('刷新', turnTo.first)}</div></div>`
}

const emptyText = () => history.problem || (history.result ? '暂无积分与创作记录' : '正在读取记录…')

function row(entry: HistoryEntry): TemplateResult {
  const { at, delta, balance, call } = entry
  const name = entryName(entry)
  const time = timeOf(at)
  const { name: state, mark } = statusOf(call)
  const change = changeText(delta)
  return html`<tr>
    <td title=${name}>${name}</td>
    <td>${time === undefined ? '—' : html`<time>${fullTime(time)}</time>`}</td>
    <td><span class="status" data-status=${mark ?? nothing}>${state}</span></td>
    <td>${(delta ?? 0) > 0 ? html`<b>${change}</b>` : change}</td>
    <td>${Number.isFinite(balance) ? balance : '—'}</td>
    <td><button type="button" class="plain" aria-label="查看${name}的明细" aria-haspopup="dialog" @click=${() => openEvidence(entry)}>查看</button></td>
  </tr>`
}
