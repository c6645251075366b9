/*
 * Brings a stored library up to date in three passes that change it in place and return the same
 * object. `Library` runs the texts first, then the appearances, then `normalize`. The first two
 * must keep that order: appearances are compared with today's seeds, which an old built-in text
 * would fail until it has been renewed. What differs from the known texts counts as the user's own
 * and stays.
 */
import type { LibraryResource, WorkbenchLibrary } from './model.ts'
import { LETTERS, POSES, QIU, seedLibrary, ZHOU } from './seed.ts'

// Libraries that were stored by earlier versions of this page, brought up to this one.

/** The last figure of a built-in id, which tells its picture. */
const pictureOf = (id: string): number => (Number(id.at(-1)) || 0) % 3

/**
 * Each row is one set of name endings, and the position in it is the picture number. An id ending
 * in 5 gives 5 % 3 = 2, the third entry; one ending in a letter gives 0.
 */
const SUFFIXES = [
  ['正面自然讲述', '轻松日常分享', '门店知识讲解'],
  ['标准构图示例', '近景构图示例', '裁切构图示例'],
  POSES,
  LETTERS.map(letter => `分组测试样片 ${letter}`),
]
const INSERTS = [['花束包装特写', '花市挑选片段', '门店日常片段'], LETTERS.map(letter => `插入测试画面 ${letter}`)]

/**
 * Compared as whole strings, so changing a character here means that the stored text is no longer
 * recognised and stays as it is.
 */
const DESCRIPTIONS = [
  '示例资源，仅供流程体验',
  '可预览并添加到当前创作。',
  '本地静态图片合成的构图预览，用于比较裁切与字幕位置；没有生成真人口型。',
  '该人物尚未导入真实视频，此样片仅验证分组、轮换与选用流程。',
  '本地合成的色彩与运动测试画面，供插入素材选择、轮换与预览检查；不是花市或门店实拍，也不代表AI语义理解。',
  ...[
    '正面讲述生活经验，适合开场与知识说明。',
    '轻松分享日常，适合故事与生活话题。',
    '讲解门店知识，适合服务介绍与答疑。',
  ].map(text => `示例设定：${text}预览为合成测试片，非真实人物分析。`),
  ...[
    '花束包装与花材细节，适合鲜花养护、包装步骤。',
    '花市选花场景，适合挑选花材与价格话题。',
    '门店日常环境，适合门店生活与服务介绍。',
    '简短开场，用于引出本期主题。',
    '收尾与互动邀请，用于结束口播。',
    '适合轻松日常口播的背景音乐示例。',
    '构图素材示例。',
  ].map(text => `示例内容设定：${text}非真实AI理解结果。`),
]
const TAGS = [
  ['讲述', '门店'],
  ['鲜花', '花束', '养护'],
  ['生活', '日常', '门店'],
]
const TONES = ['基准画面', '色相变化', '色彩对比']

/**
 * Order counts: the same tags in another sequence are not the same.
 */
const same = (one: string[], other: string[]) => JSON.stringify(one) === JSON.stringify(other)

/** Texts that once shipped become today's; what the user has written is never touched. */
export function migrateBuiltInResourceCopy(library: WorkbenchLibrary): WorkbenchLibrary {
  const seeds = new Map(seedLibrary().resources.map(seed => [seed.id, seed]))
  const people = new Map(seedLibrary().people.map(({ id, name }) => [id, name]))
  for (const resource of library.resources) {
    const seed = seeds.get(resource.id)
    const isBuiltIn = resource.source === 'demo' && resource.analysis === 'demo'
    // A resource with an unfinished edit is left alone, even if its stored texts are still the
    // shipped ones.
    if (!seed || !isBuiltIn || library.resourceDrafts?.[resource.id]) continue
    const i = pictureOf(resource.id)
    const person = people.get(resource.personId ?? '')
    const names = [
      seed.name,
      `${seed.name} · 系统示例`,
      ...(person ? SUFFIXES.map(suffixes => `${person} · ${suffixes[i]}`) : []),
      `${seed.name} · 分组测试样片 ${LETTERS[i]}`,
      ...(seed.role === 'insert' ? INSERTS.map(inserts => inserts[i]!) : []),
    ]
    // Each field is judged by itself: a renamed resource keeps its name and can still get the new
    // description and tags.
    if (names.includes(resource.name)) resource.name = seed.name
    if (DESCRIPTIONS.includes(resource.description)) resource.description = seed.description
    if ([...TAGS, ['合成演示', TONES[i]!]].some(tags => same(tags, resource.tags))) resource.tags = seed.tags
  }
  return library
}

export function migrateAppearances(library: WorkbenchLibrary): WorkbenchLibrary {
  const seeds = new Map(seedLibrary().resources.map(seed => [seed.id, seed]))
  // Must come before the pools are thinned out below. Otherwise a person whose appearances are all
  // retired would no longer be found as an owner and would drop out of the project.
  for (const project of Object.values(library.projects)) project.personIds ??= ownersIn(library, project.pool)
  const retired = new Set<string>()
  for (const resource of library.resources.filter(({ role }) => role === 'video')) {
    const seed = seeds.get(resource.id)
    const { id, name, source, analysis, personId, description, tags } = resource
    // `??=` fills only what is absent, so running this at each start keeps names given since.
    resource.appearanceId ??= id
    resource.appearanceName ??= name
    const isUntouched = !!seed && analysis === 'demo' && !library.resourceDrafts?.[id] && name === seed.name
    // Cuts off the part before the first separator: 'A · B · C' becomes 'B · C', and a name
    // without one stays whole. Once shortened it differs from `name`, so a later run doesn't cut
    // again.
    if (isUntouched && resource.appearanceName === name)
      resource.appearanceName = name.split(' · ').slice(1).join(' · ') || name
    const isShipped = isUntouched && source === 'demo' && description === seed.description && same(tags, seed.tags)
    // Retired appearances stay in `resources` with a mark and leave only the pools. One changed in
    // name, description or tags is kept.
    if (personId === QIU && isShipped) {
      resource.retiredAppearance = true
      retired.add(id)
    }
  }
  const kept = (pool: string[]) => pool.filter(id => !retired.has(id))
  for (const project of Object.values(library.projects)) {
    project.pool = kept(project.pool)
    // A group without a pool must stay without: absent means the whole project, an empty list
    // means nothing.
    for (const group of project.groups) if (group.pool) group.pool = kept(group.pool)
  }
  return library
}

/** The people who have something in a range. */
export const ownersIn = ({ people, resources }: WorkbenchLibrary, pool: string[]): string[] =>
  people
    .map(({ id }) => id)
    .filter(id => resources.some(({ id: own, personId }) => personId === id && pool.includes(own)))

/** The user's files are only at hand during the visit in which they were chosen; what ships is always there. */
export function normalize(library: WorkbenchLibrary): WorkbenchLibrary {
  for (const resource of library.resources) {
    // Addresses of shipped pictures are worked out anew at each start, so stored ones never go
    // stale. Shipped voices and music keep theirs.
    if (resource.source !== 'demo') resource.state = 'missing'
    else if (resource.role !== 'voice' && resource.role !== 'music') Object.assign(resource, shippedMedia(resource))
  }
  return library
}

/**
 * An insert whose id ends in 4 gets 4 % 3 = 1, hence 'insert-1.webm' and 'insert-1.jpg'. Videos of
 * `ZHOU` use the 'person' files and have their size and duration overwritten, while other metadata
 * is kept.
 */
function shippedMedia({ id, role, personId, metadata }: LibraryResource): Partial<LibraryResource> {
  const isZhou = role === 'video' && personId === ZHOU
  const file = `assets/demo/${isZhou ? 'person' : 'insert'}-${pictureOf(id)}`
  const sizes = isZhou && { metadata: { ...metadata, width: 360, height: 640, duration: 2 } }
  return { mediaSrc: `${file}.webm`, poster: `${file}.jpg`, ...sizes }
}
