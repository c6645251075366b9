import './in-page.ts'
import { html } from 'lit-html'
import { startProduct } from '../../src/page/frame/product-start.ts'
import { failureTakers, run } from '../../src/page/frame/run.ts'
import { drawing } from '../../src/page/frame/screens.ts'
import { checkDesktopSession, refresh, startWorkspace } from '../../src/page/frame/workspace.ts'
import { kesto } from '../../src/page/host/adapter.ts'
import { kestoConfirm } from '../../src/page/kit/confirm.ts'
import { shell } from '../../src/page/state/shell-state.ts'
import { vocaretLocal } from '../../src/page/state/store.ts'

// The start and the life of the shell, with two screens that hold nothing.

const parts = {
  checkDesktopSession,
  failureTakers,
  kesto,
  kestoConfirm,
  refresh,
  run,
  shell,
  startProduct,
  vocaretLocal,
}
export type Parts = typeof parts
Object.assign(globalThis, { parts })

drawing.screens = {
  ai: { name: 'AI 创作', view: () => html`<h1>${shell.data.creationQueue.length}</h1>` },
  account: { name: '账号与设置', view: () => html`<h1>${shell.data.account.loggedIn ? '账号' : '登录'}</h1>` },
}
shell.route = 'ai'
startWorkspace()
startProduct()
