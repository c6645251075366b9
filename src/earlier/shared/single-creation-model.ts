/*
 * Resolves a draft, a library and a project into one snapshot, or into the list of what stands in
 * its way. buildSingleSnapshot narrows the library to what the project may use, picks person,
 * appearance, voice and frame from it, and gathers the problems. With none left it calls
 * snapshotOf, which joins the picks with fixed settings that switch intro, ending, insert, music
 * and logo off. The picks are returned even when the snapshot is null, so a form can show what has
 * been found so far.
 */
import { deriveOutputFrame, type OutputFrame } from '../../shared/creation/output-frame.ts'

// The settings of one narration as its draft and the library give them.

export interface NamedPerson {
  id: string
  name: string
  voiceId: string
}

/** A file of the library in one of its roles; an appearance is a video of a person. */
export interface SharedResource {
  id: string
  role: string
  name: string
  state: 'ready' | 'missing' | 'checking' | 'failed'
  source: string
  analysis: string
  description?: string
  disabled?: boolean
  personId?: string
  appearanceId?: string
  appearanceName?: string
  retiredAppearance?: boolean
  metadata?: { width?: number; height?: number; duration?: number }
}

/** What a project takes from the library, and what it has chosen for a single narration. */
export interface SingleProject {
  pool: string[]
  personIds: string[]
  single: {
    personId: string
    voiceId: string
    /**
     * Resource ids by role. Only `video` is read here, and an empty id counts as no choice.
     */
    fixed: Record<string, string>
    /** The shape of the video, when it isn't to follow the appearance. */
    profile?: OutputFrame['profile']
  }
}

export interface SingleDraft {
  script: string
  projectId?: string
  subtitle?: string
  subtitlePreset?: string
}

export interface SingleProblem {
  code: 'SCRIPT_EMPTY' | 'APPEARANCE_REQUIRED' | 'VIDEO_UNAVAILABLE' | 'VOICE_REQUIRED' | 'VIDEO_SIZE_UNKNOWN'
  field: 'script' | 'appearance' | 'voice'
  message: string
}

/**
 * Follows the object that snapshotOf builds, so a field added there is part of the type at once.
 */
export type SingleSnapshot = ReturnType<typeof snapshotOf>

/** Finds what a narration is to be made with, and everything that is still missing. */
export function buildSingleSnapshot(from: {
  draft: SingleDraft
  state: { people: NamedPerson[]; resources: SharedResource[] }
  project: SingleProject
}) {
  const { draft, state, project } = from
  const { pool, personIds, single } = project
  const offered = state.resources.filter(({ id, disabled }) => pool.includes(id) && !disabled)

  // The person must be both in the library and among those of the project; otherwise there is
  // none, and no appearance either.
  const person = state.people.find(({ id }) => id === single.personId && personIds.includes(id)) ?? null
  // Without a person this compares with undefined and lets through videos that belong to nobody;
  // `person && chosen` below drops them.
  const videos = offered.filter(
    ({ role, personId, retiredAppearance }) => role === 'video' && personId === person?.id && !retiredAppearance,
  )
  // A fixed video that is no longer offered isn't replaced, so the user is asked to choose again.
  // With nothing fixed the first ready video wins, and failing that the first in any state, so
  // that its state can be told.
  const chosen = single.fixed.video
    ? videos.find(({ id }) => id === single.fixed.video)
    : (videos.find(({ state }) => state === 'ready') ?? videos[0])
  const appearance = (person && chosen) ?? null
  // `||` because an empty id means that the narration has no voice of its own.
  const voiceId = single.voiceId || person?.voiceId
  const voice = offered.find(({ id, role, state }) => id === voiceId && role === 'voice' && state === 'ready') ?? null
  // Derived from an empty object when there is no appearance, so the result has a frame in that
  // case too.
  const frame = deriveOutputFrame(appearance ?? {}, single.profile)

  const errors: SingleProblem[] = []
  const missing = (code: SingleProblem['code'], field: SingleProblem['field'], message: string) =>
    errors.push({ code, field, message })
  // The order of these checks is the order in which the problems are listed.
  if (!draft.script.trim()) missing('SCRIPT_EMPTY', 'script', '请填写口播文案')
  if (!appearance) missing('APPEARANCE_REQUIRED', 'appearance', '请选择出镜形象')
  else if (appearance.state === 'checking') missing('VIDEO_UNAVAILABLE', 'appearance', '视频正在读取，请稍候')
  else if (appearance.state !== 'ready')
    missing('VIDEO_UNAVAILABLE', 'appearance', '形象视频不可用，请重新上传或更换形象')
  if (!voice) missing('VOICE_REQUIRED', 'voice', '请为本次口播选择可用音色')
  // Asked of a ready video only: one that is missing or being read has been reported above and
  // would otherwise be named twice.
  if (appearance?.state === 'ready' && !frame.known)
    missing('VIDEO_SIZE_UNKNOWN', 'appearance', '无法识别视频尺寸，请重新选择视频')

  // An empty list already implies an appearance, with it a person, and a voice; naming them again
  // lets the compiler rule out null for the call.
  const isComplete = !errors.length && person && appearance && voice
  const snapshot = isComplete ? snapshotOf(draft, frame, person, appearance, voice, !!single.fixed.video) : null
  return { errors, appearance, person, voice, frame, snapshot }
}

/** Copies everything: the draft and the library go on changing. */
function snapshotOf(
  draft: SingleDraft,
  frame: OutputFrame,
  person: NamedPerson,
  video: SharedResource,
  voice: SharedResource,
  overridden: boolean,
) {
  const script = draft.script.trim()
  // The script is trimmed first, so its first line has text: '\n 早上好 \n今天聊聊花' gives '早上好'. At most
  // 24 UTF-16 units are kept. The fallback is for an empty script, which buildSingleSnapshot
  // refuses before it gets here.
  const title = script.split('\n')[0]!.trim().slice(0, 24) || '新口播'
  const understanding = ({ id, source, analysis, description = '' }: SharedResource) => ({
    assetId: id,
    source,
    analysis,
    description,
  })
  // The draft is spread first, so that the trimmed script and the settings below replace its own,
  // while its projectId passes through. A subtitle other than 'none' becomes 'template', as
  // 'simple' does.
  return structuredClone({
    ...draft,
    mode: 'single',
    count: 1,
    source: 'manual',
    runMode: 'auto',
    script,
    title,
    personId: person.id,
    personName: person.name,
    appearanceId: video.appearanceId || video.id,
    appearanceName: video.appearanceName || video.name,
    videoResourceId: video.id,
    voiceId: voice.id,
    voiceResourceId: voice.id,
    ratio: frame.profile,
    outputFrame: frame,
    background: 'original',
    introEnabled: false,
    introName: '',
    endingEnabled: false,
    endingName: '',
    insertEnabled: false,
    insertName: '',
    musicEnabled: false,
    musicName: '',
    music: '',
    logoEnabled: false,
    logoName: '',
    speechTemplate: '',
    subtitle: draft.subtitle === 'none' ? 'none' : 'template',
    subtitlePreset: draft.subtitlePreset || 'clean',
    subtitleCustom: {},
    allocation: {
      id: 'single-0',
      groupId: 'single',
      groupName: '单条创作',
      person,
      title,
      script,
      style: {},
      selected: { video, voice, intro: null, insert: null, music: null, ending: null },
      warnings: [],
      blocked: [],
      overridden,
    },
    materialUnderstanding: { video: understanding(video), voice: understanding(voice) },
  })
}
