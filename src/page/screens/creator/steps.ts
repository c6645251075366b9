/*
 * Moves the open creation between its steps: each action gives a step number, and openStep ignores
 * it while the video that step needs is missing, otherwise saves it and redraws.
 */
import { render } from '../../frame/render.ts'
import type { CreatorDraft } from '../../state/types.ts'
import { stopAudition } from './content/audition.ts'
import { draft, save } from './draft.ts'
import { session } from './session.ts'

/** Goes to a step that there is something on. */
function openStep(step: number): void {
  const own = session()
  if ((step === 1 && !own.main) || (step === 2 && !own.final)) return
  stopAudition()
  draft().step = step as CreatorDraft['step']
  if (own.errorTarget === 'main' || own.errorTarget === 'final') own.error = ''
  save()
  render()
}

export const stepActions = {
  step: (button: HTMLElement) => openStep(Number(button.dataset.step)),
  back: () => openStep(Math.max(0, draft().step - 1)),
  'style-next': () => openStep(1),
  'edit-content': () => {
    // openStep clears only failures of the two videos, so one of any other kind is dropped here
    // first.
    session().error = ''
    openStep(0)
  },
}
