import type { LocalSnapshot } from '../../../shared/tasks/routing.ts'

// What a look at this machine means for the user.

export type Standing = 'missing' | 'installing' | 'paused' | 'failed' | 'complete' | 'ready' | 'unsettled' | 'unneeded'

type Known = Pick<LocalSnapshot, 'hardwareState' | 'resources'>

export function standingOf({ hardwareState, resources: { operation, bundle } }: Known): Standing {
  if (hardwareState === 'unsupported') return 'unneeded'
  if (hardwareState !== 'supported') return 'unsettled'
  if (operation) return 'installing'
  if (bundle.enabled) return 'ready'
  if (bundle.status === 'error') return 'failed'
  if (bundle.complete) return 'complete'
  return bundle.status === 'paused' ? 'paused' : 'missing'
}

/** Nothing new can be created until the pack is there. While the machine is being looked at, nobody knows yet. */
export const isRequired = ({ hardwareState, preparationRequired }: LocalSnapshot): boolean =>
  hardwareState === 'supported' && preparationRequired

/** What is said under the login form; nothing on a machine that needs no pack. */
export function loginLine({ hardwareState, resources: { operation, bundle } }: Known): string {
  if (hardwareState === 'checking') return '正在检测创作配置…'
  if (hardwareState !== 'supported') return ''
  if (bundle.enabled) return '创作资源已就绪'
  if (operation) return `正在准备创作资源 ${Math.round(bundle.progress * 100)}%`
  return '创作资源尚未就绪，可先登录，资源准备完成后即可生成'
}
