import type { TaskKinds } from '../tasks/kinds.ts'
import { alignKind } from './align.ts'
import { speechKind } from './speech.ts'
import { talkKind } from './talk.ts'

export const narrationKinds = { speech: speechKind, talk: talkKind, align: alignKind } satisfies TaskKinds
