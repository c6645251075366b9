// The studio with somebody who answers it: `?mascot`, `?resources` and `?storage` show views that stand by themselves.
import '../../test/page/in-page.ts'
import { mountMascot } from '../../src/earlier/studio/mascot.ts'
import { mountResources } from '../../src/earlier/studio/resources/resource-pack.ts'
import { mountStorage } from '../../src/earlier/studio/storage-panel.ts'
import { mountStudio } from '../../src/earlier/studio/studio.ts'
import { startPage } from '../../src/page/kit/start.ts'
import { takeShortage } from '../../src/page/screens/account/credits/short-of-credits.ts'
import type { HostFailure } from '../../src/shared/contract.ts'
import { poses } from './poses.ts'
import { createStore, type Store } from './store.ts'

declare global {
  /** For tests and the console. */
  var store: Store
  var studio: Awaited<ReturnType<typeof mountStudio>>
}

const place = startPage('岚音工作室')
const GB = 1024 ** 3

const views: Record<string, () => unknown> = {
  async ''() {
    globalThis.store = createStore()
    const takeFailure = (failure: unknown) => takeShortage(failure as HostFailure)
    globalThis.studio = await mountStudio(place, { ...store.services, takeFailure }, 'spring')
  },
  mascot() {
    place.innerHTML = '<label class="field">邮箱<input></label><label class="field">密码<input type="password"></label>'
    const [email, password] = place.querySelectorAll('input')
    mountMascot(place, { email: email!, password: password!, sheet: poses() })
  },
  resources() {
    mountResources(place, createStore().services, async () => {})
  },
  storage() {
    const record = { root: 'D:\\岚音口播', progress: { completed: 40, total: 120 } }
    const usage = { totalBytes: 12.4 * GB, materialBytes: 3 * GB, workBytes: 8.1 * GB, freeBytes: 210 * GB }
    mountStorage(place, {
      read: async () => record,
      open: async () => {},
      choose: async () => 'E:\\视频',
      migrate: root => new Promise(done => setTimeout(() => done({ root }), 3000)),
      usage: async () => usage,
    })
  },
}
place.className = location.search.length > 1 ? 'dialog-body' : 'studio'
views[location.search.slice(1)]?.()
