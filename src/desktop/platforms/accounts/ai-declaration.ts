import { join } from 'node:path'
import { platformIds } from '../../../shared/publishing/platforms.ts'
import { JsonFile } from '../../base/json-file.ts'
import type { PlatformPublishDefaults } from './publish-defaults.ts'
import { declaresAi, type PlatformAccounts } from './store.ts'

/**
 * On some platforms publications say that they were made by AI, unless the user chooses otherwise: set once for each person and
 * once for each account, so that a choice made later stays.
 */
export function aiDeclaration(folder: string, accounts: PlatformAccounts, defaults: PlatformPublishDefaults) {
  const file = join(folder, '..', 'vocaret-publish-policy.json') // where earlier versions keep it
  const applied = new JsonFile<Record<string, 1>>(file, { fresh: () => ({}) })
  return (): void => {
    const owner = accounts.whose()
    if (!owner) return
    if (!applied.value[owner]) {
      const saved = defaults.get()
      for (const id of platformIds.filter(declaresAi))
        if (!saved[id]?.declaration) defaults.save(id, { ...saved[id], declaration: 'ai' })
      applied.change(owners => {
        owners[owner] = 1
      })
    }
    accounts.declareAi()
  }
}
