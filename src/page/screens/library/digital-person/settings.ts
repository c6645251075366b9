import { defaultPerson, profileFields } from '../../../../shared/library/avatar-profile.ts'
import type { TaskView } from '../../../../shared/tasks/task.ts'
import type { AvatarDraft, AvatarSettings } from '../../../state/types.ts'

// What the user sets for a digital person. A project keeps it, with the tasks that have come of it so far.

export const UNNAMED = '未命名形象'

const newSettings = (): AvatarSettings => ({
  name: UNNAMED,
  person: defaultPerson(),
  sceneCustom: false,
  description: '',
  ratio: '9:16',
  referenceId: '',
  referenceName: '',
  imageTaskId: '',
  videoTaskId: '',
  profileTaskId: '',
  profileAppliedId: '',
  portraitDirty: false,
  stage: 'portrait',
  duration: 10,
  resolution: '768P',
  handMotion: 'MEDIUM',
  narration: '欢迎使用岚音口播，让每个想法成为作品。',
  voiceId: '',
  detection: undefined,
  saved: false,
})

export const newDraft = (owner: string): AvatarDraft => ({ ...newSettings(), owner, mode: 'text', variants: {} })

/** Fills in what a stored draft lacks. */
export function completeDraft(draft: AvatarDraft): AvatarDraft {
  const usual = newDraft(draft.owner)
  Object.assign(draft, { ...usual, ...defined(draft) })
  for (const field of ['resolution', 'handMotion', 'stage'] as const) draft[field] ||= usual[field] as never
  draft.person = { ...usual.person, ...draft.person }
  return draft
}

function settingsOf(draft: AvatarDraft): AvatarSettings {
  const { owner, mode, variants, ...settings } = draft
  return structuredClone(settings)
}

/** Puts the settings aside under the way in which they are used. */
export function keepVariant(draft: AvatarDraft): void {
  draft.variants[draft.mode] = settingsOf(draft)
}

export function switchMode(draft: AvatarDraft, mode: AvatarDraft['mode']): void {
  if (mode === draft.mode) return
  keepVariant(draft)
  const left = draft.variants[mode]
  Object.assign(draft, newSettings(), left?.saved ? {} : structuredClone(left), { mode })
}

/** The last one is a presenter now: the next one begins with nothing, in the same way. */
export function startAfresh(draft: AvatarDraft): void {
  delete draft.variants[draft.mode]
  Object.assign(draft, newSettings())
}

export type ImageTask = TaskView<'avatar-image'>
export type VideoTask = TaskView<'avatar-video'>

/** Goes on with a result that was left. A video has the settings of its picture, unless that is gone. */
export function takeUp(draft: AvatarDraft, task: ImageTask | VideoTask, name: string, picture?: ImageTask): void {
  keepVariant(draft)
  const usual = newSettings()
  const video = task.operation === 'avatar-video' ? task : undefined
  const made = video ? picture?.payload : (task as ImageTask).payload
  const { referenceId = '', ratio } = task.payload
  const { duration, resolution, handMotion, narration } = { ...usual, ...defined(video?.payload ?? {}) }
  Object.assign(draft, {
    ...usual,
    name,
    mode: referenceId ? 'reference' : 'text',
    person: { ...usual.person, ...made?.person },
    description: made?.description ?? '',
    ratio: ratio ?? made?.ratio ?? usual.ratio,
    referenceId: referenceId || made?.referenceId || '',
    imageTaskId: video ? video.payload.imageTaskId : task.id,
    videoTaskId: video?.id ?? '',
    stage: video ? 'video' : 'portrait',
    duration,
    resolution,
    handMotion,
    narration,
  })
}

const defined = <T extends object>(fields: T) =>
  Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined)) as T

/** Does the picture show another person, or another shape, than the settings say by now? */
export function isOutdated({ ratio, person }: AvatarDraft, picture: ImageTask | undefined): boolean {
  if (!picture) return false
  const { payload } = picture
  const differs = ({ key }: { key: string }) => {
    const field = key as keyof typeof person
    return (person[field] ?? '') !== (payload.person?.[field] ?? '')
  }
  return ratio !== payload.ratio || profileFields.some(differs)
}
