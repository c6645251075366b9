import { isDiskFull } from '../../shared/errors/disk-full.ts'
import { localError } from '../../shared/errors/local-errors.ts'

/** An engine that didn't start, in the user's words. Its log is long and names memory and cards also when all is well. */
export function engineError(log: string, code = ''): Error {
  const isMemory = /out of memory|failed to allocate|bad_alloc|ENOMEM|OutOfDeviceMemory/i.test(log)
  const found = isDiskFull(log) ? 'LOCAL_DISK_FULL' : isMemory ? 'LOCAL_GPU_MEMORY' : 'LOCAL_START_FAILED'
  return localError(Object.assign(new Error(log), { code: code.startsWith('LOCAL_') ? code : found })) as Error
}
