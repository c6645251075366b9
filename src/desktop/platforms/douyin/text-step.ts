import type { Delivery } from '../../../shared/publishing/delivery.ts'
import { douyinBody, douyinText, douyinTopics } from '../../../shared/publishing/post-text.ts'
import { flatText } from '../engine/flat-text.ts'
import type { PublishPage, PublishRun } from '../engine/publish-run.ts'
import { pause } from '../engine/waiting.ts'
import { mostTopics } from './draft.ts'
import type { TopicChoice } from './in-page/text.ts'
import { call, probe } from './page-calls.ts'
import type { DouyinPageState } from './page-state.ts'

// Title, description and topics. The page's editor takes a text only as it is typed, and a topic only from its list or
// closed by a blank.

export const hasText = ({ title, description, topics }: DouyinPageState, { draft }: Pick<Delivery, 'draft'>): boolean =>
  title.trim() === draft.title.trim() &&
  flatText(description) === douyinText(draft) &&
  douyinTopics(draft).every(topic => topics.includes(topic))

export async function fillText(run: PublishRun, page: PublishPage): Promise<string[]> {
  const { draft } = run.delivery
  if (douyinTopics(draft).length > mostTopics) return [`抖音最多添加${mostTopics}个话题，请精简后发布`]
  if (hasText(await probe(run), run.delivery)) return []
  return run.typing(async () => {
    await call(page, 'setPageTitle', draft.title)
    if (!(await typeBody(run, page, douyinBody(draft)))) return ['抖音尚未确认简介内容，请检查后继续']
    for (const topic of douyinTopics(draft))
      if (!(await typeTopic(run, page, topic))) return [`话题“${topic}”未能确认，请在抖音候选列表中选择`]
    const same = flatText((await probe(run)).description) === douyinText(draft)
    return same ? [] : ['抖音简介与保存的文案不一致，请检查后继续']
  })
}

/** Puts the caret into the editor, with all of its text selected. */
async function selectText(page: PublishPage): Promise<void> {
  await call(page, 'focusPageDescription')
  await page.press('SelectAll')
}

async function typeBody(run: PublishRun, page: PublishPage, body: string): Promise<boolean> {
  await selectText(page)
  await pause(run, 150)
  await (body ? page.type(body) : page.press('Backspace'))
  // The editor may still write its own text once more.
  for (let look = 0, same = 0; look < 12 && same < 2; look++) {
    await pause(run, 250)
    same = flatText((await probe(run)).description) === body ? same + 1 : 0
    if (same === 2) return true
  }
  return false
}

async function typeTopic(run: PublishRun, page: PublishPage, topic: string): Promise<boolean> {
  const isTaken = async () => (await probe(run)).topics.includes(topic)
  await selectText(page)
  await page.press('ArrowRight')
  await pause(run, 100)
  await page.type(` #${topic}`)
  let choice: TopicChoice = 'none'
  for (let look = 0; look < 5 && choice === 'none'; look++) {
    await pause(run, 300)
    choice = (await isTaken()) ? 'exists' : await call(page, 'choosePageTopic', topic)
  }
  if (choice === 'ambiguous' || choice === 'unready') return false
  if (choice === 'none') await page.type(' ') // closes the word as a topic of its own
  for (let look = 0; look < 8; look++) {
    await pause(run, 250)
    if (await isTaken()) return true
  }
  return false
}
