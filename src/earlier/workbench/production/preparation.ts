/*
 * Works out whether a creation can start and, if not, what holds it back. Stored data is first
 * brought into the present form by filling in defaults; readiness then combines the person, the
 * draft and the files of this visit into one row for each part. A row's state decides whether it
 * blocks, and the blocking rows are handed on with their reason and the tab where they can be
 * settled. The functions are pure: they change neither their arguments nor any shared state.
 */
import type { MediaKind, VoiceSource, WorkbenchDraft, WorkbenchPerson } from '../draft.ts'

// What a creation needs before it can be made, as a list that the user can go through.

export interface PreparedMedia {
  url: string
  state: 'checking' | 'ready' | 'failed'
  metadata?: { width: number; height: number; duration?: number }
  /**
   * Set for clips that need a description; a clip that is 'ready' but still 'pending' here counts
   * as not prepared.
   */
  understanding?: 'pending' | 'confirmed' | 'demo'
  description?: string
  analysisSource?: 'manual'
}
export type Prepared = Partial<Record<MediaKind, PreparedMedia>>

type State = 'ready' | 'demo' | 'off' | 'empty' | 'missing' | 'checking' | 'failed' | 'understanding'

export interface ReadinessRow {
  id: string
  label: string
  state: State
  reason: string
  tab: 'people' | 'voices' | 'assets'
  /**
   * Only a mark for the row: an optional part that is switched on and lacks its file blocks the
   * start all the same.
   */
  optional?: boolean
}

export interface PreparationReadiness {
  ready: boolean
  missing: { label: string; reason: string; tab: string }[]
  rows: ReadinessRow[]
  voice: VoiceSource
}

/**
 * Fills in what older or empty storage lacks. A stored person overrides the defaults, whereas the
 * computed draft fields override the stored ones.
 */
export function migratePreparation(
  storedDraft: Partial<WorkbenchDraft> = {},
  storedPerson: Partial<WorkbenchPerson> = {},
) {
  const { voice, voiceMode, musicEnabled, logoEnabled, endingEnabled, localVideoName } = storedDraft
  const person: WorkbenchPerson = {
    name: '周野',
    defaultVoice: 'clone',
    videoSource: localVideoName ? 'local' : 'demo',
    ...storedPerson,
  }
  const draft: Partial<WorkbenchDraft> = {
    ...storedDraft,
    voiceMode: voiceMode ?? (voice ? 'override' : 'inherit'),
    musicEnabled: musicEnabled === true,
    logoEnabled: logoEnabled === true,
    endingEnabled: endingEnabled === true,
  }
  return { draft, person }
}

type VoiceChoice = Partial<Pick<WorkbenchDraft, 'voice' | 'voiceMode'>>
/**
 * An override without a voice falls back to the person's default, so there is an answer in either
 * mode.
 */
export const effectiveVoice = ({ defaultVoice }: WorkbenchPerson, { voice, voiceMode }: VoiceChoice): VoiceSource =>
  voiceMode === 'override' && voice ? voice : defaultVoice

const REASONS: Partial<Record<State, string>> = {
  empty: '尚未选择',
  missing: '文件需要重新选择',
  checking: '正在校验',
  failed: '文件不可用',
  ready: '本地可用',
}
const PACKAGING = [
  ['music', '音乐'],
  ['intro', '片头'],
  ['insert', '插入素材'],
  ['ending', '片尾'],
] as const

/**
 * Builds the rows in a fixed order: video, voice, background, then packaging. With a local clip
 * that is still 'pending' and the voice 'clone', both the video and the voice row are
 * 'understanding', so two entries are missing.
 */
export function readiness(
  person: WorkbenchPerson,
  draft: Partial<WorkbenchDraft>,
  media: Prepared = {},
): PreparationReadiness {
  // The media of this visit come first. A name without an entry means that a file was chosen once
  // but is not at hand now, hence 'missing' rather than 'empty'.
  const fileState = (kind: MediaKind, name?: string): State => media[kind]?.state ?? (name ? 'missing' : 'empty')
  // Only 'ready' can turn into 'understanding'; a file that is absent, failed or being checked
  // keeps that state, as it must be dealt with first.
  const understood = (kind: MediaKind, state: State): State =>
    state === 'ready' && !['confirmed', 'demo'].includes(media[kind]?.understanding ?? '') ? 'understanding' : state
  const voice = effectiveVoice(person, draft)

  const video = person.videoSource === 'demo' ? 'demo' : understood('video', fileState('video', draft.localVideoName))
  const videoReason =
    video === 'demo' ? '人物视频可用' : video === 'understanding' ? '待完成视频内容理解' : REASONS[video]!
  const sample = fileState('voice', draft.voiceSampleName)
  // A sample stands on its own file. The system voice needs none, and the cloned voice is taken
  // from the person's video, so it shares the state of that video.
  const voiceRow: Pick<ReadinessRow, 'state' | 'reason'> =
    voice === 'sample'
      ? { state: sample, reason: sample === 'ready' ? '声音样本可读取' : REASONS[sample]! }
      : {
          state: video === 'demo' || voice === 'system' ? 'demo' : video,
          reason:
            voice === 'system' ? '系统音色可用' : person.videoSource === 'demo' ? '人物原声可用' : '使用人物参考声音',
        }
  const background = draft.background ?? 'original'
  const backdrop = fileState('background', draft.backgroundName)

  const rows: ReadinessRow[] = [
    { id: 'video', label: '人物视频', state: video, reason: videoReason, tab: 'people' },
    { id: 'voice', label: '声音音色', ...voiceRow, tab: 'voices' },
    background === 'original'
      ? { id: 'background', label: '背景', state: 'off', reason: '保留原视频背景', tab: 'assets', optional: true }
      : { id: 'background', label: '替换背景', state: backdrop, reason: REASONS[backdrop]!, tab: 'assets' },
    ...PACKAGING.map(([kind, label]): ReadinessRow => {
      const row = { id: kind, label, tab: 'assets', optional: true } as const
      // A part that is switched off is settled whatever its file is like, so the file is not
      // looked at.
      if (!draft[`${kind}Enabled`]) return { ...row, state: 'off', reason: '未启用，无需准备' }
      const file = fileState(kind, draft[`${kind}Name`])
      // Music has no picture to describe and is done as soon as it can be read.
      const state = kind === 'music' ? file : understood(kind, file)
      // The table has no text for 'understanding', which is the one state here that reaches the
      // fallback.
      return { ...row, state, reason: REASONS[state] ?? '视频可读取，待完成内容理解' }
    }),
  ]
  // Whatever is not ready, demo or off blocks, including a check that is still running.
  const missing = rows.filter(({ state }) => !['ready', 'demo', 'off'].includes(state))
  return { rows, missing, ready: !missing.length, voice }
}
