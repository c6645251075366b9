import { repairUnbegun, type TaskKind, type TaskKinds } from '../../tasks/kinds.ts'
import { FOREIGN } from './ownership.ts'
import { resumeAvatar } from './resume.ts'

const made = {
  refusal: FOREIGN,
  resume: (engine, { id }) => resumeAvatar(engine, id),
  repair: repairUnbegun,
} satisfies TaskKind

export const avatarKinds = {
  'avatar-image': { ...made, capability: () => 'AVATAR_IMAGE', accountRoute: '/api/vocaret/avatar/tasks/' },
  'avatar-video': { ...made, capability: () => 'AVATAR_VIDEO', accountRoute: '/api/vocaret/avatar/tasks/' },
  'avatar-profile': {
    ...made,
    capability: () => 'AVATAR_PROFILE',
    accountRoute: '/api/vocaret/avatar/profile-suggestions/',
    recoverable: ({ payload, profileRequest }, active) =>
      payload.executionMode === 'local' ? active && !!profileRequest : undefined,
    complete: (_engine, { status, person }) => status === 'succeeded' && !!person,
  },
} satisfies TaskKinds
