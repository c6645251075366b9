import { avatarCapabilities } from '../narration/talk/talk-capabilities.ts'
import type { HostOperations } from './host-bridge.ts'
import { leaveSession, usePublishing } from './publishing.ts'
import type { Services } from './services.ts'

export const accountOperations = ({ engine, account, publishing, background }: Services) =>
  ({
    account: { run: () => account.refresh() },
    knownAccount: { run: async () => account.public() },
    accountLogin: {
      async run({ username, password, confirm }) {
        await leaveSession(engine, publishing, '切换账号', account.isOfLast(username))
        const snapshot = await account.login(username, password, confirm)
        background.takeUp()
        return snapshot
      },
    },
    accountLogout: {
      async run() {
        await leaveSession(engine, publishing, '退出账号')
        return account.logout()
      },
    },
    accountHistory: {
      async run({ cursor = '', limit = 10 } = {}) {
        const isPage = Number.isInteger(limit) && limit >= 1 && limit <= 100
        if (typeof cursor !== 'string' || cursor.length > 500 || !isPage) throw new Error('分页参数无效')
        return account.request(`/api/vocaret/history?cursor=${encodeURIComponent(cursor)}&limit=${limit}`)
      },
    },
    accountNickname: {
      async run(nickname) {
        await account.request('/api/auth/profile', { nickname })
        return account.refresh()
      },
    },
    accountRegister: { run: values => account.request('/api/auth/register', values, false) },
    registrationCode: { run: email => account.request('/api/auth/register/email-code', { email }, false) },
    accountForgot: { run: email => account.request('/api/auth/forgot', { email }, false) },
    paymentConfig: { run: () => account.paymentConfig() },
    paymentCreate: { run: order => account.paymentCreate(order) },
    paymentStatus: { run: order => account.paymentStatus(order) },
    avatarCapabilities: { run: () => avatarCapabilities(account) },

    publishingCall: {
      run: (name, args) => usePublishing(account, publishing, runtime => runtime.call(name, args)),
    },
    publishingSnapshot: {
      run: (projectId, since) => usePublishing(account, publishing, runtime => runtime.snapshot(projectId, since)),
    },
  }) satisfies Partial<HostOperations>
