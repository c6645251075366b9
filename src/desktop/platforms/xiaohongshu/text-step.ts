import { xiaohongshuBody } from '../../../shared/publishing/post-text.ts'
import type { PublishPage, PublishRun } from '../engine/publish-run.ts'
import { pause, waitFor } from '../engine/waiting.ts'
import { hasWords } from './caption.ts'
import { call, probe } from './page-calls.ts'

export async function fillText(run: PublishRun, page: PublishPage): Promise<string[]> {
  const { draft } = run.delivery
  if (hasWords(await probe(run), draft)) return []
  return run.typing(async () => {
    for (const [field, text] of Object.entries({ title: draft.title, description: xiaohongshuBody(draft) })) {
      await probe(run) // marks the fields as they are now
      await call(page, 'selectField', field as 'title' | 'description')
      await (text ? page.type(text) : page.press('Backspace'))
    }
    for (const tag of draft.tags)
      if (!(await typeTopic(run, page, tag))) return [`话题“${tag}”未能完成填写，请重试或在小红书页面处理`]
    await pause(run, 500)
    return hasWords(await probe(run), draft) ? [] : ['小红书尚未确认视频与文案，请在窗口核对']
  })
}

/** A topic has a line of its own, and is one only once it has been chosen from the page's list. */
async function typeTopic(run: PublishRun, page: PublishPage, topic: string): Promise<boolean> {
  const toEnd = async () => {
    await call(page, 'focusEnd')
    await pause(run, 100)
  }
  await toEnd()
  await page.type('\n')
  await pause(run, 100)
  await toEnd()
  for (const letter of `#${topic}`) {
    await page.type(letter)
    await pause(run, 70)
  }
  let chosen = false
  const taken = await waitFor(run, { every: 350, limit: 30 * 350 }, async () => {
    if ((await probe(run)).topics.includes(topic)) return true
    if (!chosen) chosen = await call(page, 'chooseTopic', topic)
  })
  return taken === true
}
