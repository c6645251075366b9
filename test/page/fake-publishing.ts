/*
 * Keeps accounts, drafts, deliveries, publish defaults and a recycle bin in one closure and
 * answers publishing calls from them, without timers or network. Operations change that shared
 * state, and `snapshot` reads it back in the shape the page expects. A batch goes through `send`,
 * which stores the draft and adds deliveries; these then stay put until `step` or an operation
 * such as `approvePublish` moves them. The works themselves belong to the caller and are looked up
 * afresh through `worksOf`.
 */
import type { Work } from '../../src/page/state/types.ts'
import type {
  GlobalPublishDefaults,
  LoginStatus,
  PendingPlatformLogin,
  PlatformAccount,
} from '../../src/shared/publishing/account.ts'
import type { Delivery, DeliveryStatus } from '../../src/shared/publishing/delivery.ts'
import type { DraftContent, GeneratedDraft, PublishDraft } from '../../src/shared/publishing/draft.ts'
import { accountDrafts } from '../../src/shared/publishing/issues.ts'
import type { BatchEntry, NamedTrashRow, PublishingHandlers } from '../../src/shared/publishing/operations.ts'
import type { PlatformId } from '../../src/shared/publishing/platforms.ts'
import { kestoMedia } from '../../src/shared/publishing/publishing-media.ts'
import type { PublishingSnapshot } from '../../src/shared/publishing/snapshot.ts'
import { canCancel } from '../../src/shared/publishing/status.ts'
import { aDelivery, aDraft } from '../platforms/delivery.ts'

// Publishing for the stand-in back end: the florist's accounts, the words of her works, and deliveries that go out.

const MINUTE = 60_000

/**
 * `fields` is spread last, so it beats every default, even with an explicit `undefined`: dy-4
 * loses its fan and work counts that way. `checkedAt` lies 90 minutes before the call.
 */
const account = (
  id: string,
  platform: PlatformId,
  name: string,
  loginStatus: LoginStatus = 'logged_in',
  fields: Partial<PlatformAccount> = {},
): PlatformAccount => ({
  id,
  owner: '',
  platform,
  alias: '',
  platformName: name,
  name,
  username: '',
  loginStatus,
  loginMessage: loginStatus === 'logged_in' ? '登录有效' : '登录已失效，请重新登录',
  createdAt: 0,
  updatedAt: 0,
  checkedAt: Date.now() - 90 * MINUTE,
  fansCount: 12_000,
  fansDisplay: '1.2 万',
  worksCount: 36,
  ...fields,
})

/**
 * A function, not a constant, because `savePlatformAccount` and others write into the account
 * objects; each fake needs its own set.
 */
const accounts = () => [
  account('dy-1', 'douyin', '花间小铺', 'logged_in', { alias: '主账号' }),
  account('dy-2', 'douyin', '小满养花', 'not_logged_in'),
  account('dy-3', 'douyin', '山野茶事'),
  account('dy-4', 'douyin', '花间小铺二店', 'unknown', { fansCount: undefined, worksCount: undefined }),
  account('ks-1', 'kuaishou', '小满养花'),
  account('sp-1', 'channels', '小满的花间小铺'),
  account('sp-2', 'channels', '山野茶事', 'not_logged_in'),
  account('xh-1', 'xiaohongshu', '小满的花间小铺'),
  account('bi-1', 'bilibili', '小满养花', 'not_logged_in'),
]

/** What comes after a status while nobody steps in. */
const NEXT: Partial<Record<DeliveryStatus, [DeliveryStatus, string]>> = {
  queued: ['preparing', '正在打开发布页面'],
  preparing: ['uploading', '正在上传视频'],
  uploading: ['submitting', '正在提交'],
  submitting: ['published', '已发布'],
}

/**
 * Every handler is optional here, but those present are still checked against the real signatures.
 */
type Operations = { [Name in keyof PublishingHandlers]?: PublishingHandlers[Name] }

export function fakePublishing(worksOf: () => Work[]) {
  const state = {
    accounts: accounts(),
    drafts: [] as PublishDraft[],
    deliveries: [] as Delivery[],
    covers: [] as string[],
    templates: {} as GlobalPublishDefaults,
    logins: [] as PendingPlatformLogin[],
    bin: [] as NamedTrashRow[],
  }
  // The `!` only quiets the type checker. An unknown id yields undefined, so callers must pass the
  // id of an account still in the list.
  const accountOf = (id: string) => state.accounts.find(known => known.id === id)!
  // Reading has a side effect: the first request for a work stores a draft titled with at most 30
  // characters of the work's title. Later requests return that same draft.
  const draftOf = (workId: string): PublishDraft => {
    const known = state.drafts.find(draft => draft.workId === workId)
    if (known) return known
    const title = worksOf()
      .find(({ id }) => id === workId)
      ?.title.slice(0, 30)
    return keep(workId, aDraft({ title, description: '', accountIds: [] }))
  }
  // Holds one draft per work: the old one is filtered out and the new one goes to the end of a
  // fresh array. `workId` comes after the spread, so it wins over any in `draft`.
  const keep = (workId: string, draft: DraftContent): PublishDraft => {
    const kept = { ...draft, workId, owner: '', updatedAt: Date.now() }
    state.drafts = [...state.drafts.filter(other => other.workId !== workId), kept]
    return kept
  }
  // Throws for an unknown id, so `change` cannot write to a delivery that isn't there.
  const deliveryOf = (id: string) => {
    const found = state.deliveries.find(delivery => delivery.id === id)
    if (!found) throw new Error('发布记录不存在')
    return found
  }
  // Writes into the stored object, so snapshots taken earlier show the new values too. It doesn't
  // check whether the move between statuses makes sense; callers decide that.
  const change = (id: string, fields: Partial<Delivery>) =>
    Object.assign(deliveryOf(id), fields, { updatedAt: Date.now() })
  const cover = () => {
    const id = crypto.randomUUID()
    state.covers.push(id)
    return id
  }
  // The work is looked up before `keep`, so an unknown work leaves no draft behind. Drafts from
  // `accountDrafts` are matched to accounts by index, which relies on both lists having the same
  // order.
  const send = ({ workId, draft }: BatchEntry, reviewBeforePublish: boolean): string[] => {
    const work = worksOf().find(({ id }) => id === workId)
    if (!work) throw new Error('请选择已经导出且仍在本机的作品')
    keep(workId, draft)
    const to = draft.accountIds.map(accountOf)
    return accountDrafts(draft, to).map((own, at) => {
      const { id: accountId, name: accountName, platform } = to[at]!
      const now = Date.now()
      const about = { workId, projectId: work.projectId, accountId, accountName, platform, reviewBeforePublish }
      const delivery = aDelivery({ id: crypto.randomUUID(), ...about, draft: own, createdAt: now, updatedAt: now })
      state.deliveries.push(Object.assign(delivery, { message: '等待发布' }))
      return delivery.id
    })
  }

  const operations: Operations = {
    savePublishDraft: keep,
    generatePublishDraft(workId): GeneratedDraft {
      // The stored draft is only the base. The generated result is returned without being kept, so
      // it needs `savePublishDraft` to last.
      const asked = draftOf(workId)
      const { title } = worksOf().find(({ id }) => id === workId)!
      // The title loses everything but Han characters, ASCII letters, digits and spaces, and is
      // then cut to 20: '春天，花 A-1' becomes '春天花 A1'. The description uses the full title.
      return {
        ...asked,
        title: title.replace(/[^\p{Script=Han}A-Za-z0-9 ]/gu, '').slice(0, 20),
        shortTitle: '一束花多陪你一周',
        description: `${title}。转个方向，把水位降到三分之一，第二天就站起来。我是小满，每周教你养好一束花。`,
        tags: ['养花技巧', '郁金香', '鲜切花'],
        copySchemaVersion: 1,
        fieldOrigins: { title: 'ai', shortTitle: 'ai', description: 'ai', tags: 'ai' },
        coverIds: { portrait: cover(), landscape: cover() },
        generatedAt: Date.now(),
        generationRequestId: crypto.randomUUID(),
      }
    },
    syncWorkName: () => ({ status: 'applied' }),
    retryWorkNameSync: () => ({ status: 'applied' }),
    capturePublishCover: cover,
    importDroppedPublishCover: cover,
    choosePublishCover: cover,
    cropPublishCover: cover,
    discardPublishCover: () => ({ removed: true }),
    revealOutput: () => true,
    previewArchiveLibrary: () => ({ token: 'seen', references: [] }),
    // Only adds bin rows; `snapshot` hides the works by them. Newest comes first, so ids a, b end
    // up as b, a.
    archiveLibrary(project_id, kind, ids) {
      for (const item_id of ids) {
        const name = `${worksOf().find(({ id }) => id === item_id)?.title}.mp4`
        state.bin.unshift({ kind, item_id, project_id, removed_at: new Date().toISOString(), name })
      }
      return ids.length
    },
    libraryTrash: projectId => state.bin.filter(({ project_id }) => project_id === projectId),
    // Dropping the row is enough to bring the work back, since `snapshot` hides by bin rows alone.
    restoreLibrary(_, __, id) {
      state.bin = state.bin.filter(({ item_id }) => item_id !== id)
      return { restoredReferences: 0, skippedReferences: 0 }
    },
    previewPurgeLibrary: () => ({ referenceOnly: false, references: [] }),
    purgeLibrary(_, __, id, confirmed) {
      state.bin = state.bin.filter(({ item_id }) => item_id !== id)
      return { deleted: true, fileRemoved: !confirmed, referenceOnly: !!confirmed }
    },
    // Entries are sent in order, and if one throws, deliveries from the entries before it remain.
    publishBatch: (entries, options) => entries.flatMap(entry => send(entry, !!options?.reviewBeforePublish)),
    cancelPublish(id) {
      change(id, { status: 'canceled', message: '已取消本次发布，未发送发布请求' })
      return true
    },
    resumePublish(id) {
      change(id, { status: 'queued', message: '等待继续发布' })
      return true
    },
    resumePublishes(ids) {
      for (const id of ids) change(id, { status: 'queued', message: '等待继续发布' })
      return ids.length
    },
    // Jumps straight to `submitting` from any status, so the next `step` publishes.
    approvePublish(id) {
      change(id, { status: 'submitting', message: '正在提交' })
      return true
    },
    reconcilePublish: (id, published) =>
      change(
        id,
        published ? { status: 'published', message: '已确认发布' } : { status: 'queued', message: '等待发布' },
      ),
    checkPublish: () => ({ published: false, reason: 'pending' }),
    publishPreview: id => ({ id, available: true, image: kestoMedia('publish-preview', id, Date.now()) }),
    expandPublish: () => true,
    collapsePublish: () => true,
    checkAllPlatformAccounts: () => ({ active: false, total: 9, completed: 9, cached: 0 }),
    checkPlatformAccount: () => true,
    loginPlatform: () => true,
    addPlatformAccount: () => true,
    openPlatformBackend: () => true,
    removePlatformAccount(id) {
      state.accounts = state.accounts.filter(known => known.id !== id)
      return true
    },
    savePlatformAccount: ({ id, alias }) => Object.assign(accountOf(id), { alias }),
    savePlatformPublishDefaults: (id, publishDefaults) => Object.assign(accountOf(id), { publishDefaults }),
    saveGlobalPublishDefaults(platform, settings) {
      // Replaces the platform's settings as a whole and leaves other platforms alone.
      state.templates = { ...state.templates, [platform]: settings }
      return state.templates
    },
    syncGlobalPublishDefaults(ids) {
      // Accounts of one platform share the same settings object afterwards.
      for (const account of ids.map(accountOf)) account.publishDefaults = state.templates[account.platform]
      return { count: ids.length, accounts: state.accounts }
    },
    cancelAllPublishes(projectId) {
      // Unlike `cancelPublish`, this asks `canCancel` first and counts only what passed.
      const own = state.deliveries.filter(delivery => delivery.projectId === projectId && canCancel(delivery))
      for (const { id } of own) change(id, { status: 'canceled' })
      return { canceled: own.length, confirming: 0 }
    },
  }

  return {
    state,
    operations,
    snapshot(projectId: string, all: Work[]): PublishingSnapshot {
      const thrown = new Set(state.bin.map(({ item_id }) => item_id))
      const works = all.filter(({ id }) => !thrown.has(id))
      // Must run before `state.drafts` is read below: `draftOf` may add drafts, and `keep` swaps
      // in a new array.
      const drafts = works.map(({ id }) => draftOf(id))
      const deliveries = state.deliveries.filter(delivery => delivery.projectId === projectId)
      return {
        tasks: works,
        works,
        publishing: { drafts, deliveries, generations: [] },
        publishQueue: { drafts: state.drafts, deliveries: state.deliveries },
        platformAccounts: state.accounts,
        platformLogins: state.logins,
        globalPublishDefaults: state.templates,
      }
    },
    /** Every delivery under way takes its next step. */
    step(): void {
      // Each delivery moves at most once per call, so queued needs four calls to reach published.
      for (const { id, status } of state.deliveries) {
        // Statuses without an entry in `NEXT`, such as published or canceled, give an undefined
        // `next` and stay as they are.
        const [next, message] = NEXT[status] ?? []
        if (next) change(id, { status: next, message })
      }
    },
  }
}
