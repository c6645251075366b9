import type { PageObject } from './in-page/page-modules.ts'

// What a platform answers to a post, and not what we make of it, decides whether another may leave the same page.

/** The code of what went wrong in an answer of a platform's services. They say 0, or none, when nothing did. */
export type FailureCode = (answer: PageObject) => unknown

/** It hasn't taken the post, or not before its user has passed a check. Anything else may mean that it is there. */
export function isRefusal(codeIn: FailureCode, { status, body }: { status: number; body: string }): boolean {
  if (status >= 400 && status < 500) return true
  try {
    const code = Number(codeIn(JSON.parse(body)))
    return Number.isFinite(code) && code !== 0
  } catch {
    return false
  }
}
