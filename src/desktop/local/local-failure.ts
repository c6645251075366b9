import { isDiskFull } from '../../shared/errors/disk-full.ts'
import { localError } from '../../shared/errors/local-errors.ts'

/** Marks what an engine is to blame for, and not what it was asked: whether it still starts has to be seen. */
export const byEngine = (error: Error): Error => Object.assign(error, { byEngine: true })

/** An engine that didn't start, in the user's words. Its log is long and names memory and cards also when all is well. */
export function engineError(log: string, code = ''): Error {
  const isMemory = /out of memory|failed to allocate|bad_alloc|ENOMEM|OutOfDeviceMemory/i.test(log)
  const found = isDiskFull(log) ? 'LOCAL_DISK_FULL' : isMemory ? 'LOCAL_GPU_MEMORY' : 'LOCAL_START_FAILED'
  const known = code.startsWith('LOCAL_') ? code : found
  return byEngine(localError(Object.assign(new Error(log), { code: known })) as Error)
}
