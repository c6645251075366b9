import { isDiskFull } from '../../shared/errors/disk-full.ts'
import type { LocalFailure } from './types.ts'

// What can be wrong with models on this machine, in the user's words.

const troubles = {
  PORT_TAKEN: {
    reason: '创作引擎使用的本机端口被其它程序占用',
    suggestion: '请关闭占用它的程序，或重新启动电脑后重试',
  },
  NO_CARD: { reason: '创作引擎无法使用这台电脑的显卡', suggestion: '请更新 NVIDIA 显卡驱动后重新检查' },
  OUT_OF_MEMORY: { reason: '可用显存或内存不足', suggestion: '请关闭其它占用显卡的程序后重试' },
  DISK_FULL: { reason: '磁盘空间不足', suggestion: '请清理空间后重试' },
  ENGINE_FAILED: { reason: '创作引擎没有启动成功', suggestion: '请在资源包中点击“检查修复”后重试' },
} satisfies Record<string, LocalFailure>

export type Trouble = keyof typeof troubles

/** What an engine's own words mean, if it didn't name the trouble itself. */
export function troubleOf(log: string, code = ''): Trouble {
  if (code in troubles) return code as Trouble
  if (isDiskFull(log)) return 'DISK_FULL'
  return /out of memory|failed to allocate|bad_alloc|ENOMEM|OutOfDeviceMemory/i.test(log)
    ? 'OUT_OF_MEMORY'
    : 'ENGINE_FAILED'
}

export class LocalError extends Error {
  readonly code: string
  readonly localFailure: LocalFailure

  constructor(trouble: Trouble, log?: string) {
    const failure: LocalFailure = troubles[trouble]
    super(`${failure.reason}，${failure.suggestion}`, { cause: log })
    this.code = trouble
    this.localFailure = failure
  }
}
