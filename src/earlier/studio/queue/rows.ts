// The creations of a project as the queue shows them, whoever keeps them.

export interface CreationQueueRow {
  id: string
  projectId: string
  projectName: string
  title: string
  status: string
  phase: string
  progress: number // percent
  error: string
  localFailure?: { reason: string; suggestion: string }
  mode?: string
  retryBlocked: boolean
  /**
   * Milliseconds since 1970, or NaN when the stored time can't be read; readers have to test it.
   */
  createdAt: number
  output_path: string
  batchName: string
  isBatch: boolean
  index: number
  total: number
  templateName: string
  ratio: string
  resolution: string
}

/**
 * These names are also the keys of the filters, apart from `all`.
 */
export type Group = 'active' | 'success' | 'unfinished'

interface Status {
  name: string
  group: Group
  mark?: 'running' | 'waiting' | 'failed' | 'draft'
  /**
   * Without it the row offers no retry.
   */
  retry?: string // what a retry is called
  cancel?: true
}

const STATUSES: Record<string, Status> = {
  queued: { name: '等待创作', group: 'active', mark: 'draft', cancel: true },
  running: { name: '创作中', group: 'active', mark: 'running', cancel: true },
  canceling: { name: '正在取消', group: 'active', mark: 'draft' },
  success: { name: '已完成', group: 'success' },
  failed: { name: '未完成', group: 'unfinished', mark: 'failed', retry: '重试' },
  interrupted: { name: '已中断', group: 'unfinished', mark: 'failed', retry: '重试' },
  canceled: { name: '已取消', group: 'unfinished', mark: 'draft', retry: '重试' },
  waiting_balance: { name: '等待充值', group: 'active', mark: 'waiting', retry: '继续创作', cancel: true },
}
/**
 * Stands in for any status not in the table, the empty one included; it allows neither retry nor
 * cancel.
 */
const OTHER: Status = { name: '待处理', group: 'unfinished', mark: 'waiting' }

export const statusOf = ({ status }: Pick<CreationQueueRow, 'status'>): Status => STATUSES[status] ?? OTHER

/**
 * A blocked row has no retry, whatever its status would allow.
 */
export const retryOf = (row: CreationQueueRow): string | undefined =>
  row.retryBlocked ? undefined : statusOf(row).retry

/**
 * Covers both sources at once, hence two spellings of the project and of the time.
 */
type Stored = Partial<Omit<CreationQueueRow, 'createdAt'>> & {
  project_id?: string
  created_at?: string
  createdAt?: number
  batchId?: string
}

/** A task store writes when a task was made as a text, and how far it is as a share; the page's own state counts both. */
export function queueRow(stored: object): CreationQueueRow {
  // Taken out by name so that the store's own spellings and the batch id don't pass into the row
  // with the spread below.
  const { project_id, created_at, createdAt, progress = 0, batchId, ...row } = stored as Stored
  // The presence of created_at tells the two scales apart: 0.456 from a store becomes 45.6 and is
  // later rounded to 46.
  const percent = created_at === undefined ? progress : progress * 100
  // Splits at both kinds of slash, so a Windows path gives its file name too; an empty path gives
  // an empty name, and the title falls further back.
  const [name = ''] = (row.output_path ?? '').split(/[\\/]/).slice(-1)
  return {
    ...row,
    id: String(row.id),
    projectId: String(project_id ?? row.projectId ?? ''),
    projectName: row.projectName || '历史工程',
    title: row.title || name || row.batchName || 'AI 视频',
    status: row.status ?? '',
    phase: row.phase ?? '',
    progress: Math.round(Math.min(100, Math.max(0, percent))),
    error: row.error ?? '',
    retryBlocked: row.retryBlocked === true,
    createdAt: createdAt ?? Date.parse(created_at ?? ''),
    output_path: row.output_path ?? '',
    batchName: row.batchName ?? '',
    isBatch: !!batchId,
    index: row.index ?? 1,
    total: row.total ?? 1,
    templateName: row.templateName || '自定义创作',
    ratio: row.ratio ?? '',
    resolution: row.resolution ?? '',
  }
}

/**
 * The tabs follow this order.
 */
export const creationQueueFilters = { all: '全部', active: '进行中', success: '已完成', unfinished: '未完成' }
export type Filter = keyof typeof creationQueueFilters

/**
 * The queue's footer spells out the number 10 in its text, so a change here needs one there.
 */
const PAGE = 10

/**
 * `wanted` may be any whole number and is brought into range. The counts cover every filter, not
 * just the chosen one, while `total` and the pages belong to the chosen one.
 */
export function creationQueueView(all: CreationQueueRow[], filter: Filter, wanted: number) {
  // An unreadable time counts as 0, which puts the row last; NaN would spoil the comparison.
  const time = ({ createdAt }: CreationQueueRow) => (Number.isFinite(createdAt) ? createdAt : 0)
  // toSorted leaves the caller's array alone. Equal times fall back to the id, so rows don't swap
  // places between drawings.
  const rows = all.toSorted((a, b) => time(b) - time(a) || (a.id < b.id ? -1 : 1))
  const of = (filter: Filter) => rows.filter(row => filter === 'all' || statusOf(row).group === filter)
  const shown = of(filter)
  // An empty list still has one page, so page 0 exists.
  const pages = Math.max(1, Math.ceil(shown.length / PAGE))
  // With 3 pages, 99 becomes 2 and a negative number 0.
  const page = Math.min(Math.max(0, wanted), pages - 1)
  return {
    rows: shown.slice(page * PAGE, (page + 1) * PAGE),
    empty: PAGE - shown.slice(page * PAGE, (page + 1) * PAGE).length,
    counts: Object.fromEntries(Object.keys(creationQueueFilters).map(id => [id, of(id as Filter).length])),
    total: shown.length,
    page,
    pages,
  }
}

/** Why a creation stopped, on one line. */
export const creationQueueFailureSummary = ({ localFailure, error, phase }: CreationQueueRow): string =>
  (localFailure?.reason || error || phase || '创作中断，请查看详情').replace(/\s+/g, ' ').trim()
