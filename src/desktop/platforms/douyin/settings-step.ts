import type { PublishPage, PublishRun } from '../engine/publish-run.ts'
import { pause } from '../engine/waiting.ts'
import { call, probe } from './page-calls.ts'
import { menuLabels, settingsIssues, wantedSettings } from './settings.ts'

export async function applySettings(run: PublishRun, page: PublishPage): Promise<string[]> {
  const { settings } = run.delivery.draft
  if (!settingsIssues(settings, (await probe(run)).settings).length) return []
  const failures: (string | null | undefined)[] = []
  for (const wanted of wantedSettings(settings)) {
    failures.push(await call(page, 'fillPageSetting', wanted))
    await pause(run, 150)
    if (!(wanted.name in menuLabels)) continue
    await pause(run, 100)
    failures.push(await call(page, 'choosePageOption', wanted))
    await pause(run, 150)
  }
  return failures.filter(failure => typeof failure === 'string')
}
