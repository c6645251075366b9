import { status } from '../../../kit/notice.ts'

/** For what the user needn't wait for: several can run at once, and each tells of its own failure. */
export const start = (work: Promise<unknown>): void => void work.catch((error: Error) => status(error.message))
