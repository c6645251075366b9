import type { Taker } from '../../frame/dispatch.ts'
import { render } from '../../frame/render.ts'
import { chooseAppearance } from './content/appearances.ts'
import { listen, muteAudition } from './content/audition.ts'
import { contentActions } from './content/content-page.ts'
import { ensureHighTalkPlan, isLocked, refreshTalkCapabilities, standardQualityAvailable } from './content/quality.ts'
import { openSpeechEmotion } from './content/speech-dialog.ts'
import { openWriter } from './content/writer.ts'
import { choose, draft, saveSoon } from './draft.ts'
import { finalActions } from './final/final-page.ts'
import { planActions } from './final/plan-editor.ts'
import { reconsider } from './invalidation.ts'
import { listActions } from './list/list.ts'
import { generateFinal, generateTalk, generateVoice, recomposeFinal } from './making/generate.ts'
import { recoverTasks } from './making/recovery.ts'
import { session } from './session.ts'
import { creator } from './state.ts'
import { stepActions } from './steps.ts'
import { styleActions } from './style/style-page.ts'
import { editSubtitles } from './subtitles/edit-subtitles.ts'
import { titleActions } from './title.ts'
import { workActions } from './works.ts'

type Action = (button: HTMLElement) => unknown

/** Buttons with `data-creator`. While the open creation is busy they do nothing. */
const actions: Record<string, Action> = {
  ...titleActions,
  ...stepActions,
  ...contentActions,
  ...styleActions,
  ...finalActions,
  ...workActions,
  ...planActions,
  'choose-appearance': chooseAppearance,
  'edit-subtitles': editSubtitles,
  'open-writer': openWriter,
  'speech-emotion': openSpeechEmotion,
  listen,
  voice: generateVoice,
  main: generateTalk,
  finish: generateFinal,
  recompose: recomposeFinal,
  'refresh-talk-capabilities': refreshTalkCapabilities,
  'retry-talk-plan': () => ensureHighTalkPlan(true),
}

/** Those that never wait: they change nothing of what is being made. */
const freeActions: Record<string, Action> = {
  ...listActions,
  'audio-mute': muteAudition,
  'recover-tasks': recoverTasks,
}

export const pressAction: Taker = target => {
  const button = target.closest<HTMLElement>('[data-creator]')
  const name = button?.dataset.creator ?? ''
  const action = freeActions[name] ?? actions[name]
  if (!button || !action || button.matches(':disabled')) return false
  if (name in freeActions || !session().busy) return Promise.resolve(action(button))
}

/** Typing keeps the text at once and drops what was spoken from the old one. */
export const typeScript: Taker = target => {
  if (!(target instanceof HTMLTextAreaElement) || target.dataset.creatorField !== 'script') return false
  if (isLocked()) return render() // shows what there was
  draft().script = target.value
  reconsider('voice')
  saveSoon()
  render()
}

const RESOLUTIONS = { high: '768p', standard: '1080p' }

/** Each list of the content page, and what its choice does to the draft. */
const fields: Record<string, (value: string) => void> = {
  script: () => choose({}),
  voice: voice => choose({ voice, voiceChangedAt: Date.now() }, 'voice'),
  quality(value) {
    const quality = value === 'high' ? 'high' : 'standard'
    if (quality === 'standard' && !standardQualityAvailable()) return render()
    choose({ quality, resolution: RESOLUTIONS[quality], formatChosen: true }, 'main')
  },
  resolution: resolution => choose({ resolution, formatChosen: true }, 'main'),
  aspectRatio: aspectRatio => choose({ aspectRatio, formatChosen: true }, 'main'),
}

export const changeField: Taker = target => {
  const field = fields[target.dataset.creatorField ?? '']
  if (!field || !creator.creationId) return false
  if (isLocked()) return render()
  field((target as HTMLSelectElement).value)
}
