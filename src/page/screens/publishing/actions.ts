import type { ActionHandler } from '../../frame/dispatch.ts'
import { accountActions } from './account-actions.ts'
import { choosePublishAccounts } from './account-picker.ts'
import { deliveryActions } from './delivery-actions.ts'
import { queueActions } from './queue/queue-page.ts'
import { wordActions } from './word-actions.ts'

/** What a button of the publishing screens does; `id` names what it acts on. */
export type PublishingActions = Record<string, (id: string, button: HTMLButtonElement) => unknown>

/** Every action of the publishing screens. A screen brings its own rows. */
const actions: PublishingActions = {
  ...accountActions,
  ...deliveryActions,
  ...queueActions,
  ...wordActions,
  'publish-choose-accounts': choosePublishAccounts,
}

export const publishingAction: ActionHandler = async (action, id = '', button) => {
  if (!Object.hasOwn(actions, action)) return false
  await actions[action]!(id, button)
  return true
}
