import type { TaskKinds } from '../tasks/kinds.ts'
import { alignKind } from './alignment/align.ts'
import { speechKind } from './speech/speech.ts'
import { talkKind } from './talk/talk.ts'

export const narrationKinds = { speech: speechKind, talk: talkKind, align: alignKind } satisfies TaskKinds
