import type { PlatformAccount } from '../../../shared/publishing/account.ts'
import type { PlatformId } from '../../../shared/publishing/platforms.ts'
import { ACCOUNT_KEPT, keepsAccount } from '../../../shared/publishing/status.ts'
import { kesto } from '../../host/adapter.ts'
import { status } from '../../kit/notice.ts'
import { shell } from '../../state/shell-state.ts'
import { accountLabel, platformName } from './accounts.ts'
import type { PublishingActions } from './actions.ts'
import { askToDo } from './dialogs.ts'
import { showOutcome } from './sync.ts'

/** What can be done with the accounts on the platforms. */
export const accountActions: PublishingActions = {
  async 'platform-add'(platform) {
    await kesto.addPlatformAccount(platform as PlatformId)
    await showOutcome()
    status(`请在${platformName(platform)}窗口扫码登录，成功后账号自动出现在这里`, 'note')
  },
  async 'platform-login'(id) {
    await kesto.loginPlatform(id)
    await showOutcome()
    status('请扫码登录，账号信息保存后自动关闭窗口', 'note')
  },
  async 'platform-check'(id) {
    await kesto.checkPlatformAccount(id)
    await showOutcome()
    status('正在后台检测登录状态', 'note')
  },
  async 'platform-check-all'() {
    const progress = await kesto.checkAllPlatformAccounts()
    shell.data.platformAccountCheck = progress
    await showOutcome()
    const { total, cached } = progress
    status(`已检测／安排检测 ${total} 个账号${cached ? `，${cached} 个账号后台已打开，登录有效` : ''}`, 'done')
  },
  'platform-backend': id => kesto.openPlatformBackend(id),
}

export function removeAccount(account: PlatformAccount): void {
  const { id, platform } = account
  const { deliveries } = shell.data.publishQueue
  if (deliveries.some(delivery => delivery.accountId === id && keepsAccount(delivery))) {
    status(ACCOUNT_KEPT)
    return
  }
  const subject = `${platformName(platform)}账号“${accountLabel(account)}”`
  askToDo('移除这个平台账号？', `${subject}保存的登录信息与平台会话会被清除，发布记录和平台作品保留。`, '取消', [
    {
      name: '移除账号',
      kind: 'danger',
      async run() {
        await kesto.removePlatformAccount(id)
        await showOutcome()
      },
    },
  ])
}
