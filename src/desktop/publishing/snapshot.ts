import type { Work } from '../../shared/page-state.ts'
import type { Delivery } from '../../shared/publishing/delivery.ts'
import { fields, offers } from '../../shared/publishing/extra-settings.ts'
import type { NamedTrashRow } from '../../shared/publishing/operations.ts'
import { platformMetadata } from '../../shared/publishing/platforms.ts'
import { kestoMedia } from '../../shared/publishing/publishing-media.ts'
import type { PublishingMark, PublishingRecords, PublishingSnapshot } from '../../shared/publishing/snapshot.ts'
import { isThere } from '../base/files.ts'
import { pageStateStamp, readPageState } from '../library/page-state.ts'
import type { Engine } from '../tasks/engine.ts'
import { listBin } from '../works/bin/recycle-bin.ts'
import { parsed, type WorkConfig } from '../works/database/records.ts'
import type { Store } from '../works/database/store.ts'
import { filesStamp } from '../works/files-stamp.ts'
import type { WorkNameSync } from '../works/names/work-name-sync.ts'
import { outputInfo, visibleWorks } from '../works/visible-works.ts'
import type { PlatformService } from './platform-service.ts'
import type { Publishing } from './records/publishing.ts'
import { projectKey, type SourceMap } from './work-sync.ts'

export interface SnapshotSources {
  engine: Engine
  store: Store
  publishing: Publishing
  accounts: PlatformService
  names: WorkNameSync
  sources: () => SourceMap
}

/** Records of earlier versions, and some messages still, know the application by another name. */
export const withOurName = (text: string): string => text.replaceAll('星鹿', '岚音口播')

const nothing = { drafts: [], deliveries: [] }

export const signedOut = (): PublishingSnapshot => ({
  tasks: [],
  works: [],
  platformAccounts: [],
  platformLogins: [],
  publishing: nothing,
  publishQueue: nothing,
})

/** Everything that the screens of one project read of publishing, or what is new of it. */
export async function publishingSnapshot(
  from: SnapshotSources,
  owner: string,
  projectId: string,
  since?: PublishingMark,
): Promise<PublishingSnapshot> {
  const { store, publishing, accounts, names, sources } = from
  const key = projectKey(owner, projectId)
  const isKnown = store.ownsProject(key)
  const { version, works, trash } = isKnown ? await shownWorks(from, owner, key, projectId) : NO_WORKS
  const records = (list: PublishingRecords) => asPageKnows(list, store, sources().projects)
  const known = accounts.snapshot()
  const all = {
    ...known,
    at: { records: publishing.changes, works: version },
    platformAccounts: known.platformAccounts.map(one => ({
      ...one,
      loginMessage: withOurName(one.loginMessage ?? ''),
    })),
    publishQueue: records(publishing.list(undefined, since?.records)),
    workNameSync: names.public(),
    publishPlatformMetadata: platformMetadata,
    publishDefaultsCatalog: { fields, platforms: offers },
  }
  const bin = { works: trash, assets: [], sounds: [] } satisfies PublishingSnapshot['trash']
  if (!since)
    return { ...all, tasks: works, works, publishing: records(publishing.list(isKnown ? key : '')), trash: bin }
  const news = { works: !version || version !== since.works }
  return {
    ...all,
    news,
    publishing: nothing,
    tasks: [],
    works: news.works ? works : [],
    ...(news.works && { trash: bin }),
  }
}

interface ShownWorks {
  version: number
  works: Work[]
  trash: NamedTrashRow[]
}

const NO_WORKS: ShownWorks = { version: 0, works: [], trash: [] }

/** Of each store what was shown last: it is asked for again and again. */
const lastShown = new WeakMap<Store, ShownWorks & { stamp: string }>()

async function shownWorks(from: SnapshotSources, owner: string, key: string, projectId: string): Promise<ShownWorks> {
  const { engine, store } = from
  const stamp = [owner, key, filesStamp(store), pageStateStamp(engine)].join(' ')
  const last = lastShown.get(store)
  if (last?.stamp === stamp) return last
  const works = await worksOf(from, owner, key, projectId)
  const trash = listBin(store, key).filter(({ kind }) => kind === 'work')
  const shown = { stamp, version: (lastShown.get(store)?.version ?? 0) + 1, works, trash }
  lastShown.set(store, shown)
  return shown
}

/** The finished works, with what the page has saved of them: their creation, their parts, their title. */
async function worksOf({ engine, store }: SnapshotSources, owner: string, key: string, projectId: string) {
  const saved = new Map((await readPageState(engine))?.works.map(work => [work.id, work]))
  return visibleWorks(store, key, owner).map((job): Work => {
    const { id, type, status, config, progress, phase, created_at, finished_at } = job
    const work = saved.get(id)
    const { workName, media, sourceKind } = parsed<WorkConfig>(config) ?? {}
    const cover = work?.artifacts?.cover
    return {
      ...work,
      id,
      type,
      status,
      config,
      progress,
      phase,
      finished_at,
      title: workName || work?.title || '',
      projectId,
      project_id: projectId,
      created_at: Date.parse(created_at),
      output_path: job.output_path!,
      outputBytes: outputInfo(job).outputBytes ?? null,
      ...(media?.duration && { media: { ...media, duration: media.duration } }),
      ...(sourceKind === 'talk' && { sourceKind }),
      url: kestoMedia('output-preview', id),
      poster: cover && isThere(engine.state.files[cover]) ? engine.url(cover) : kestoMedia('output-thumbnail', id),
    }
  })
}

const UNREAD = /^(publishAttempt|publishLease|source|diagnostics|\w+Api(Media|Receipt|Submission|Uid|CreationId))$/

/** By the name of a member: thousands of rows have the same few. */
const isUnread = new Map<string, boolean>()

/** Without what only the next run of a delivery needs. */
function forPage<Row extends object>(row: Row): Row {
  const shown = {} as Row
  for (const key in row) {
    if (!isUnread.has(key)) isUnread.set(key, UNREAD.test(key))
    if (!isUnread.get(key)) shown[key] = row[key]
  }
  return shown
}

/** With the page's own names of its projects, which the store knows by a key for each person. */
function asPageKnows(
  { drafts, deliveries, generations }: PublishingRecords,
  store: Store,
  projects: SourceMap['projects'],
): PublishingRecords {
  const known = new Map<string, string>()
  const projectOf = (workId: string) => {
    if (!known.has(workId)) {
      const [row] = store.rawRows<{ project_id: string }>('SELECT project_id FROM tasks WHERE id = ?', workId)
      known.set(workId, row?.project_id ?? '')
    }
    return known.get(workId)!
  }
  const named = <Row extends { workId: string; projectId?: string; message?: string }>(rows: Row[]): Row[] =>
    rows.map(whole => {
      const row = forPage(whole)
      const key = row.projectId || projectOf(row.workId)
      return { ...row, projectId: projects[key] ?? key, ...(row.message && { message: withOurName(row.message) }) }
    })
  return {
    drafts: named(drafts),
    deliveries: named(deliveries as Delivery[]),
    ...(generations && { generations: named(generations) }),
  }
}
