import { join } from 'node:path'
import { JsonFile } from '../../base/json-file.ts'
import type { PlatformPublishDefaults } from './publish-defaults.ts'
import type { PlatformAccounts } from './store.ts'

/**
 * Publications on 小红书 say that they were made by AI, unless the user chooses otherwise: set once for each person and
 * once for each account, so that a choice made later stays.
 */
export function aiDeclaration(folder: string, accounts: PlatformAccounts, defaults: PlatformPublishDefaults) {
  const file = join(folder, '..', 'vocaret-publish-policy.json') // where earlier versions keep it
  const applied = new JsonFile<Record<string, 1>>(file, { fresh: () => ({}) })
  return (): void => {
    const owner = accounts.whose()
    if (!owner) return
    if (!applied.value[owner]) {
      const { xiaohongshu } = defaults.get()
      if (!xiaohongshu?.declaration) defaults.save('xiaohongshu', { ...xiaohongshu, declaration: 'ai' })
      applied.change(owners => {
        owners[owner] = 1
      })
    }
    accounts.declareAi()
  }
}
