/*
 * Shows a calendar with a 24-hour clock and hands back the chosen moment as an ISO string. `day`
 * holds the chosen date and time, `month` the page of the calendar, and `clock` the text in the
 * two fields, which may be half typed. Each action first runs `readClock`, which moves valid text
 * into `day` or sets the error, and then redraws. Work is done in local time; only the result is
 * in UTC.
 */
import { html, nothing, type TemplateResult } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { redraw } from '../../kit/dialog.ts'
import { icon } from '../../kit/icon-runtime.ts'
import { openDialog } from './dialogs.ts'

// A day and a minute, on a clock of 24 hours whatever the system is set to.

const HOUR = 3_600_000
/**
 * Starts with Sunday, as `getDay()` does; the blank cells before the first of the month rely on
 * that.
 */
const WEEK = '日一二三四五六'
const two = (value: number) => String(value).padStart(2, '0')

const dayOf = (date: Date) => `${date.getFullYear()}年${two(date.getMonth() + 1)}月${two(date.getDate())}日`

/** 2025年04月19日 18:30:00; empty for what is no time. */
export function formatPublishTime(value: string): string {
  const date = new Date(value)
  if (Number.isNaN(date.getTime())) return ''
  return `${dayOf(date)} ${[date.getHours(), date.getMinutes(), date.getSeconds()].map(two).join(':')}`
}

interface Hand {
  label: string
  limit: number
}
/**
 * A limit is the first value that is too high: 23 is an hour, 24 is not.
 */
const hands = {
  hours: { label: '发布时间小时，24小时制', limit: 24 },
  minutes: { label: '发布时间分钟', limit: 60 },
} satisfies Record<string, Hand>
type HandName = keyof typeof hands

const isOn = (name: HandName, text: string) => /^\d{1,2}$/.test(text) && Number(text) < hands[name].limit

/** One up or down, round the end of the clock. What is no number counts as 0. */
export const turned = (name: HandName, text: string, by: number): string => {
  const { limit } = hands[name]
  // The limit is added before the remainder is taken, because `%` keeps a minus sign: (0 - 1 + 24)
  // % 24 is 23.
  return two(((/^\d{1,2}$/.test(text) ? Number(text) : 0) + by + limit) % limit)
}

/** Lets the user choose when something is published; it tells a time in UTC. */
export function pickSchedule(value: string, choose: (time: string) => void): void {
  const given = new Date(value)
  // Without a valid time the picker starts two hours from now.
  const day = Number.isNaN(given.getTime()) ? new Date(Date.now() + 2 * HOUR) : given
  day.setSeconds(0, 0)
  // Kept on the first, so that turning from a month of 31 days can't run over into the month after
  // next.
  let month = new Date(day.getFullYear(), day.getMonth(), 1)
  const clock: Record<HandName, string> = { hours: two(day.getHours()), minutes: two(day.getMinutes()) }
  let error = ''

  /** Takes what stands in the fields of the clock. */
  const readClock = (): boolean => {
    const isTime = isOn('hours', clock.hours) && isOn('minutes', clock.minutes)
    error = isTime ? '' : '请输入 00–23 时、00–59 分'
    if (isTime) {
      day.setHours(Number(clock.hours), Number(clock.minutes))
      // Read back from `day`, so 9 becomes 09, and an hour skipped by a change to summer time
      // shows as the time really set.
      Object.assign(clock, { hours: two(day.getHours()), minutes: two(day.getMinutes()) })
    }
    redraw(dialog)
    return isTime
  }
  const turn = (by: number) => () => {
    if (!readClock()) return
    // Month 12 or -1 is carried into the next or previous year by `Date`.
    month = new Date(month.getFullYear(), month.getMonth() + by, 1)
    redraw(dialog)
  }
  const take = (date: number) => () => {
    if (!readClock()) return
    // Year, month and date are set together. Setting the month alone while `day` is on the 31st
    // could spill into the following month.
    day.setFullYear(month.getFullYear(), month.getMonth(), date)
    redraw(dialog)
  }
  const confirm = () => {
    if (!readClock()) return
    // Today's button stays enabled, so an hour that has passed can only be caught here, against
    // the clock at the moment of confirming.
    if (day.getTime() <= Date.now()) {
      error = '请选择晚于当前时间的日期'
      return redraw(dialog)
    }
    dialog.close()
    choose(day.toISOString())
  }

  const days = (): TemplateResult[] => {
    const today = new Date().setHours(0, 0, 0, 0)
    // Day 0 of the next month is the last day of this one: 28 for February 2025.
    const count = new Date(month.getFullYear(), month.getMonth() + 1, 0).getDate()
    return Array.from({ length: count }, (_, index) => {
      const date = new Date(month.getFullYear(), month.getMonth(), index + 1)
      const label = `${date.getFullYear()}-${two(date.getMonth() + 1)}-${two(index + 1)}`
      return html`<button type="button" class="plain" aria-label=${label} ?disabled=${date.getTime() < today}
        aria-pressed=${dayOf(date) === dayOf(day)} @click=${take(index + 1)}>${index + 1}</button>`
    })
  }
  const hand = (name: HandName) => {
    const keys = (event: KeyboardEvent) => {
      const by = { ArrowUp: 1, ArrowDown: -1 }[event.key]
      // Other keys pass through untouched, so digits, Tab and Backspace work as usual.
      if (!by && event.key !== 'Enter') return
      event.preventDefault()
      if (!by) return confirm()
      clock[name] = turned(name, clock[name], by)
      readClock()
    }
    const typed = (event: Event) => {
      // Only stores the text. It is checked on `change`, so a half-typed number isn't rewritten
      // under the user's fingers.
      clock[name] = (event.target as HTMLInputElement).value
    }
    // `live` compares with what the field really contains, not with the last drawing; otherwise
    // typed text could stay when the value drawn is the same as before.
    return html`<input maxlength="2" inputmode="numeric" aria-label=${hands[name].label} aria-invalid=${isOn(name, clock[name]) ? nothing : 'true'}
      .value=${live(clock[name])} @input=${typed} @change=${readClock} @keydown=${keys}>`
  }
  const arrow = (by: number, label: string) =>
    html`<button type="button" class="plain icon-only" aria-label=${label} title=${label} @click=${turn(by)}>${icon(by < 0 ? 'chevron-left' : 'chevron-right')}</button>`

  // The functions above use `dialog` before this line, which works because they reach for it only
  // on events, after it has been assigned.
  const dialog = openDialog(
    () => `${month.getFullYear()}年 ${month.getMonth() + 1}月`,
    () => html`<div class="calendar">${[...WEEK].map(name => html`<small>${name}</small>`)}${Array.from(
      { length: month.getDay() },
      () => html`<i></i>`,
    )}${days()}</div>
      <div class="clock" role="group" aria-label="发布时间，24小时制">${hand('hours')}:${hand('minutes')}</div>
      ${error ? html`<p class="error" role="alert">${error}</p>` : nothing}`,
    () => html`<small>${dayOf(day)}</small><button type="button" class="plain" data-vc-close>取消</button>
      <button type="button" class="primary" @click=${confirm}>确定</button>`,
    { width: '348px', head: title => html`${arrow(-1, '上个月')}${title}${arrow(1, '下个月')}` },
  )
  // `aria-labelledby` would win over `aria-label`, so it has to go for the name below to be read
  // out.
  dialog.removeAttribute('aria-labelledby')
  dialog.ariaLabel = '选择发布时间'
}
