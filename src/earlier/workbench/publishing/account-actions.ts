/*
 * Handles the buttons of the accounts page by changing bench.accounts in place and rendering
 * afterwards. No platform is contacted: connecting sets a flag and checking stamps a time. Paging
 * counts the accounts of the current platform tab alone.
 */
import { html } from 'lit-html'
import type { Actions } from '../actions.ts'
import type { Workbench } from '../bench.ts'
import { button, field, onAction, textOf } from '../kit.ts'
import { ACCOUNTS_PER_PAGE } from '../views/accounts-view.ts'

// What the earlier view of the accounts does.

const turn = (bench: Workbench, by: number) => {
  const count = bench.accounts.filter(({ name }) => name === bench.platformTab).length
  // Index of the last page. Without accounts there is still one page, so it is 0.
  const last = Math.max(1, Math.ceil(count / ACCOUNTS_PER_PAGE)) - 1
  // Held between 0 and last, so turning past either end stays put.
  bench.platformPage = Math.max(0, Math.min(bench.platformPage + by, last))
  bench.render()
}

export const accountActions: Actions<Workbench> = {
  'connect-'(bench, id) {
    const account = bench.accounts.find(account => account.id === id)
    if (account) account.connected = true
    bench.render()
    bench.notify('连接状态已更新')
  },
  'account-help': bench => void bench.dialog('平台账号绑定'),
  'platform-prev': bench => turn(bench, -1),
  'platform-next': bench => turn(bench, 1),
  'platform-check-all'(bench) {
    // All platforms get the time, not just the tab that is open.
    for (const account of bench.accounts) account.checkedAt = Date.now()
    bench.render()
    bench.notify('检测完成')
  },
  'platform-defaults': bench =>
    void bench.dialog(
      '平台发布设置',
      html`<p>复用星鹿的发布默认值交互；正式模块接入后提供逐平台配置。当前未连接真实平台。</p>`,
    ),
  'platform-add'(bench) {
    const { platformTab: name } = bench
    const dialog = bench.dialog(
      '添加账号',
      html`${field({ id: 'platform-alias', label: '账号别名', value: '新账号' })}<p>在${name}分类建立演示记录，不登录真实平台。</p>`,
      button('添加账号', { action: 'platform-create', variant: 'primary' }),
    )
    onAction(dialog, 'platform-create', () => {
      const alias = textOf('#platform-alias', dialog.el).trim()
      // A blank alias leaves the dialog open and adds nothing.
      if (!alias) return bench.notify('请填写别名')
      bench.accounts.push({ id: crypto.randomUUID(), name, alias, connected: false })
      dialog.close()
      bench.render()
    })
  },
}
