import type { PageObject } from './in-page/page-modules.ts'
import { isForUser } from './user-words.ts'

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

const LONGEST = 150
const SAYS = /(msg|message)$/i // other fields repeat what the user has written

/** What an answer says to people; nothing when it speaks to programs alone. */
export function wordsIn(body: string): string {
  let words = ''
  try {
    JSON.parse(body, (field, value) => {
      if (!words && SAYS.test(field) && isForUser(value)) words = value.slice(0, LONGEST)
    })
  } catch {} // a gateway's page
  return words
}
