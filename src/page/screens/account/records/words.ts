import { paidWork } from '../../../../shared/account/billing.ts'
import type { CallRecord, HistoryEntry } from '../../../../shared/account/history.ts'

// What the account server's records are called, so that the user understands what each credit was for.

const KINDS: Record<string, string> = {
  VOCARET_HOLD: '历史创作扣款',
  VOCARET_RELEASE: '历史任务积分返还',
  TEST_RECHARGE: '模拟充值',
  RECHARGE: '积分到账',
  ADJUSTMENT: '积分调整',
  TASK_DEBIT: '调用扣费',
  TASK_RELEASE: '调用积分返还',
  PUBLISH_HOLD: '发布扣费',
  PUBLISH_SETTLE: '发布结算',
  PUBLISH_RELEASE: '发布积分返还',
  CALL: '调用记录',
}

const kindName = (kind: string): string => KINDS[kind] ?? '积分变动'

interface Status {
  name: string
  mark?: 'running' | 'unknown' | 'failed'
}

const STATUSES: Record<string, Status> = {
  QUEUED: { name: '已提交', mark: 'running' },
  RUNNING: { name: '处理中', mark: 'running' },
  SUCCEEDED: { name: '已完成' },
  SUBMITTING: { name: '制作中', mark: 'running' },
  UNKNOWN: { name: '待确认', mark: 'unknown' },
  FAILED: { name: '未完成', mark: 'failed' },
  CANCELLED: { name: '已取消' },
}

export const statusOf = (call?: CallRecord): Status =>
  call ? (STATUSES[call.status ?? ''] ?? STATUSES.RUNNING!) : { name: '已记录' }

/** Those of earlier versions. */
const CALLS: Record<string, string> = {
  copy: '文案',
  vision: '视频理解',
  select: '智能选片',
  tts: '配音',
  asr: '字幕',
  music: '背景音乐',
}

export const callName = ({ capability, context }: CallRecord): string =>
  context?.purpose === 'character-analysis'
    ? '出镜形象理解'
    : ((capability && (paidWork[capability]?.name ?? CALLS[capability])) ?? '云端创作')

export const entryName = ({ kind, call }: HistoryEntry): string =>
  call ? `${kindName(kind)} · ${callName(call)}` : kindName(kind)

const REQUEST_STATES: Record<string, string> = {
  PREPARED: '待调度',
  SUBMITTED: '已提交',
  RUNNING: '处理中',
  SUCCEEDED: '成功',
  FAILED: '失败',
}

export const requestState = (state?: string) => state && (REQUEST_STATES[state] ?? state)

/** Milliseconds; the server gives seconds, milliseconds or a date in words. */
export function timeOf(at: HistoryEntry['at']): number | undefined {
  if (!at) return undefined
  const isCount = typeof at === 'number' || /^\d{10,13}$/.test(at)
  const time = isCount ? Number(at) * (Number(at) < 1e12 ? 1000 : 1) : Date.parse(String(at))
  return Number.isFinite(time) ? time : undefined
}

export const changeText = (delta?: number): string =>
  Number.isFinite(delta) ? `${delta! > 0 ? '+' : ''}${delta}` : '—'

export const elapsed = (milliseconds?: number): string =>
  Number.isFinite(milliseconds) ? `${(milliseconds! / 1000).toFixed(2)} 秒` : '未采集'
