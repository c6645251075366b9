import { kestoErrors } from '../../../shared/errors/error-texts.ts'
import { latest } from '../../../shared/latest.ts'
import type { AccountPublishDefaults } from '../../../shared/publishing/account.ts'
import type { PlatformId } from '../../../shared/publishing/platforms.ts'
import { kesto } from '../../host/adapter.ts'
import { status } from '../../kit/notice.ts'
import { fresh, isStale } from '../../kit/scope.ts'
import { shell } from '../../state/shell-state.ts'
import { accountOf } from '../publishing/accounts.ts'
import { session } from '../publishing/scope.ts'
import { savedValues, startingValues } from './default-settings.ts'

export const templateOf = (platform: PlatformId): AccountPublishDefaults | undefined =>
  shell.data.globalPublishDefaults?.[platform]

export async function saveTemplate(platform: PlatformId, values: AccountPublishDefaults): Promise<void> {
  shell.data.globalPublishDefaults = await fresh(kesto.saveGlobalPublishDefaults(platform, values), session)
}

async function saveAccount(id: string, values: AccountPublishDefaults): Promise<void> {
  const answer = await fresh(kesto.savePlatformPublishDefaults(id, values), session)
  Object.assign(accountOf(id) ?? {}, answer)
}

/**
 * What an account's publications start from, or without an account the template of a platform, while it is edited: it
 * saves itself. `changed` is told whenever there is something new to show.
 */
export function defaultsForm(first: PlatformId, accountId: string | undefined, changed: () => void) {
  const { signal } = session
  let saved = ''
  let timer: ReturnType<typeof setTimeout> | undefined
  let isOpen = true

  const now = () => savedValues(form.platform, form.values)
  const isChanged = () => JSON.stringify(now()) !== saved
  const tell = (message: string) => {
    form.message = message
    changed()
  }

  /** Sends the values as they are by then, so that nothing older can come after something newer. */
  const save = latest(async () => {
    if (!isChanged()) return
    signal.throwIfAborted()
    const values = now()
    tell('保存中…')
    try {
      await (accountId ? saveAccount(accountId, values) : saveTemplate(form.platform, values))
      saved = JSON.stringify(values)
      tell('已自动保存')
    } catch (error) {
      const failure = `保存失败：${kestoErrors.message(error)}`
      if (isOpen) tell(failure)
      else if (!isStale(error)) status(failure)
      throw error
    }
  })

  const form = {
    platform: first,
    values: {} as AccountPublishDefaults,
    message: '填写后自动保存',
    tell,

    begin(platform: PlatformId): void {
      form.platform = platform
      form.values = startingValues(platform, accountId ? accountOf(accountId)?.publishDefaults : templateOf(platform))
      saved = JSON.stringify(now())
    },
    set(key: string, value: unknown, delay = 0): void {
      form.values = { ...form.values, [key]: value }
      changed()
      clearTimeout(timer)
      timer = setTimeout(() => save().catch(() => {}), delay) // it has told what went wrong
    },
    /** Resolves when nothing is left to save. */
    async settle(): Promise<void> {
      do await save()
      while (isChanged())
    },
    /** What isn't saved yet is saved at once; a failure is told all the same. */
    close(): Promise<void> {
      isOpen = false
      clearTimeout(timer)
      return save()
    },
  }
  form.begin(first)
  return form
}
