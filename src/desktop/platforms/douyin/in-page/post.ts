/*
 * Builds the fields of the request that creates a post from the draft and its uploaded media.
 * `caption` joins body and topics into one text and notes where each topic stands, the page's
 * formatter turns that into the final texts and lists, and `postFields` adds settings and covers.
 * It throws unless the texts are there, the covers have sizes and the draft's topics came through
 * unchanged.
 */
import { douyinBody, douyinTopics } from '../../../../shared/publishing/post-text.ts'
import type { PageObject } from '../../engine/in-page/page-modules.ts'
import type { DouyinPost } from '../api-records.ts'
import { visibilityTypes } from '../draft.ts'

// A post as the creator page itself would send it. The page's formatter writes its texts.

interface TopicEntry {
  start: number
  end: number
  type: 1
  hashtag_name: string
  hashtag_id: string | number
  user_id: ''
  extra: { kind: string }
}

/** The fields of the request. */
export async function postFields(formatter: PageObject, post: DouyinPost): Promise<Record<string, unknown>> {
  const { draft, video, creationId } = post
  const { allowDownload, declaration, scheduleAt, visibility } = draft.settings
  const { text, topics } = await caption(formatter, post)
  const texts = formatter.eA({ text, topics, title: draft.title })
  const lists = ['text_extra', 'challenges', 'mentions', 'activity', 'hashtag_source']
  // An unset `allowDownload` counts as allowed; only an explicit false gives 0. `timing` is in
  // whole seconds, so 90500 ms after the epoch becomes 90, and 0 stands for no schedule.
  const fields: Record<string, unknown> = {
    video_id: video.vid,
    text: texts.text,
    caption: texts.caption,
    item_title: texts.item_title,
    ...Object.fromEntries(lists.map(name => [name, JSON.stringify(texts[name])])),
    title_permission: 1,
    visibility_type: visibilityTypes[visibility || 'public'],
    upload_source: 1,
    download: allowDownload === false ? 0 : 1,
    timing: scheduleAt ? Math.floor(Date.parse(scheduleAt) / 1000) : 0,
    creation_id: creationId,
    cover_tools_info: '{}',
    ...(declaration === 'ai' && { user_declare_info: JSON.stringify({ choose_value: 'aigc' }) }),
    ...coverFields(post),
  }
  // A cover that is absent passes, but one that is given needs both sizes, and neither may be 0.
  const measured = [post.portrait, post.landscape].every(cover => !cover || (cover.width && cover.height))
  if (!fields.text || !fields.item_title || !measured) throw new Error('抖音发布参数尚未确认')
  const named = (texts.text_extra as TopicEntry[]).filter(({ type }) => type === 1).map(entry => entry.hashtag_name)
  // Compared as JSON, so a topic that is missing, added, renamed or out of order stops the post.
  if (JSON.stringify(named) !== JSON.stringify(douyinTopics(draft)))
    throw new Error('抖音最终话题与作品设置不一致，已停止提交')
  return fields
}

/** The text with its topics, each with its place there. */
async function caption(formatter: PageObject, { draft }: DouyinPost): Promise<{ text: string; topics: TopicEntry[] }> {
  const names = douyinTopics(draft)
  // `Promise.all` keeps the order of `names`, so `found[index]` belongs to `names[index]`. One
  // search that rejects fails the whole caption.
  const found = await Promise.all(names.map(search => formatter.di({ search })))
  let text = douyinBody(draft)
  const topics: TopicEntry[] = []
  for (const [index, name] of names.entries()) {
    const known = found[index]?.collection?.find((topic: PageObject) => topic.name === name)
    if (text) text += ' '
    // Taken after the space and before the "#": with the body "Hi" and the topic "sun", start is 3
    // and end is 7, one past the last character. With an empty body the first topic starts at 0.
    const start = text.length
    text += `#${name}`
    const extra = { kind: known?.kind ?? 'search' }
    const entry = { start, end: text.length, type: 1, hashtag_name: name, user_id: '', extra } as const
    // Only an exact match of the name brings an id; any other topic goes in with id 0.
    topics.push({ ...entry, hashtag_id: known?.cid ?? 0 })
  }
  return { text, topics }
}

function coverFields({ video, portrait, landscape }: DouyinPost): Record<string, unknown> {
  const upright = portrait
    ? {
        upload_poster: portrait.uri,
        custom_cover_image_width: portrait.width,
        custom_cover_image_height: portrait.height,
      }
    : { poster: video.coverUri, poster_delay: 0 }
  return {
    ...upright,
    ...(landscape && {
      horizontal_custom_cover_image_uri: landscape.uri,
      horizontal_custom_cover_image_width: landscape.width,
      horizontal_custom_cover_image_height: landscape.height,
      horizontal_cover_tsp: 0,
    }),
  }
}
