/*
 * Describes what the user works on in the workbench and gives the values to begin with.
 * `WorkbenchDraft` gets its optional names, switches and descriptions from the unions of kinds, so
 * a new member of `MediaKind` or `Packaging` brings its keys along. `initial` sets just the
 * required fields.
 */
import type { SubtitlePreset } from '../../shared/video/subtitle-types.ts'

/** The kinds of files that a creation is prepared with. */
export type MediaKind = 'video' | 'voice' | 'background' | 'music' | 'intro' | 'insert' | 'ending' | 'logo'
type Packaging = 'music' | 'logo' | 'ending' | 'intro' | 'insert'

/**
 * Gives keys such as `musicName` and `introName`. Video and voice have names of another form
 * below, and a logo has none.
 */
interface Names extends Partial<Record<`${Exclude<MediaKind, 'video' | 'voice' | 'logo'>}Name`, string>> {
  localVideoName?: string
  voiceSampleName?: string
}

/** What the user is working on. There is one such object, which all parts of the page share. */
export interface WorkbenchDraft
  extends Names,
    Partial<Record<`${Packaging}Enabled`, boolean>>,
    Partial<Record<`${MediaKind}Description`, string>> {
  title: string
  script: string
  mode: 'single' | 'batch'
  source: 'ai' | 'manual'
  batchType: 'different' | 'versions'
  count: number
  voice: VoiceSource
  voiceMode?: 'inherit' | 'override'
  subtitlePreset: string
  subtitleCustom?: Partial<SubtitlePreset>
  subtitle: 'simple' | 'template' | 'none'
  speechTemplate: string
  ratio: 'portrait' | 'landscape'
  runMode: 'review' | 'auto'
  background: 'original' | 'image' | 'video'
  music: string
  project: string
  projectId: string
  direction: string
  brandName?: string
  endLine?: string
  speechPage?: number
  subtitlePage?: number
}

export type VoiceSource = 'clone' | 'system' | 'sample'

export interface WorkbenchPerson {
  name: string
  defaultVoice: VoiceSource
  videoSource: 'demo' | 'local'
}

export const NO_PROJECT = '未选择工程'

/**
 * `Readonly` binds only the compiler, so a draft to be edited has to be a copy. A shallow one is
 * enough, as all values here are strings and numbers.
 */
export const initial: Readonly<WorkbenchDraft> = {
  title: '一束花，让日常慢下来',
  script: [
    '你有多久没有给自己买过花了？',
    '不用等节日，也不用等谁来送。下班路上挑一束喜欢的，剪好根，插进清水里，屋子一下子就亮了起来。',
    '一束花留不住时间，却能让忙碌的一天慢下来。今天，就送自己一束吧。',
  ].join('\n\n'),
  mode: 'single',
  source: 'ai',
  batchType: 'different',
  count: 3,
  voice: 'clone',
  subtitlePreset: 'clean',
  subtitle: 'simple',
  speechTemplate: '',
  ratio: 'portrait',
  runMode: 'review',
  background: 'original',
  music: 'soft',
  project: '花店主理人的日常',
  projectId: '',
  direction: '围绕鲜花养护和日常生活，温柔自然地分享实用建议。',
}
