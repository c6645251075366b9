import type { PublishPage, PublishRun } from '../engine/publish-run.ts'
import { pause, waitFor } from '../engine/waiting.ts'
import { call, probe } from './page-calls.ts'
import { isTime, settingsIssues } from './settings.ts'

export async function applySettings(run: PublishRun, page: PublishPage): Promise<string[]> {
  const { settings } = run.delivery.draft
  if (!settingsIssues(settings, await probe(run)).length) return []
  await call(page, 'fillSettings', settings)
  await pause(run, 250)
  if (settings.declaration) {
    await call(page, 'chooseDeclaration')
    await pause(run, 200)
  }
  return settings.scheduleAt ? fillTime(run, page, settings.scheduleAt) : []
}

/** As the page's field takes it. */
function localTime(time: string): string {
  const date = new Date(time)
  const two = (part: number) => String(part).padStart(2, '0')
  const day = [date.getFullYear(), two(date.getMonth() + 1), two(date.getDate())].join('-')
  return `${day} ${two(date.getHours())}:${two(date.getMinutes())}:00`
}

async function fillTime(run: PublishRun, page: PublishPage, time: string): Promise<string[]> {
  const shown = async () => (await probe(run)).settings.scheduleAt
  const isThere = await waitFor(run, { every: 100, limit: 2000 }, async () => (await shown()).available)
  if (!isThere) return ['定时日期控件尚未就绪，请检查发布时间设置']
  if (isTime(await shown(), time)) return []
  return run.typing(async () => {
    if (!(await call(page, 'focusTime'))) return ['定时日期控件未能唯一识别']
    await page.type(localTime(time))
    const isTaken = await waitFor(run, { every: 100, limit: 3000 }, async () => {
      await call(page, 'confirmTime')
      return isTime(await shown(), time)
    })
    return isTaken ? [] : ['定时发布时间尚未确认，请检查日期时间后继续']
  })
}
