import { normalizePerson } from '../../../../shared/library/avatar-profile.ts'
import type { AvatarCapabilities } from '../../../../shared/narration/talk-capabilities.ts'
import { shell } from '../../../state/shell-state.ts'
import { vocaretLocal } from '../../../state/store.ts'
import type { AvatarDraft } from '../../../state/types.ts'
import { completeDraft, type ImageTask, isOutdated, keepVariant, newDraft, type VideoTask } from './settings.ts'
import { type AvatarTask, findTask, isActive, isDone } from './tasks.ts'

// The dialog in which a digital person is made: what it works on, and what it is doing.

export interface Workshop {
  offer?: AvatarCapabilities
  error: string
  /** An action runs; nothing else can be begun. */
  busy: boolean
  /** The finished video is being looked at for a face. */
  checking: boolean
  show(): void
  close(): void
}

/** The settings of the open project. Another user's are not theirs. */
export function avatarDraft(): AvatarDraft {
  const owner = shell.data.account.user?.id ?? ''
  const { avatarDrafts } = vocaretLocal.state
  const known = avatarDrafts[shell.projectId]
  if (known?.owner === owner) return completeDraft(known)
  const draft = newDraft(owner)
  avatarDrafts[shell.projectId] = draft
  return draft
}

/** Keeps the settings; what has been made of them goes by the same name. */
export function saveDraft(): void {
  const draft = avatarDraft()
  keepVariant(draft)
  const made = draft.videoTaskId || draft.imageTaskId
  if (made) vocaretLocal.state.avatarNames[made] = draft.name
  vocaretLocal.persist()
}

/** The tasks that the settings follow now. */
export interface Followed {
  picture?: ImageTask
  video?: VideoTask
  profile?: Extract<AvatarTask, { operation: 'avatar-profile' }>
}

export const followed = ({ imageTaskId, videoTaskId, profileTaskId }: AvatarDraft): Followed => ({
  picture: findTask('avatar-image', imageTaskId),
  video: findTask('avatar-video', videoTaskId),
  profile: findTask('avatar-profile', profileTaskId),
})

/** The picture that the user has chosen themselves. */
export const referenceUrl = ({ referenceId }: AvatarDraft): string => `/media/${encodeURIComponent(referenceId)}`

/** Settings can't be changed while something is made from them. */
export const isLocked = ({ picture, video, profile }: Followed): boolean =>
  isActive(video ?? picture) || isActive(profile)

/** A setting of the picture has changed: the picture may be an old one now. */
export function comparePicture(draft = avatarDraft()): void {
  draft.portraitDirty = isOutdated(draft, followed(draft).picture)
}

/** Takes suggested settings as soon as they are there, once. */
export function takeSuggestion(): boolean {
  const draft = avatarDraft()
  const { profile } = followed(draft)
  if (!profile || !isDone(profile) || profile.id === draft.profileAppliedId) return false
  Object.assign(draft, {
    person: normalizePerson(profile.person),
    name: profile.name || draft.name,
    sceneCustom: false,
    profileAppliedId: profile.id,
  })
  comparePicture(draft)
  saveDraft()
  return true
}
