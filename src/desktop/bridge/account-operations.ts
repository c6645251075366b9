import type { Account } from '../account/account.ts'
import { avatarCapabilities } from '../narration/talk/talk-capabilities.ts'
import { worksSnapshot } from '../works/works-snapshot.ts'
import type { HostOperations } from './host-bridge.ts'
import { leaveSession, usePublishing } from './publishing.ts'
import type { Services } from './services.ts'

export const accountOperations = ({ engine, account, publishing }: Services) =>
  ({
    account: { run: () => account.refresh() },
    'account-login': {
      async run({ username, password, confirm }: { username: string; password: string; confirm?: boolean }) {
        await leaveSession(engine, publishing, '切换账号')
        return account.login(username, password, confirm)
      },
    },
    'account-logout': {
      async run() {
        await leaveSession(engine, publishing, '退出账号')
        return account.logout()
      },
    },
    'account-history': {
      async run({ cursor = '', limit = 10 }: { cursor?: string; limit?: number } = {}) {
        const isPage = Number.isInteger(limit) && limit >= 1 && limit <= 100
        if (typeof cursor !== 'string' || cursor.length > 500 || !isPage) throw new Error('分页参数无效')
        return account.request(`/api/vocaret/history?cursor=${encodeURIComponent(cursor)}&limit=${limit}`)
      },
    },
    'account-nickname': {
      async run(nickname: string) {
        await account.request('/api/auth/profile', { nickname })
        return account.refresh()
      },
    },
    'account-register': { run: (values: object) => account.request('/api/auth/register', values, false) },
    'registration-code': {
      run: (email: string) => account.request('/api/auth/register/email-code', { email }, false),
    },
    'account-forgot': { run: (email: string) => account.request('/api/auth/forgot', { email }, false) },
    'payment-config': { run: () => account.paymentConfig() },
    'payment-create': { run: (order: Parameters<Account['paymentCreate']>[0]) => account.paymentCreate(order) },
    'payment-status': { run: (order: Parameters<Account['paymentStatus']>[0]) => account.paymentStatus(order) },
    'avatar-capabilities': { run: () => avatarCapabilities(account) },

    'account-publishing': {
      run: ({ name, args }: { name: string; args: unknown[] }) =>
        usePublishing(account, publishing, runtime => runtime.call(name, args)),
    },
    'account-publishing-snapshot': {
      run: (project: string) => worksSnapshot(engine, project),
    },
  }) satisfies Partial<HostOperations>
