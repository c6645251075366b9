/*
 * Opens the menu of one platform account, which leads to its publishing defaults, to a dialog for
 * its alias and to its removal. The alias dialog saves through `working`, whose state shuts off
 * the buttons and supplies the error shown at the field.
 */
import { html, nothing } from 'lit-html'
import type { PlatformAccount } from '../../../shared/publishing/account.ts'
import { kesto } from '../../host/adapter.ts'
import { openMenu } from '../../kit/menu.ts'
import { status } from '../../kit/notice.ts'
import { field } from '../../kit/ui-components.ts'
import { working } from '../../kit/working.ts'
import { removeAccount } from '../publishing/account-actions.ts'
import { openDialog } from '../publishing/dialogs.ts'
import { showOutcome } from '../publishing/sync.ts'
import { openAccountDefaults } from './defaults-dialog.ts'

/** What can be done with one account beside logging in. */
export function openAccountMenu(anchor: HTMLElement, account: PlatformAccount): void {
  openMenu(anchor, '账号操作', [
    { name: '发布设置', icon: 'sliders-horizontal', choose: () => openAccountDefaults(account) },
    { name: '编辑别名', icon: 'pencil', choose: () => editAlias(account) },
    { name: '删除账号', icon: 'trash-2', danger: true, choose: () => removeAccount(account) },
  ])
}

/** The user's own name for an account; without one it goes by the platform's. */
function editAlias({ id, alias }: PlatformAccount): void {
  // The dialog is handed over as a function because it is declared further down; it must not be
  // asked for before `openDialog` has returned.
  const work = working(() => dialog, { holds: true })
  const save = (event: SubmitEvent) => {
    event.preventDefault()
    const { value } = (event.target as HTMLFormElement).querySelector('input')!
    return work.run(async () => {
      // An emptied field is sent as an empty string, since the alias is optional. If saving fails,
      // the steps below are skipped: the dialog isn't closed and no success is reported.
      await kesto.savePlatformAccount({ id, alias: value })
      dialog.close()
      await showOutcome()
      status('账号别名已保存', 'done')
    })
  }
  const dialog = openDialog(
    '编辑账号别名',
    () =>
      html`<form id="account-alias" @submit=${save}>${field(
        '账号别名（选填）',
        html`<input maxlength="40" placeholder="例如：主账号" autocomplete="off" value=${alias}>`,
        { error: work.error },
      )}</form>`,
    () => html`<button type="button" class="plain" data-vc-close ?disabled=${!!work.now}>取消</button>
      <button class="primary" form="account-alias" aria-busy=${!!work.now || nothing} ?disabled=${!!work.now}>保存</button>`,
  )
  // Selects the present alias, so that typing replaces it at once.
  dialog.querySelector('input')!.select()
}
