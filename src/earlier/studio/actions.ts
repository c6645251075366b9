import type { createBatch } from './batch/batch.ts'
import type { Studio } from './core.ts'
import { openCreationEditor } from './editor/editor.ts'
import type { createQueue } from './queue/queue.ts'
import type { createWizard } from './wizard.ts'

/** What the buttons of the studio act on. */
export interface CreationActions {
  studio: Studio
  state: { view: 'batch' | 'fine' }
  batch: ReturnType<typeof createBatch>
  queue: ReturnType<typeof createQueue>
  wizard: ReturnType<typeof createWizard>
  others: Record<string, () => unknown>
  follow: () => Promise<void>
}

type Act = (id: string) => unknown

/** Every action by the name that its button carries. */
const tableOf = ({ studio, state, batch, queue, wizard, others, follow }: CreationActions): Record<string, Act> => {
  const named = (family: string, actions: Record<string, Act>) =>
    Object.fromEntries(Object.entries(actions).map(([name, act]) => [`${family}-${name}`, act]))
  return {
    ...named('creation-batch', batch.actions),
    ...named('creation-queue', queue.actions),
    ...wizard.actions,
    ...others,
    'creation-edit-open': id => queue.creationQueueTask(id) && openCreationEditor(studio, id, follow),
    'creation-start': () => studio.go('ai'),
    'persona-setup': () => studio.go('persona'),
    'creation-view': id => {
      if (id !== 'batch' && id !== 'fine') return
      if (state.view === 'fine') wizard.readAI() // it stays while something in it can't be read
      state.view = id
      studio.show()
    },
  }
}

/** Does what a button of the studio stands for; false for one that isn't its own. */
export async function creationBatchAction(actions: CreationActions, action: string, id: string): Promise<boolean> {
  const act = tableOf(actions)[action]
  if (!act) return false
  await act(id)
  return true
}
