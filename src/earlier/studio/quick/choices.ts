import { deriveOutputFrame, type OutputFrame } from '../../../shared/creation/output-frame.ts'
import type { Appearance, Presenter, QuickChoices } from '../services.ts'

// One narration by a presenter: what was chosen for it, and the texts that follow from a direction.

const EXAMPLE = '介绍鲜花日常养护的三个小技巧，适合刚开始养花的朋友。'

/** Who sees this for the first time finds an example. */
export const newChoices = (isFirst: boolean): QuickChoices => ({
  person: '',
  appearance: '',
  mode: 'batch',
  direction: isFirst ? EXAMPLE : '',
  script: '',
  voice: '',
  subtitle: 'clean',
  color: '#FFFFFF',
  filterPerson: 'all',
})

export const SUBTITLES = [
  { id: 'clean', name: '清爽白字' },
  { id: 'warm', name: '温柔米白' },
  { id: 'none', name: '不添加字幕' },
]
/** The colour that a kind of subtitle begins with. */
export const colorOf = (subtitle: string): string => (subtitle === 'warm' ? '#F4E5BD' : '#FFFFFF')

/** The chosen presenter with the video that shows them, or the first there is. */
export function vcSelected(
  people: Presenter[],
  { person, appearance }: QuickChoices,
): { p?: Presenter; a?: Appearance } {
  const p = people.find(({ id }) => id === person) ?? people[0]
  return { p, a: p?.appearances.find(({ id }) => id === appearance) ?? p?.appearances[0] }
}

/** An appearance may say that it has no voice, whatever its person has. */
export const voiceOf = ({ voice }: QuickChoices, { p, a }: ReturnType<typeof vcSelected>): string =>
  voice || (a?.voiceId ?? p?.voice ?? '')

/** A script in four paragraphs. */
export function vcWrite(direction: string): string {
  const subject = direction.trim().replace(/[。！？]+$/, '')
  if (!subject) throw new Error('请先填写创作方向')
  return [
    `今天，想和你聊聊${subject}。`,
    '先从最重要的一点说起：从自己的实际需要出发，把复杂的事情拆成容易做到的小步骤。',
    '接下来，选择适合自己的方法，多观察变化，找到舒服的节奏。',
    '如果这些分享对你有帮助，欢迎收藏，下次需要时再看。',
  ].join('\n\n')
}

export interface QuickCreationSnapshot {
  personId: string
  appearanceId: string
  voiceId: string
  direction: string
  script: string
  subtitle: 'none' | 'simple'
  subtitlePreset: 'warm' | 'clean'
  subtitleCustom: { color: string }
  title: string
  count: 1
  outputFrame: OutputFrame
}

/** What a demonstration is made of; throws the first thing that is missing. */
export function quickSnapshot(choices: QuickChoices, chosen: ReturnType<typeof vcSelected>): QuickCreationSnapshot {
  const { mode, direction, script, subtitle, color } = choices
  const { p, a } = chosen
  const voiceId = voiceOf(choices, chosen)
  if (!p || !a?.video) throw new Error('请先选择一个已上传视频的出镜形象')
  if (!voiceId) throw new Error('请设置口播音色')
  if (mode === 'batch' && !direction.trim()) throw new Error('请填写创作方向')
  if (mode === 'fine' && !script.trim()) throw new Error('请填写口播文案')
  const text = mode === 'fine' ? script : vcWrite(direction)
  return {
    personId: p.id,
    appearanceId: a.id,
    voiceId,
    direction,
    script: text,
    subtitle: subtitle === 'none' ? 'none' : 'simple',
    subtitlePreset: subtitle === 'warm' ? 'warm' : 'clean',
    subtitleCustom: { color },
    title: (direction.trim() || text.trim()).slice(0, 24),
    count: 1,
    outputFrame: deriveOutputFrame({ metadata: a }),
  }
}
