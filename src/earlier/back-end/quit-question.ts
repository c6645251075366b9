import type { Dialogs } from '../../desktop/window/dialogs.ts'
import type { Delivery } from '../../shared/publishing/delivery.ts'
import { platformMetadata } from '../../shared/publishing/platforms.ts'

const NOTICE = '如果退出，在执行中的任务将会失败并不返还积分。未执行的任务暂不扣除积分。'

interface Work {
  deliveries: Delivery[]
  /** Something is being worked on right now, in publishing or elsewhere. */
  isRunning: boolean
}

const isOpen = ({ status }: Delivery) => status !== 'published' && status !== 'canceled'

const hasOpenWork = ({ deliveries, isRunning }: Work): boolean => isRunning || deliveries.some(isOpen)

/** What the user should know before the application ends. */
export function quitQuestion({ deliveries, isRunning }: Work): { title: string; message: string; detail: string } {
  const open = deliveries.filter(isOpen)
  const lines = open.slice(0, 5).map(({ projectName, platform, draft, status }) => {
    const state = status === 'unknown' ? '投稿结果未确认' : '待处理'
    const { name = platform || '发布' } = platformMetadata[platform] ?? {}
    return `${projectName || '工程'} · ${name} · ${draft.title || '未命名作品'}（${state}）`
  })
  if (open.length && !isRunning && open.every(({ status }) => status === 'unknown'))
    return {
      title: '历史投稿结果待核对',
      message: `有 ${open.length} 条历史投稿结果尚未确认，是否退出？`,
      detail: [
        ...lines,
        '',
        '这些记录未在执行上传。退出不会将它们改为失败，也不会自动重发；下次仍可在发布队列核对。',
      ].join('\n'),
    }
  const detail = open.length ? [...lines, '', NOTICE].join('\n') : NOTICE
  return { title: '任务正在执行', message: '有任务正在执行或等待处理，是否要退出？', detail }
}

/** Asks once, however often the application is told to end meanwhile. True when it may. */
export function quitGuard(work: () => Work, ask: Dialogs['ask']): () => Promise<boolean> {
  let isApproved = false
  let asking: Promise<boolean> | undefined
  return async () => {
    if (isApproved || !hasOpenWork(work())) return true
    const { title, message, detail } = quitQuestion(work())
    asking ??= ask({ title, message: `${message}\n\n${detail}`, confirm: '退出软件', cancel: '继续任务' })
      .catch(() => false)
      .finally(() => {
        asking = undefined
      })
    isApproved = await asking
    return isApproved
  }
}
