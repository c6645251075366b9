import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import type { PublishingSnapshot } from '../../shared/publishing/snapshot.ts'
import type { Account } from '../account/account.ts'
import { clean } from '../deletion/local-cleanup.ts'
import { readPageState } from '../library/page-state.ts'
import { preferences as openPreferences } from '../library/preferences.ts'
import { publishers } from '../platforms/publishers.ts'
import type { Engine } from '../tasks/engine.ts'
import type { Dialogs } from '../window/dialogs.ts'
import { libraryItemBusy } from '../works/bin/busy.ts'
import { PublishCovers } from '../works/covers/publish-covers.ts'
import { bindOwner, openStore } from '../works/database/open-store.ts'
import { openProjectStorage } from '../works/folders/open-project-storage.ts'
import { WorkImport } from '../works/import/work-import.ts'
import { probe } from '../works/media.ts'
import { MediaPreviews } from '../works/previews/media-previews.ts'
import { chat } from './copy/chat.ts'
import { CopyWriter } from './copy/copy-writer.ts'
import { watch } from './copy/watch.ts'
import { PublishCredits } from './credits/credits.ts'
import { mediaResponses } from './media.ts'
import { deliveryOperations, publishingOperations } from './operations.ts'
import type { PlatformService } from './platform-service.ts'
import { coverFile } from './records/covers.ts'
import { cancelMany } from './records/outcome.ts'
import { Publishing } from './records/publishing.ts'
import type { Clock, DeliveryRecords, PublishHost } from './run/host.ts'
import { Monitor } from './run/monitor.ts'
import { PublishQueue } from './run/queue.ts'
import { Recovery } from './run/recovery.ts'
import { publishingSnapshot, signedOut } from './snapshot.ts'
import { projectKey, WorkSync } from './work-sync.ts'

export interface PublishingOptions {
  /** Keeps everything of publishing. */
  folder: string
  engine: Engine
  account: Account
  accounts: PlatformService
  dialogs: Dialogs
  clock?: Clock
}

/** The key of a signed-in person's records, or nothing. */
type Owner = () => string | undefined

const clockOfDay: Clock = {
  now: () => performance.now(),
  wait: (time, signal) => sleep(time, undefined, { signal, ref: false }).catch(() => {}),
}

/**
 * Everything of publishing, for as long as the application runs: it serves whoever is signed in. What was damaged on
 * disk is left alone, and nothing is opened then.
 */
export async function openPublishing(options: PublishingOptions) {
  const { folder, engine, account, accounts, dialogs, clock = clockOfDay } = options
  mkdirSync(folder, { recursive: true, mode: 0o700 })
  const owner: Owner = () => accounts.owner()

  const store = openStore(folder)
  bindOwner(store, owner)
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
    ...{ folder, engine, store, storage, publishing, owner },
    isBusy: id => libraryItemBusy(store, 'work', id, use),
    clearSource,
  })
  async function clearSource(id: string): Promise<void> {
    const page = await readPageState(engine)
    if (sources.map.value.works[id]?.owner !== owner() || !page?.works.some(work => work.id === id)) return
    await clean(engine, { kind: 'work', id, frontendState: page })
  }

  const mode = () => preferences.get().mode
  const copy = new CopyWriter(publishing, {
    mode: () => 'cloud',
    chat: question => chat(engine, question),
    watch: question => watch(engine, question),
    captureCover: (id, seconds, aspect) => covers.captureCover(id, seconds, aspect),
    bilibiliLists: () => accounts.bilibiliLists(),
  })
  const services = {
    ...{ account, accounts, publishing, credits, queue, recovery, monitor, covers, copy, store, works, dialogs, mode },
    projectKey: (projectId: string) => projectKey(publishing.owner(), projectId),
    clearSource,
  }
  const operations = publishingOperations(services)
  const needNoWorks = Object.keys(deliveryOperations(services))
  return { operations }
}
