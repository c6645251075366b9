import { flatText } from '../engine/flat-text.ts'
import type { PublishPage, PublishRun } from '../engine/publish-run.ts'
import { pause, waitFor } from '../engine/waiting.ts'
import type { PostField } from './in-page/text.ts'
import { call, probe } from './page-calls.ts'
import type { ArchivePageState } from './page-state.ts'

const same = (one: string[], other: string[]) => JSON.stringify(one) === JSON.stringify(other)

export const hasWords = (
  state: ArchivePageState,
  { title, description, tags }: PublishRun['delivery']['draft'],
): boolean =>
  state.titleCount === 1 &&
  state.descriptionCount === 1 &&
  state.tagInputCount === 1 &&
  flatText(state.title) === flatText(title) &&
  flatText(state.description) === flatText(description) &&
  same(state.tags, tags) &&
  !state.tagInput

export async function typeField(run: PublishRun, page: PublishPage, field: PostField, text: string): Promise<void> {
  await probe(run) // marks the fields as they are now
  await call(page, 'selectField', field)
  await (text ? page.type(text) : page.press('Backspace'))
  if (field !== 'tags') await call(page, 'leaveField', field)
}

export async function fillText(run: PublishRun, page: PublishPage): Promise<string[]> {
  const { draft } = run.delivery
  if (hasWords(await probe(run), draft)) return []
  return run.typing(async () => {
    await typeField(run, page, 'title', draft.title.trim())
    await typeField(run, page, 'description', draft.description)
    const issue = same((await probe(run)).tags, draft.tags) ? undefined : await typeTags(run, page, draft.tags)
    if (issue) return [issue]
    return hasWords(await probe(run), draft) ? [] : ['B站标题、简介或标签尚未确认']
  })
}

const MOST_TAGS = 12

/** Their order counts, so all that stand there make room first. */
async function typeTags(run: PublishRun, page: PublishPage, tags: string[]): Promise<string | undefined> {
  for (let tries = 0; (await probe(run)).tags.length; tries++) {
    if (tries === MOST_TAGS || !(await call(page, 'removeTag'))) return 'B站已有标签尚未清理'
    await pause(run, 100)
  }
  for (const tag of tags) {
    await typeField(run, page, 'tags', tag)
    await page.press('Enter')
    const taken = await waitFor(run, { every: 250, limit: 6000 }, async () => {
      const { tags: shown, tagInput } = await probe(run)
      return shown.includes(tag) && !tagInput
    })
    if (!taken) return `B站未确认标签：${tag}`
  }
}
