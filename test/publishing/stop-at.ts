import fs from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'
import { type HttpClient, http } from '../../src/desktop/base/http.ts'

/** How a process is stopped: killed before a step, or one request of it is lost; "user" is left alone. */
export type Role = 'killed' | 'lossy' | 'user'

/** Counts steps: a file put in place, a request begun, its answer read, and what else is wrapped in `step`. */
export function stopAt(role: Role, at: number) {
  let left = role === 'user' ? Number.POSITIVE_INFINITY : at
  const pass = (lost: string): void => {
    if (left-- !== 0) return
    if (role === 'killed') process.kill(process.pid, 'SIGKILL')
    throw new Error(lost)
  }
  if (role === 'killed') {
    const { renameSync } = fs
    fs.renameSync = (...args) => {
      pass('')
      renameSync(...args)
    }
    syncBuiltinESMExports()
  }
  async function step<T>(work: () => Promise<T>): Promise<T> {
    pass('lost on the way there')
    const answer = await work()
    pass('lost on the way back')
    return answer
  }
  const request: HttpClient = (...args) => step(() => http(...args))
  return { step, request, used: () => at - left }
}
