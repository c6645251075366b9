import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import type { PublishingOperation } from '../../shared/publishing/operations.ts'
import type { PublishingMark, PublishingSnapshot } from '../../shared/publishing/snapshot.ts'
import type { Account } from '../account/account.ts'
import { clean } from '../deletion/local-cleanup.ts'
import { readPageState } from '../library/page-state.ts'
import { openPreferences } from '../library/preferences.ts'
import type { Publishers } from '../platforms/engine/publish-run.ts'
import type { Engine } from '../tasks/engine.ts'
import type { Dialogs } from '../window/dialogs.ts'
import { libraryItemBusy } from '../works/bin/busy.ts'
import { PublishCovers } from '../works/covers/publish-covers.ts'
import { bindOwner, openStore } from '../works/database/open-store.ts'
import { openProjectStorage } from '../works/folders/open-project-storage.ts'
import { WorkImport } from '../works/import/work-import.ts'
import { probe } from '../works/media.ts'
import { WorkNameSync } from '../works/names/work-name-sync.ts'
import { MediaPreviews } from '../works/previews/media-previews.ts'
import { chat } from './copy/chat.ts'
import { CopyWriter } from './copy/copy-writer.ts'
import { watch } from './copy/watch.ts'
import { PublishCredits } from './credits/credits.ts'
import { mediaResponses } from './media.ts'
import { nameRecords } from './name-records.ts'
import { deliveryOperations, publishingOperations } from './operations.ts'
import type { PlatformService } from './platform-service.ts'
import { coverRecords, deliveryRecords } from './record-views.ts'
import { coverFile } from './records/covers.ts'
import { Publishing } from './records/publishing.ts'
import type { Clock, PublishHost } from './run/host.ts'
import { Monitor } from './run/monitor.ts'
import { PublishQueue } from './run/queue.ts'
import { Recovery } from './run/recovery.ts'
import { Serving } from './serving.ts'
import { publishingSnapshot, signedOut, withOurName } from './snapshot.ts'
import { projectKey, WorkSync } from './work-sync.ts'

export interface PublishingOptions {
  /** Keeps everything of publishing. */
  folder: string
  engine: Engine
  account: Account
  accounts: PlatformService
  dialogs: Dialogs
  publishers: Publishers
  clock?: Clock
}

/** A clock so many times as fast as the one on the wall. */
export const clockAt = (pace: number): Clock => ({
  now: () => performance.now() * pace,
  wait: (time, signal) => sleep(time / pace, undefined, { signal, ref: false }).catch(() => {}),
})

/**
 * Everything of publishing, for as long as the application runs: it serves whoever is signed in. What was damaged on
 * disk is left alone, and nothing is opened then.
 */
export async function openPublishing(options: PublishingOptions) {
  const { folder, engine, account, accounts, dialogs, publishers, clock = clockAt(1) } = options
  mkdirSync(folder, { recursive: true, mode: 0o700 })
  const owner = () => accounts.owner()

  const store = openStore(folder)
  bindOwner(store, owner)
  store.onReplaced = kept => {
    const message = `本机的作品记录继续使用；云盘或其他程序放在原处的那一份保留在 ${kept}`
    dialogs.showError('作品记录曾被替换', message).catch(() => {})
  }
  const preferences = openPreferences(folder)
  const publishing = new Publishing(join(folder, 'publishing'), { works: store, owner, account: accounts.account })
  const busy = (): boolean => queue.active.size > 0 || works.active.size > 0
  const defaultRoot = join(folder, 'Projects')
  const storage = openProjectStorage({ store, preferences, directory: folder, defaultRoot, busy })
  const works = new WorkImport({ store, storage, owner, probe })
  const credits = new PublishCredits(publishing, account)
  const covers = new PublishCovers(coverRecords(publishing, account))

  const records = deliveryRecords(publishing, covers)
  const host: PublishHost = { records, accounts, credits, publishers, clock, site: accounts.site }
  const queue = new PublishQueue(host, () => recovery.schedule())
  const recovery = new Recovery(host, queue)
  const monitor = new Monitor(host, queue)

  const use = { deliveries: () => publishing.deliveries(), publishing: queue.active }
  const sources = new WorkSync({
    folder,
    engine,
    store,
    storage,
    publishing,
    owner,
    isBusy: id => libraryItemBusy(store, 'work', id, use),
    clearSource,
  })
  async function clearSource(id: string): Promise<void> {
    const page = await readPageState(engine)
    if (sources.map.value.works[id]?.owner !== owner() || !page?.works.some(work => work.id === id)) return
    await clean(engine, { kind: 'work', id })
  }

  const mode = () => preferences.get().mode
  const copy = new CopyWriter(publishing, {
    mode: () => 'cloud',
    chat: question => chat(engine, question),
    watch: question => watch(engine, question),
    captureCover: (id, seconds, aspect) => covers.captureCover(id, seconds, aspect),
    bilibiliLists: () => accounts.bilibiliLists(),
  })
  const names = new WorkNameSync(folder, {
    store,
    storage,
    records: nameRecords(publishing, account, id => copy.isWriting(id)),
  })
  const services = {
    account,
    accounts,
    publishing,
    credits,
    queue,
    recovery,
    monitor,
    covers,
    copy,
    names,
    store,
    storage,
    works,
    dialogs,
    mode,
    projectKey: (projectId: string) => projectKey(publishing.owner(), projectId),
    clearSource,
  }
  const operations: Record<string, (...args: never[]) => unknown> = publishingOperations(services)
  const ofDeliveries = deliveryOperations(services)
  const previews = new MediaPreviews({ directory: join(folder, 'previews') })

  const serving = new Serving({ publishing, accounts, names, credits, queue, recovery })

  let refreshing: Promise<unknown> | undefined
  const refresh = () => {
    refreshing ??= account.refresh().finally(() => {
      refreshing = undefined
    })
    return refreshing
  }

  const isOrphaned = store.isNew && storage.records.value.owned.some(({ kind }) => kind === 'work')
  const lost = { title: '作品记录丢失，已重新建立', message: `视频文件仍保留在 ${storage.root}` }
  const unmoved = storage.problems.map(({ message }) => ({ title: '工程文件夹未能移动，已留在原处', message }))

  return {
    publisher: { active: queue.active },
    /** What the user should know of their files. */
    notices: [...(isOrphaned ? [lost] : []), ...unmoved],

    /** Runs an operation by its name, for the account that asked. */
    async call(name: PublishingOperation, args: unknown[]): Promise<unknown> {
      if (!Object.hasOwn(operations, name) || !Array.isArray(args)) throw new Error('发布操作无效')
      const assertSame = account.guard('账号已变化，请在当前账号重新操作')
      await refresh()
      assertSame()
      const whose = owner()
      if (whose) await serving.serve(whose)
      if (!Object.hasOwn(ofDeliveries, name)) await sources.sync()
      assertSame()
      try {
        return await operations[name]!(...(args as never[]))
      } catch (error) {
        if (error instanceof Error) error.message = withOurName(error.message)
        throw error
      }
    },

    async snapshot(projectId: string, since?: PublishingMark): Promise<PublishingSnapshot> {
      const whose = owner()
      if (!whose) return signedOut()
      await sources.sync()
      await serving.serve(whose)
      if (owner() !== whose) return signedOut()
      const from = { engine, store, publishing, accounts, names, sources: () => sources.map.value }
      return publishingSnapshot(from, whose, projectId, since)
    },

    mediaResponse: mediaResponses(
      {
        picture: id => monitor.picture(id),
        cover: id => coverFile(publishing, id),
        avatar: id => accounts.avatar(id),
        work: id => publishing.work(id).file,
        preview: (id, signal) => previews.file(publishing.work(id).stamp, { signal }),
        thumbnail: (id, signal) => previews.thumbnail(publishing.work(id).stamp, { signal }),
      },
      () => (account.token ? accounts.sameSession() : undefined),
    ),

    /** Ends the session's windows and work. */
    stop: () => serving.stop(),

    /** The same for good: the documents hold everything then. */
    async close() {
      try {
        await serving.stop()
      } finally {
        publishing.close()
        credits.close()
      }
    },
  }
}
