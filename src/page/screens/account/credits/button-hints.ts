/*
 * Gathers what a price hint depends on from the button's data attributes, the page state and the
 * speech field, and hands it with the account's price rules to `creditHint`. A button without an
 * action gets no lines.
 */
import { selectedWorkIds } from '../../../frame/works.ts'
import { $ } from '../../../kit/html.ts'
import { shell } from '../../../state/shell-state.ts'
import { creditHint, type Facts } from './hints.ts'

/**
 * A field that isn't on the page counts as empty text; the amount is then 0 and the hint names the
 * rate instead of a total.
 */
const typedIn = (field: string) => $<HTMLInputElement>(field)?.value ?? ''

/** What the page knows of what a button would work on. */
function factsOf({ action = '', id = '' }: DOMStringMap): Facts {
  const { assets, works } = shell.data
  const chosen =
    action === 'publish-ai-current' || !shell.selectedWorkIds.size ? [id || shell.outputPreview] : selectedWorkIds()
  // Functions, so that the field is read or the asset looked up just for the action that needs it.
  const amounts: Record<string, () => number> = {
    'speech-create': () => typedIn('#speech-text').length,
    'content-analyze': () => assets.find(asset => asset.id === id)?.metadata?.duration ?? 0,
  }
  return {
    amount: amounts[action]?.(),
    works: {
      count: chosen.length,
      imported: works.some(work => chosen.includes(work.id) && work.type === 'imported'),
    },
    unseen: assets.filter(({ metadata, analysisStatus }) => metadata?.video && analysisStatus !== 'success').length,
  }
}

/** What a button says of its price before it is pressed. */
export const buttonHint = ({ dataset }: HTMLButtonElement): string[] =>
  dataset.action ? creditHint(dataset.action, shell.data.account.pricing as never, factsOf(dataset)) : []
