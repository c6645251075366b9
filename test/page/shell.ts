import './in-page.ts'
import { html } from 'lit-html'
import { kesto } from '../../src/page/host/adapter.ts'
import { status } from '../../src/page/kit/notice.ts'
import { startProduct, vocaretDesktopReady } from '../../src/page/shell/product-start.ts'
import { run } from '../../src/page/shell/run.ts'
import { drawing } from '../../src/page/shell/screens.ts'
import { refresh, startWorkspace } from '../../src/page/shell/workspace.ts'
import { shell } from '../../src/page/state/shell-state.ts'
import { vocaretLocal } from '../../src/page/state/store.ts'

Object.assign(globalThis, { kesto, run, refresh, shell, status, vocaretLocal, startProduct })
drawing.screens = {
  ai: { name: 'AI 创作', view: () => html`<h1>${shell.data.creationQueue.length}</h1>` },
  account: { name: '账号与设置', view: () => html`<h1>${shell.data.account.loggedIn ? '账号' : '登录'}</h1>` },
}
shell.route = 'ai'
startWorkspace()
startProduct()
void vocaretDesktopReady
