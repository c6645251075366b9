/*
 * Maps each request of the page to the service that carries it out, in five groups merged into one
 * object of handlers. The handlers keep no state of their own; they translate project ids, check
 * preconditions and pass the call on. Deliveries and the queue's active set are consulted before
 * an account is removed or library items are archived. Where a dialog or a network call lies
 * between check and action, the check is made again.
 */
import type { PublishingHandlers } from '../../shared/publishing/operations.ts'
import { ACCOUNT_KEPT, keepsAccount } from '../../shared/publishing/status.ts'
import type { Account } from '../account/account.ts'
import type { Dialogs } from '../window/dialogs.ts'
import { showInFolder } from '../window/open-outside.ts'
import { libraryItemBusy } from '../works/bin/busy.ts'
import { previewPurge, purgeLibrary } from '../works/bin/purge.ts'
import { archiveItems, listBin, previewArchive, restoreItem } from '../works/bin/recycle-bin.ts'
import type { PublishCovers } from '../works/covers/publish-covers.ts'
import type { Store } from '../works/database/store.ts'
import type { ProjectStorage } from '../works/folders/project-storage.ts'
import { videoExtensions, type WorkImport } from '../works/import/work-import.ts'
import type { AdoptedTitle, WorkNameSync } from '../works/names/work-name-sync.ts'
import type { CopyWriter } from './copy/copy-writer.ts'
import type { PublishCredits } from './credits/credits.ts'
import { importAdmission } from './import-admission.ts'
import type { PlatformService } from './platform-service.ts'
import type { Publishing } from './records/publishing.ts'
import { saveDraft } from './records/save-draft.ts'
import { approve, type Deliveries, resume, resumeAll, settle } from './run/continue.ts'
import type { Monitor } from './run/monitor.ts'

export interface PublishingServices extends Deliveries {
  account: Account
  accounts: PlatformService
  publishing: Publishing
  credits: PublishCredits
  monitor: Monitor
  covers: PublishCovers
  copy: CopyWriter
  names: WorkNameSync
  store: Store
  storage: ProjectStorage
  works: WorkImport
  dialogs: Dialogs
  /**
   * A function, because the mode can change while an import is under way.
   */
  mode(): 'cloud' | 'local'
  /** The works store's own name of a page project. */
  projectKey(projectId: string): string
  clearSource(workId: string): Promise<unknown>
}

/** What only concerns deliveries that are there: nothing has to be looked up in the page's works for it. */
export const deliveryOperations = ({ publishing, queue, recovery, monitor, ...services }: PublishingServices) =>
  ({
    // The queue takes lists, so a single delivery goes in as a list of one.
    async cancelPublish(id) {
      await queue.cancel([id])
      return true as const
    },
    // Page project ids mean nothing to the monitor, so the store's key is looked up first.
    cancelAllPublishes: projectId => monitor.cancelAll(services.projectKey(projectId)),
    publishPreview: id => monitor.preview(id),
    expandPublish: id => monitor.expand(id),
    collapsePublish: id => monitor.collapse(id),
    togglePublishSound: id => monitor.toggleSound(id),
    approvePublish: (id, approval) => approve({ publishing, queue, recovery, ...services }, id, approval),
    resumePublish: id => resume({ publishing, queue, recovery, ...services }, id),
    resumePublishes: ids => resumeAll({ publishing, queue, recovery, ...services }, ids),
    reconcilePublish: (id, published) => settle({ publishing, queue, recovery, ...services }, id, published),
    checkPublish: id => recovery.check(id),
  }) satisfies Partial<PublishingHandlers>

const accountOperations = ({ accounts, publishing, queue }: PublishingServices) =>
  ({
    ...accounts.operations,
    // Written after the spread, so this version wins over an operation of the same name.
    async removePlatformAccount(id) {
      accounts.account(id)
      const open = publishing.deliveries().filter(delivery => delivery.accountId === id)
      // Either reason is enough: the delivery's recorded state still needs the account, or the
      // queue is working on it right now. One such delivery blocks the removal.
      if (open.some(delivery => keepsAccount(delivery) || queue.active.has(delivery.id))) throw new Error(ACCOUNT_KEPT)
      await accounts.remove(id)
      return true as const
    },
  }) satisfies Partial<PublishingHandlers>

const workOperations = ({
  publishing,
  dialogs,
  covers,
  copy,
  names,
  store,
  works,
  account,
  ...services
}: PublishingServices) =>
  ({
    async importWorks(projectId) {
      const project = services.projectKey(projectId)
      // Checked before the dialog, so nobody picks files for a project that cannot take them.
      store.assertProject(project)
      // Applies in local mode too, where the admission test itself asks for neither token nor
      // balance.
      if (!account.token) throw new Error('请先登录岚音口播账号')
      // Fixes the account and mode of this import; made any later, it would accept whoever had
      // signed in meanwhile.
      const admit = importAdmission(account, services.mode)
      // Asked first so that a refusal comes before the user has chosen anything.
      await admit()
      // The dialog wants extensions without their dot: ".mp4" becomes "mp4".
      const extensions = videoExtensions.map(extension => extension.slice(1))
      const files = await dialogs.openFiles({ title: '导入自己的成片', extensions, several: true })
      if (!files.length) return null
      // The dialog may have stayed open for long, during which the account, the mode or the
      // balance can change.
      await admit()
      // The import gets the same test, still bound to the account from the start, to ask again as
      // it goes.
      return works.import(project, files, { admit })
    },
    revealOutput(id) {
      showInFolder(publishing.work(id).file)
      return true
    },
    savePublishDraft: (id, draft) => saveDraft(publishing, id, draft),
    generatePublishDraft: (id, requestId, options) => copy.generateDraft(id, requestId, options),
    // The cast only satisfies the types; nothing is checked here.
    syncWorkName: (id, adopted) => names.sync(id, adopted as AdoptedTitle),
    retryWorkNameSync: id => names.retry(id),
    async choosePublishCover(id, aspect = 'original') {
      // Taken before the dialog opens, so that `assertSame` compares with whoever asked for the
      // cover.
      const assertSame = account.guard('账号已变化，请重新选择封面')
      // Called for its failure alone, before the user is bothered with a dialog.
      publishing.work(id)
      const extensions = ['jpg', 'jpeg', 'png', 'webp']
      const [file] = await dialogs.openFiles({ title: '选择发布封面', extensions })
      // Closing the dialog without a choice is no error: null tells the page that nothing changed.
      if (!file) return null
      assertSame()
      return covers.importCover(id, file, aspect)
    },
    capturePublishCover: (id, seconds, aspect) => covers.captureCover(id, seconds, aspect),
    importDroppedPublishCover: (id, { bytes }) => covers.importBytes(id, bytes),
    cropPublishCover: (id, coverId, aspect, area) => covers.cropCover(id, coverId, aspect, area),
    discardPublishCover: (id, coverId) => covers.discardCover(id, coverId),
  }) satisfies Partial<PublishingHandlers>

const sendOperations = ({ credits, queue }: PublishingServices) => {
  async function publishBatch(...[entries, options = {}]: Parameters<PublishingHandlers['publishBatch']>) {
    // Deliveries are enqueued by way of the credits, and the queue is opened only afterwards. If
    // enqueueing fails, the queue is not opened by this call.
    const deliveries = await credits.enqueueBatch(entries, options)
    queue.open()
    return deliveries.map(({ id }) => id)
  }
  return {
    publishBatch,
    // One work is a batch of one, so the answer is still a list of ids.
    publishWork: (workId, draft, options) => publishBatch([{ workId, draft }], options),
  } satisfies Partial<PublishingHandlers>
}

const libraryOperations = ({ store, storage, publishing, queue, projectKey, clearSource }: PublishingServices) => {
  // Deliveries are read anew at each check. `queue.active` is taken once, so later changes are
  // seen only if the queue makes them in that same collection.
  const use = { deliveries: () => publishing.deliveries(), publishing: queue.active }
  const busy = (kind: 'asset' | 'work', id: string) => libraryItemBusy(store, kind, id, use)
  // One busy item refuses the whole selection, before any of it is touched.
  const assertFree = (kind: 'asset' | 'work', ids: string[]) => {
    if (ids.some(id => busy(kind, id))) throw new Error('请先处理此作品的发布任务')
  }
  return {
    previewArchiveLibrary(projectId, kind, ids) {
      assertFree(kind, ids)
      return previewArchive(store, projectKey(projectId), kind, ids)
    },
    // Checked again although the preview did so: a delivery may have started between the two
    // calls.
    archiveLibrary(projectId, kind, ids, token) {
      assertFree(kind, ids)
      return archiveItems(store, projectKey(projectId), kind, ids, token)
    },
    libraryTrash(projectId) {
      const project = projectKey(projectId)
      // Listing the bin verifies the project here, before anything is read from it.
      store.assertProject(project)
      return listBin(store, project)
    },
    restoreLibrary: (projectId, kind, id) => restoreItem(store, projectKey(projectId), kind, id),
    // Purging gets `busy` handed over instead of being stopped by `assertFree`, so the bin's own
    // code decides what a busy item means.
    previewPurgeLibrary: (projectId, kind, id) =>
      previewPurge({ store, project: projectKey(projectId), kind, id, busy }),
    async purgeLibrary(projectId, kind, id, confirmed) {
      const request = { store, project: projectKey(projectId), kind, id, busy, root: storage.root }
      // Only a literal true counts as confirmation; a missing or merely truthy value does not.
      const result = purgeLibrary({ ...request, confirmReferenceOnly: confirmed === true })
      // Assets skip this step. For a work it comes after the purge, so a purge that throws leaves
      // the source alone, and the page gets its result only once the clearing is done.
      if (kind === 'work') await clearSource(id)
      return result
    },
  } satisfies Partial<PublishingHandlers>
}

/** Everything that the page can ask of publishing. */
export const publishingOperations = (services: PublishingServices) =>
  ({
    ...deliveryOperations(services),
    ...accountOperations(services),
    ...workOperations(services),
    ...sendOperations(services),
    ...libraryOperations(services),
  }) satisfies PublishingHandlers
