import { html } from 'lit-html'
import { openRoute } from '../../frame/dispatch.ts'
import { render } from '../../frame/render.ts'
import { run } from '../../frame/run.ts'
import { redraw } from '../../kit/dialog.ts'
import { shell } from '../../state/shell-state.ts'
import { accountBoxes, groupBox, isLoggedIn } from './account-boxes.ts'
import { chooseAccounts, chosenAccountIds } from './accounts.ts'
import { openDialog } from './dialogs.ts'

/** Lets the user say where the next publication goes. Nothing changes until that is confirmed. */
export function choosePublishAccounts(): void {
  const picking = {
    picked: new Set(chosenAccountIds()),
    ready: isLoggedIn,
    changed: () => redraw(dialog),
  }
  const leave = () => {
    dialog.close()
    run(() => openRoute('platforms'))
  }
  const count = () => shell.data.platformAccounts.filter(({ id }) => picking.picked.has(id)).length

  const content = () => {
    const { platformAccounts } = shell.data
    if (!platformAccounts.length)
      return html`<div class="ui-empty"><h2>暂无平台账号</h2><button type="button" @click=${leave}>添加账号</button></div>`
    return html`<div class="line">${groupBox(platformAccounts, '全选已登录账号', picking)}<output class="end">已选 ${count()} 个账号</output></div>
      ${accountBoxes(platformAccounts, picking)}`
  }
  const confirm = () => {
    chooseAccounts(picking.picked)
    dialog.close()
    render()
  }
  const dialog = openDialog(
    '选择发布账号',
    content,
    () => html`<button type="button" class="plain" @click=${leave}>平台账号</button>
      <div class="end"><button type="button" class="plain" data-vc-close>取消</button>
      <button type="button" class="primary" @click=${confirm}>确认选择${count() ? `（${count()}）` : ''}</button></div>`,
    { id: 'publish-account-picker', closeLabel: '关闭账号选择', width: '640px' },
  )
}
