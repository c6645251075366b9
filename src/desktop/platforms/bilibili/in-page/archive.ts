/*
 * Fills a draft into the Vue components behind the form of 哔哩哔哩 and returns the post that the page
 * itself builds from them. fillArchive checks the draft, finds form and task, writes archive,
 * state, switches and cover in that order, and waits a tick before it asks for the parameters. It
 * then compares them field by field with the draft and throws on a difference, so that a changed
 * page can't quietly alter a post. businessOf takes a comparable extract of the same parameters at
 * a later moment.
 */
import type { DraftContent } from '../../../../shared/publishing/draft.ts'
import type { OwnSetting } from '../../../../shared/publishing/platforms/declared.ts'
import type { PageObject } from '../../engine/in-page/page-modules.ts'
import { apiDraftIssues, optionsOf } from '../draft.ts'

// Writes a post into the components behind 哔哩哔哩's form, and takes it out again as the page would send it.

export interface CoverPair {
  /** Addresses of the picture in 16:9 and in 4:3. */
  main: string
  extra: string
}

type Component = PageObject

const CHANGED = 'B站投稿表单结构已变化'

/**
 * Reads the Vue instance from the first of the two elements that has one.
 */
export const rootOf = (): Component =>
  ['video-up-app', 'app'].map(id => (document.getElementById(id) as PageObject)?.__vue__).find(found => found)

/**
 * The component itself and all its descendants, parents before children.
 */
const below = (component: Component): Component[] => [
  component,
  ...(component.$children ?? []).flatMap((child: Component) => below(child)),
]

/** The component that holds the post. */
export function formOf(): Component {
  const isForm = (one: Component) =>
    typeof one.getBasicParams === 'function' && typeof one.submitVideoAPI === 'function'
  // Recognised by its methods. A second match is refused as well, since writing to the wrong form
  // would go unnoticed.
  const [form, ...others] = below(rootOf()).filter(isForm)
  if (!form || others.length) throw new Error(CHANGED)
  return form
}

/**
 * The task shares its id with the form; the store's state and the switches are addressed by that
 * same id.
 */
export function taskOf(form: Component): PageObject {
  const task = rootOf().$taskConfig.tasks.find(({ id }: PageObject) => id === form.id)
  if (!task) throw new Error('B站投稿任务已变化')
  return task
}

/** Written with the rest of the post. */
type Written = 'watermark' | 'dynamicText' | 'hideFromProfile'

/**
 * part is the property written in the component, shown the one that says whether the account has
 * the switch, and field its name in the post. inverse marks parts that mean the opposite of the
 * setting.
 */
interface Switch {
  part: string
  shown: string
  field: string
  inverse?: true
}

/** Those that only some accounts have, and how the platform has them by itself. */
const switches: Record<Exclude<OwnSetting<'bilibili'>, Written>, Switch> = {
  allowComment: { part: 'commentDisabled', shown: 'showReply', field: 'up_close_reply', inverse: true },
  allowDanmaku: { part: 'danmuDisabled', shown: 'showDanmu', field: 'up_close_danmu', inverse: true },
  selectedComments: { part: 'selectedComment', shown: 'showSelectedComment', field: 'up_selection_reply' },
  dolby: { part: 'dubi', shown: 'showDubi', field: 'dolby' },
  hiRes: { part: 'hiRes', shown: 'showHiRes', field: 'lossless_music' },
}

export const mayHide = (): boolean => [true, 1].includes(rootOf().$store?.state?.white?.can_only_self)

export async function fillArchive(
  draft: DraftContent,
  { video, cover }: { video: PageObject; cover: CoverPair },
): Promise<PageObject> {
  // Checked again right before writing, because nothing may reach the form from a draft with an
  // issue.
  const [issue] = apiDraftIssues(draft)
  if (issue) throw new Error(issue)
  const { title, description, tags, settings } = draft
  const { copyright, partitionId, creationStatementId, source = '' } = optionsOf(draft)
  const { watermark, hideFromProfile, visibility, scheduleAt } = settings
  const dynamicText = String(settings.dynamicText ?? '')
  const isPrivate = visibility === 'private'
  if (isPrivate && !mayHide()) throw new Error('B站当前账号的仅自己可见权限尚未确认，请刷新账号投稿权限')
  if (dynamicText.length > 500) throw new Error('B站同步动态最多500字')

  const form = formOf()
  const task = taskOf(form)
  // Whole seconds, rounded down: 2030-01-01T00:00:00Z gives 1893456000. 0 stands for no schedule
  // and is compared below like any other time.
  const time = scheduleAt ? Math.floor(Date.parse(scheduleAt) / 1000) : 0
  task.initSubmitTrace()
  const now = Date.now()
  task.updateArchive({
    title,
    desc: description,
    desc_v2: '',
    custom_tags: tags.map((name, index) => ({ name, selectedTime: now + index })),
    ai_tags: [],
    topic_tags: [],
    tid: 21,
    dtime: time,
    dynamic: dynamicText,
    staffs: [],
    initStaffs: [],
  })
  // Watermark and spaceHidden are written only if the draft decides them; otherwise the page keeps
  // its own value and the check leaves it out.
  const state = {
    human_type2: Number(partitionId),
    copyright: copyright === 'repost' ? 2 : 1,
    source,
    creationStatementId: Number(creationStatementId),
    isOnlySelf: isPrivate,
    ...(typeof watermark === 'boolean' && { watermark: { state: watermark } }),
    ...(typeof hideFromProfile === 'boolean' && { spaceHidden: hideFromProfile ? 1 : 2 }),
  }
  rootOf().$store.commit('updateTaskState', [task.id, state])
  const switched = setSwitches(form, settings)
  form.$refs.videoCover.updateOriginCover({ ...cover, mainSource: 'local', extraSource: 'local' })
  // Lets Vue carry the changes through before the parameters are read; without it they could still
  // be those from before.
  await form.$nextTick()

  const parts = form.getSubmitParams(task)
  // Only an explicit false is a refusal; a check that returns nothing passes.
  if ((await form.checkSubmitParams(...parts, false)) === false) throw new Error('B站投稿载荷未确认')
  const post: PageObject = { ...parts[0], ...parts[1], web_os: systemOf(navigator.userAgent) }
  if ((post.dtime ?? 0) !== time) throw new Error('B站定时参数未确认')
  const [part, ...others] = post.videos
  // What the post must say, with optional fields named only when the draft sets them.
  const expected = {
    title,
    desc: description,
    tag: tags.join(','),
    human_type2: state.human_type2,
    copyright: state.copyright,
    ...(copyright === 'repost' && { source }),
    cover: cover.main,
    is_only_self: isPrivate,
    ...(dynamicText && { dynamic: dynamicText }),
    ...(state.spaceHidden && { space_hidden: state.spaceHidden }),
  }
  // Empty values count as equal, so a false is_only_self may be missing from the post, but a true
  // one must be exactly true. Numbers are compared strictly: a human_type2 of "21" doesn't match
  // 21. The post must hold the given video and no other.
  const isAsAsked =
    Object.entries(expected).every(([field, value]) => (post[field] || '') === (value || '')) &&
    Object.entries(switched).every(([field, value]) => Number(post[field] ?? 0) === value) &&
    Number(post.creation_statement?.id) === state.creationStatementId &&
    (!state.watermark || post.watermark?.state === watermark) &&
    part?.cid === video.cid &&
    part.filename === video.filename &&
    !others.length
  if (!isAsAsked) throw new Error('B站投稿载荷未确认')
  return post
}

/** Answers what the post then has to say of each. What an account can't switch may only stay as it is. */
function setSwitches(form: Component, settings: DraftContent['settings']): Record<string, number> {
  const expected: Record<string, number> = {}
  for (const [setting, { part, shown, field, inverse = false }] of Object.entries(switches)) {
    const wanted = settings[setting]
    if (typeof wanted !== 'boolean') continue
    // With allowComment false and inverse true the value is true, so commentDisabled is set and
    // up_close_reply must be 1. With allowComment true both are off, and 0 is expected.
    const value = wanted !== inverse
    const isSwitch = (one: Component) => part in one && typeof one.saveToTask === 'function' && one.id === form.id
    const [holder, ...others] = below(form).filter(isSwitch)
    // Without a usable switch, a value of false needs no writing and is still checked in the post;
    // a value of true can't be met and throws.
    if (holder && !others.length && holder[shown] !== false) holder[part] = value
    else if (value) throw new Error(`B站账号暂不支持设置：${setting}`)
    expected[field] = Number(value)
  }
  return expected
}

const systemOf = (agent: string) => (/Windows/.test(agent) ? 1 : /Macintosh|Mac OS X/.test(agent) ? 2 : 3)

const FIELDS =
  'title desc desc_v2 tag human_type2 tid copyright source creation_statement cover dtime is_only_self up_close_reply up_close_danmu up_selection_reply dolby lossless_music dynamic watermark space_hidden staff staffs topic_id mission_id recreate no_reprint charging_pay subtitle interactive season_id'
/**
 * Leaves out fields the record doesn't have, so that a missing field and an undefined one stay
 * different.
 */
const pick = (record: PageObject, fields: string) =>
  Object.fromEntries(fields.split(' ').flatMap(field => (field in record ? [[field, record[field]]] : [])))

/** What the form would post at this moment, without what changes by itself. */
export function businessOf(form: Component, task: PageObject): PageObject {
  // The second part wins where both name a field, the same as in fillArchive.
  const [basic, more] = form.getSubmitParams(task)
  const post = { ...basic, ...more }
  return {
    ...pick(post, FIELDS),
    videos: post.videos.map((video: PageObject) => pick(video, 'cid filename title desc')),
  }
}
