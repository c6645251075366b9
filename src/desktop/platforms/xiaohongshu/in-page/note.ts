/*
 * Fills a note into the page's own stores and answers the note object that the page builds from
 * them. fillNote checks the draft, looks up the topics, writes words, cover and settings, then
 * repeatedly lets takeNote run the page's publish handler up to its validator. differences
 * compares that object with the draft, and it is handed back once nothing differs. The stores
 * under page.publish are shared with the page, which may write to them in between; hence the
 * repeated checks.
 */
import type { DraftContent } from '../../../../shared/publishing/draft.ts'
import type { OwnSetting } from '../../../../shared/publishing/platforms/declared.ts'
import { xiaohongshuBody } from '../../../../shared/publishing/post-text.ts'
import { loaderOf, moduleWith, type PageObject } from '../../engine/in-page/page-modules.ts'
import { apiDraftIssues } from '../draft.ts'

// Writes a note into the state behind 小红书's form, and takes it out again as the page would send it.

export interface NoteMedia {
  video: { key: string }
  cover: { record: { fileid: string }; url: string }
}
interface Topic {
  id: string
  name: string
  link: string
  type: 'topic'
}

const page = globalThis as PageObject
const CHANGED = '小红书网页SDK结构已变化'
const CHECK_LIMIT = 12_000
const AGAIN = 300
const ONLY_LOOKING = 'kesto_prepare_only'
const sleep = (time = 0) => new Promise(resolve => setTimeout(resolve, time))

const privacyTypes = { public: 0, private: 1, friends: 4 }
const ORIGINAL = 'ORIGINAL_STATEMENT'

/** The page's own functions, known by words in their source. */
export function noteServices() {
  // First a module is found by words in it, then among its exports the function whose source has
  // the given word. A miss throws, so a changed page is noticed before anything is written.
  const load = loaderOf(page.webpackChunkugc)
  const find = (modules: string[], word: string) => {
    const functions = Object.values(moduleWith(load, modules, CHANGED)).filter(value => typeof value === 'function')
    const found = functions.find(value => String(value).includes(word))
    if (!found) throw new Error(CHANGED)
    return found as (...values: unknown[]) => PageObject
  }
  const search = '/api/galaxy/v2/creator/servicegw/v2/search/topics'
  return {
    post: find(['POST_NOTE', 'toSnakeCase'], '.POST_NOTE'),
    hook: find(['GetFormDataSuccess', 'trackerPublishCheck', 'handlePublish:'], 'handlePublish:'),
    search: find([search], '/servicegw/v2/search/topics'),
  }
}

/** What the draft's settings are in the page's terms. */
function wantedSettings({ settings }: DraftContent, uid: string) {
  // An undefined owner means no original statement, and undefined comments leave the page's
  // permission alone. A time of 0 means no schedule.
  const { visibility, originalStatement, allowComment, declaration, authorDeclaration, scheduleAt } = settings
  const own = {
    originalStatement: originalStatement === true || declaration === 'original' ? uid : undefined,
    allowComment: typeof allowComment === 'boolean' ? (allowComment ? 0 : 3) : undefined,
  } satisfies Record<OwnSetting<'xiaohongshu'>, unknown>
  return {
    privacy: { opType: 1, type: privacyTypes[visibility || 'public'], userIds: [] },
    owner: own.originalStatement,
    ai: declaration === 'ai' || authorDeclaration === 'ai',
    comments: own.allowComment,
    time: scheduleAt ? Date.parse(scheduleAt) : 0,
  }
}
type Wanted = ReturnType<typeof wantedSettings>

export async function fillNote(draft: DraftContent, media: NoteMedia, { uid }: { uid: string }): Promise<PageObject> {
  const [issue] = apiDraftIssues(draft)
  if (issue) throw new Error(issue)
  const { hook, search } = noteServices()
  const topics: Topic[] = []
  // One after another, in the order of the tags, which the final comparison relies on. A topic
  // that can't be found throws here, before the page's state is touched.
  for (const tag of draft.tags) topics.push(await findTopic(search, tag, draft.description))
  const wanted = wantedSettings(draft, uid)
  const text = fillWords(draft, topics, media)
  await fillSettings(wanted)

  const expected = { ...wanted, title: draft.title, text, tags: draft.tags, media }
  // Rounds go on while another pause of 300 ms still fits into the 12 seconds. An error thrown by
  // takeNote isn't retried and ends the loop at once.
  const end = Date.now() + CHECK_LIMIT
  for (;;) {
    // Switching the timer on makes the page propose a time of its own.
    page.publish.getSettingStore().postTime.value = wanted.time
    await sleep()
    const note = await takeNote(hook)
    // Without a note the list holds one empty name, so that it isn't taken for "nothing differs".
    const wrong = note ? differences(note, expected) : ['']
    if (!wrong.length) return note
    // Editor and cover take over a moment later what was written into their state.
    if (Date.now() + AGAIN < end) await sleep(AGAIN)
    else if (!note) throw new Error(UNCHECKED)
    else if (wrong.join() === '时间') throw new Error('小红书定时参数未确认，请检查发布时间')
    else throw new Error(`小红书发布校验未通过：${wrong.filter(name => name !== '时间').join('、')}`)
  }
}
const UNCHECKED = '小红书编辑器尚未完成投稿预检，请稍后重试'

async function findTopic(search: (query: object) => PageObject, keyword: string, content: string): Promise<Topic> {
  const { topics = [] } = (await search({ keyword, topicRoundStartTime: Date.now(), content })) ?? {}
  const infos: PageObject[] = topics.map(({ topicInfoDto }: PageObject) => topicInfoDto)
  // The name has to be exactly the tag: for 猫 a result 猫咪 doesn't count. None or two exact matches
  // throw, as the choice would be a guess.
  const [topic, ...others] = infos.filter(info => info?.name === keyword && info.id)
  if (!topic || others.length) throw new Error(`话题未找到唯一匹配：${keyword}`)
  const { id, name, link } = topic
  return { id, name, link, type: 'topic' }
}

/**
 * The ampersand goes first; otherwise "<" would become "&lt;" and then "&amp;lt;".
 */
const escaped = (text: string) =>
  text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;').replaceAll('"', '&quot;')

/**
 * The topic stands as JSON in a quoted attribute, so its quotes must be escaped. topicsIn in
 * probe.ts reads the name back from there.
 */
const paragraphOf = (topic: Topic) =>
  `<p><a class="tiptap-topic" data-topic="${escaped(JSON.stringify(topic))}">#${escaped(topic.name)}[话题]#</a></p>`

/** Answers the text as it will stand under the note. */
function fillWords(draft: DraftContent, topics: Topic[], { cover }: NoteMedia): string {
  const body = xiaohongshuBody(draft)
  // With the body 你好 and the topic 猫 this is "你好", a line break and "#猫[话题]#", 10 units long. An
  // empty body is dropped, so the text doesn't begin with a line break.
  const text = [body, ...topics.map(({ name }) => `#${name}[话题]#`)].filter(Boolean).join('\n')
  const html = `<p>${escaped(body).replaceAll('\n', '<br>')}</p>${topics.map(paragraphOf).join('')}`
  write(page.publish.getDraftState(), {
    title: draft.title,
    desc: text,
    descLength: text.length,
    descInnerHTML: html,
    hashTag: topics,
    ats: [],
    cover: cover.record,
    coverUrl: cover.url,
    coverEdited: true,
  })
  return text
}

/** A part that the page lacks can only be left alone. */
function write(state: PageObject, values: Record<string, unknown>): void {
  for (const [name, value] of Object.entries(values)) {
    // Values are written in order, so a missing name throws with the earlier ones already in
    // place.
    if (!state[name]) throw new Error(CHANGED)
    state[name].value = value
  }
}

async function fillSettings({ privacy, owner, ai, comments, time }: Wanted): Promise<void> {
  const settings = page.publish.getSettingStore()
  // What the draft asks for is checked before the first write: a missing component throws here,
  // while one that isn't needed is skipped below.
  if (owner) assertOriginal()
  const { userDeclaration, interactionPermissionBind: permissions, postTiming } = settings
  if (ai && !userDeclaration) throw new Error('小红书AI声明组件尚未就绪')
  if (comments !== undefined && !permissions) throw new Error('小红书评论权限组件尚未就绪')
  if (time && !postTiming) throw new Error('小红书定时组件已变化')
  // Switches are also written when off, so that a choice left in the store from before doesn't
  // stay. The comment permission is merged into the present value to keep its other fields.
  write(settings, {
    ...(settings.original && { original: !!owner }),
    ...(owner && { originalDateStamp: owner }),
    ...(userDeclaration && { userDeclaration: ai ? { origin: 2 } : null }),
    ...(comments !== undefined && {
      interactionPermissionBind: { ...permissions.value, commentPermission: comments },
    }),
    ...(postTiming && { postTiming: !!time }),
  })
  // The page gets a turn to react to the timer's switch before the time itself is written.
  await sleep()
  write(settings, { postTime: time, privacyInfo: privacy })
}

function assertOriginal(): void {
  const { publish } = page
  if (!mayDeclareOriginal()) throw new Error('当前小红书账号未开通原创声明权限，请取消后关闭原创声明，再重新发布')
  // Written as "not at least 10" so that a missing video or duration is refused as well.
  if (!(publish.getDraftState().video.value?.duration >= 10))
    throw new Error('小红书原创声明要求视频至少10秒，请取消后关闭原创声明或选择符合时长的视频，再重新发布')
  const { original, originalDateStamp } = publish.getSettingStore()
  if (!original || !originalDateStamp) throw new Error('小红书原创声明组件尚未就绪')
}

export function mayDeclareOriginal(): boolean {
  const { publish } = page
  const context = publish.getContextState?.().features
  // The features may come from the props or from the context, there either wrapped in a value or
  // bare. One of them, or the permission in the user's list, is enough.
  const places = [publish.props?.features, context?.value ?? context]
  const { permission = [] } = publish.getUserState().userInfo.value ?? {}
  return places.some(features => features?.hasOriginalStatement) || permission.includes(ORIGINAL)
}

/**
 * The page itself puts the note together, and only on its way to sending it. Its own check is the last thing before that:
 * there we look at the note and stop. Whoever calls this keeps the page from sending anything, should it not ask its check.
 */
async function takeNote(hook: (done: () => void) => PageObject): Promise<PageObject> {
  const config = page.publish.getPublishState().publishConfig
  const usual = config.value
  let taken: PageObject
  // The page's own validator runs first, so its complaints come out as errors of their own. The
  // throw afterwards is what stops the handler short of sending; it must stay the last step.
  const validator = async (note: PageObject, ...more: unknown[]) => {
    await usual?.validator?.(note, ...more)
    taken = note
    throw new Error(ONLY_LOOKING)
  }
  config.value = { ...usual, validator }
  try {
    await hook(() => {}).handlePublish()
  } catch (error) {
    const message = String((error as Error)?.message)
    // What the page has against the note is said in words; anything else is no answer.
    if (!message.includes(ONLY_LOOKING)) throw new Error(/\p{Script=Han}/u.test(message) ? message : UNCHECKED)
  } finally {
    // Put back on success and failure alike, or the page's own button would keep running into this
    // validator.
    config.value = usual
  }
  // Undefined when the handler ended without calling the validator; fillNote then tries again.
  return taken
}

type Expected = Wanted & { title: string; text: string; tags: string[]; media: NoteMedia }

/** What the page would send otherwise than it should. */
function differences({ common, videoInfo }: PageObject, expected: Expected): string[] {
  const { title, text, tags, media, time } = expected
  // Unreadable binds fail the settings check outright, while for the time they count as 0.
  const binds = bindsOf(common)
  // Compared as JSON, so that order and repeats matter too: 猫, 狗 isn't the same as 狗, 猫.
  const names = common.hashTag?.map(({ name }: Topic) => name)
  const same = {
    标题: common.title === title,
    正文: common.desc === text,
    视频: videoInfo?.fileid === media.video.key,
    封面: videoInfo?.cover?.fileid === media.cover.record.fileid,
    可见范围及声明权限: !!binds && hasSettings(common.privacyInfo, binds, expected),
    话题: JSON.stringify(names) === JSON.stringify(tags),
    时间: (binds?.notePostTiming?.postTime ?? 0) === time,
  }
  return Object.entries(same).flatMap(([name, holds]) => (holds ? [] : [name]))
}

function bindsOf({ businessBinds = '{}' }: PageObject): PageObject {
  try {
    return JSON.parse(businessBinds)
  } catch {} // then nothing can be told
}

function hasSettings(privacyInfo: unknown, binds: PageObject, { privacy, owner, ai, comments }: Wanted): boolean {
  const { type, opType, userIds } = (privacyInfo ?? {}) as PageObject
  // With an owner there must be exactly one original entry with one relation to that user, and
  // without one no such entry at all. Comments are compared only if the draft set them.
  const originals = (binds.optionRelationList ?? []).filter((one: PageObject) => one.type === ORIGINAL)
  const relations = originals.flatMap(({ relationList }: PageObject) => relationList)
  const isOwn = relations.length === 1 && relations[0].bizType === ORIGINAL && relations[0].bizId === owner
  return (
    type === privacy.type &&
    opType === 1 &&
    userIds?.length === 0 &&
    (binds.userDeclarationBind?.origin ?? 0) === (ai ? 2 : 0) &&
    (owner ? originals.length === 1 && isOwn : !originals.length) &&
    (comments === undefined || binds.interactionPermissionBind?.commentPermission === comments)
  )
}
