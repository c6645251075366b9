import { vocaretLocal } from '../../state/store.ts'
import type { CreatorDraft } from '../../state/types.ts'
import { stopAudition } from './content/audition.ts'
import { type CreatorSession, creator } from './state.ts'

/** Narration, talking video, packaging: each is made from the one before it. */
export type Level = 'voice' | 'main' | 'packaging'

interface Made {
  level: Level
  session: Partial<CreatorSession>
  draft: Partial<CreatorDraft>
}

/** What each level leaves in a creation, as it is without it. */
const NOTHING_MADE: Made[] = [
  {
    level: 'voice',
    session: {
      speechTaskId: '',
      voiceURL: '',
      highTalkPlan: undefined,
      highTalkPlanKey: '',
      highTalkPlanError: '',
      highTalkPlanLoading: undefined,
    },
    draft: {},
  },
  { level: 'main', session: { main: undefined, mainActionError: '' }, draft: { retainedMainId: undefined } },
  {
    level: 'packaging',
    session: {
      plan: undefined,
      planTaskId: '',
      quality: undefined,
      warnings: [],
      final: undefined,
      error: '',
      packagingPreview: undefined,
      compareOriginal: false,
    },
    draft: { planId: '' },
  },
]

/** Drops what was made from a choice that has changed, and all that was built on it. */
export function invalidate(level: Level, owner = creator.creationId): void {
  const session = creator.sessions.get(owner)
  const draft = vocaretLocal.state.creatorDrafts[owner]
  if (level === 'voice') stopAudition(owner)
  if (session) session.revision++
  for (const made of NOTHING_MADE.slice(NOTHING_MADE.findIndex(made => made.level === level))) {
    if (session) Object.assign(session, made.session)
    if (draft) Object.assign(draft, made.draft)
  }
}

/** The same for a choice of the user. Something may have been made from the new one before: then that is there again. */
export function reconsider(level: Level): void {
  invalidate(level)
  const session = creator.sessions.get(creator.creationId)
  if (session) session.isOutdated = true
}
