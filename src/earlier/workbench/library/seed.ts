/*
 * Builds the library a workbench starts from, and fills in projects inside it. All starting
 * resources pass through one factory that supplies defaults, so each list states only what
 * differs, and the result is returned as a deep copy. Later, ensureProject reads whatever people
 * and resources a library holds at that moment to make the project for a key that has none.
 */
import type { LibraryPerson, LibraryProject, LibraryResource, Role, WorkbenchLibrary } from './model.ts'
import { emptyProject } from './model.ts'

// What a library begins with: two people, and something of every kind to try the page with.

export const ZHOU = 'person-zhou'
export const QIU = 'person-qiu'

const people: LibraryPerson[] = [
  { id: ZHOU, name: '周野', voiceId: 'voice-warm' },
  { id: QIU, name: '秋澄', voiceId: 'voice-clear' },
]

const CLIP = '多色色块与斜向线条，画面包含横向移动；可用于片段衔接。'
const PLAIN = '可预览并添加到当前创作。'
const TONES = ['明亮配色', '色相变化', '色彩对比']
export const LETTERS = ['A', 'B', 'C']
export const POSES = ['正面半身', '正面近景', '居中裁切']
const POSE_TEXTS = [
  '人物正面半身，蓝灰色背景，面向镜头；可用于开场和正文。',
  '人物正面近景，面部居中，蓝灰色背景；可用于突出重点。',
  '人物居中裁切，保留肩部与面部，蓝灰色背景；可用于竖版画面。',
]

type Seed = Pick<LibraryResource, 'id' | 'role' | 'name'> & Partial<LibraryResource>
/**
 * The seed is spread last, so its own tags or description replace the defaults.
 */
const resource = (seed: Seed): LibraryResource => ({
  state: 'ready',
  analysis: 'demo',
  source: 'demo',
  description: PLAIN,
  tags: [],
  ...seed,
})

/**
 * Names and TONES are read by the same index, so a list may hold at most three names. Two names
 * under 'intro' become intro-0 and intro-1.
 */
const clips = (role: Role, names: string[]) =>
  names.map((name, i) => resource({ id: `${role}-${i}`, role, name, tags: ['色块', TONES[i]!], description: CLIP }))

export function seedLibrary(): WorkbenchLibrary {
  const appearances = (personId: string, names: string[], rest: (i: number) => Partial<LibraryResource>) =>
    names.map((name, i) => {
      // The id must be one from the people list above; otherwise the name below would be read from
      // undefined and throw.
      const person = people.find(({ id }) => id === personId)!
      return resource({
        id: `${personId}-v${i}`,
        role: 'video',
        name: `${person.name} · ${name}`,
        personId,
        ...rest(i),
      })
    })
  // The clone cuts the library loose from the module's people list, which ensureProject still
  // reads; renaming a person in one library leaves that list as it was.
  return structuredClone({
    version: 1,
    people,
    resources: [
      ...appearances(ZHOU, POSES, i => ({ tags: ['正面', '蓝灰背景'], description: POSE_TEXTS[i]! })),
      ...appearances(
        QIU,
        LETTERS.map(letter => `色块画面 ${letter}`),
        () => ({ tags: ['色块', '斜线'], description: CLIP }),
      ),
      resource({ id: 'voice-warm', role: 'voice', name: '温暖叙述' }),
      resource({ id: 'voice-clear', role: 'voice', name: '清晰讲解' }),
      resource({ id: 'voice-soft', role: 'voice', name: '轻柔分享' }),
      ...clips('intro', ['门店开场', '日常开场']),
      ...clips('ending', ['温柔收尾', '关注提醒']),
      ...clips(
        'insert',
        LETTERS.map(letter => `色块转场 ${letter}`),
      ),
      ...['轻松日常', '温柔钢琴'].map((name, i) =>
        resource({ id: `music-${i}`, role: 'music', name, description: '可试听并选择为背景音乐。' }),
      ),
      ...clips('background', ['原色门店背景']),
    ],
    projects: {},
    plans: [],
  })
}

/** The project under a key, made with two groups when there is none. */
export function ensureProject(library: WorkbenchLibrary, key: string): LibraryProject {
  const group = (id: string, name: string, personId: string, theme: string) => ({
    id,
    name,
    personId,
    theme,
    voiceId: '',
    count: 3,
  })
  // The new project is stored in the library by the same assignment, so callers get the stored
  // object and not a copy. A project that exists is returned as it is.
  return (library.projects[key] ??= {
    ...emptyProject(),
    personIds: people.map(({ id }) => id).filter(id => library.people.some(person => person.id === id)),
    pool: library.resources
      .filter(({ source, role, retiredAppearance }) => source === 'demo' && role !== 'background' && !retiredAppearance)
      .map(({ id }) => id),
    groups: [
      group('group-a', '鲜花知识', ZHOU, '鲜花养护与花束挑选'),
      group('group-b', '门店日常', QIU, '门店生活与日常分享'),
    ],
    single: { personId: ZHOU, voiceId: '', fixed: {} },
  })
}
