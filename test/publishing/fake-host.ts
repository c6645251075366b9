import { EventEmitter } from 'node:events'
import { setTimeout as sleep } from 'node:timers/promises'
import type { PlatformWindow } from '../../src/desktop/browser/platform-window.ts'
import type { PublishHost } from '../../src/desktop/publishing/run/host.ts'
import type { PlatformAccount } from '../../src/shared/publishing/account.ts'
import type { Delivery } from '../../src/shared/publishing/delivery.ts'
import { aDelivery } from '../platforms/delivery.ts'

// Records, accounts and windows in memory, for tests of how deliveries are run.

export class FakeWindow extends EventEmitter {
  static count = 0
  readonly id = `window-${++FakeWindow.count}`
  url = ''
  closed = false
  shown = false
  posted?: PlatformWindow['posted']
  guard?: PlatformWindow['guard']
  readonly family: PlatformWindow[] = [this as unknown as PlatformWindow]
  /** Stays open whatever is asked. */
  stuck = false
  async navigate(url: string) {
    this.url = url
  }
  call = <R>(_script: string, answer?: unknown, { readOnly = false } = {}): Promise<R> =>
    this.guard!(async () => answer as R, readOnly)
  async setFile() {}
  async point() {}
  async type() {}
  async press() {}
  async picture() {
    return Buffer.from('picture')
  }
  async show() {
    this.shown = true
  }
  async hide() {
    this.shown = false
  }
  async hold() {}
  async sound() {}
  async close() {
    if (this.stuck) throw new Error('stuck')
    if (this.closed) return
    this.closed = true
    this.emit('closed')
  }
}

export function fakeHost(rows: Partial<Delivery>[], publish: PublishHost['publishers']['douyin']) {
  const deliveries = rows.map((row, at) => aDelivery({ id: `${at + 1}`, ...row }))
  const windows: FakeWindow[] = []
  const state = { signedIn: true, loggedIn: true, rateLimited: false, diskFull: false, session: 1 }
  const records: PublishHost['records'] = {
    deliveries: () => (state.signedIn ? deliveries : []),
    delivery(id) {
      const found = records.deliveries().find(one => one.id === id)
      if (!found) throw new Error('发布记录不存在')
      return found
    },
    update(id, values) {
      const delivery = records.delivery(id)
      if (state.diskFull) throw new Error('disk full')
      if (delivery.status === 'canceled' && values.status !== 'canceled') return delivery
      return Object.assign(delivery, values)
    },
    cancel: ids => ids.map(id => records.update(id, { status: 'canceled' })),
    work: () => ({ file: 'video.mp4', width: 1080, height: 1920, config: {} }),
    coverFile: id => id,
    captureCover: async () => 'cover',
    stopAll() {
      if (state.diskFull) throw new Error('disk full')
      for (const one of deliveries)
        if (['queued', 'preparing', 'uploading'].includes(one.status)) one.status = 'interrupted'
        else if (one.status === 'submitting') one.status = 'unknown'
    },
  }
  const accounts: PublishHost['accounts'] = {
    sameSession() {
      const { session } = state
      return () => state.signedIn && state.session === session
    },
    account: id => ({ id, platform: 'douyin', platformUserId: 'uid' }) as PlatformAccount,
    async openWindow(_account, url, { show }) {
      const window = new FakeWindow()
      Object.assign(window, { url, shown: show })
      windows.push(window)
      return window as unknown as PlatformWindow
    },
    addresses: () => ({ login: 'https://login', home: 'https://home', posted: [] }),
    inspect: async () => ({ loggedIn: state.loggedIn, loggedOut: !state.loggedIn, name: '小岚' }),
    choices: () => undefined,
    async refreshChoices() {},
    remember() {},
    loginLost() {},
  }
  const host: PublishHost = {
    records,
    accounts,
    credits: { guard: async () => {} },
    publishers: { douyin: publish },
    site: () => ({ origin: 'https://creator.douyin.com', domain: 'douyin.com', apiEnabled: true }),
    // A thousand times as fast as ours.
    clock: {
      now: () => performance.now() * 1000,
      wait: (time, signal) => sleep(time / 1000, undefined, { signal }).catch(() => {}),
    },
  }
  const statuses = () => deliveries.map(({ status }) => status)
  return { host, deliveries, windows, state, statuses }
}
