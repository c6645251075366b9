import { diagnostic } from '../../../shared/errors/error-texts.ts'
import type { Diagnostics } from '../../../shared/publishing/delivery.ts'

// What remains of a run that stopped. Platforms change their pages without a word, and whoever has to follow reads here
// what ours asked such a page last and what came back, also where the run itself could do without an answer.

const MOST_CAUSES = 4
const LONGEST_ERROR = 300
/** A page repeats what the user has written. */
const LONGEST_TEXT = 60
/** Of all answers together. */
const ROOM = 2000

interface Failure {
  code?: unknown
  name?: unknown
  cause?: unknown
}

export class Trail {
  /** By question; the one that was asked last comes last. */
  readonly #heard = new Map<string, unknown>()
  #step = ''

  /** Notes what comes of a question. Those that change the page are the steps that a run takes. */
  ask<Answer>(question: string, answer: Promise<Answer>, { changes = false } = {}): Promise<Answer> {
    if (changes) this.#step = question
    const note = (heard: unknown) => {
      this.#heard.delete(question)
      this.#heard.set(question, heard)
    }
    answer.then(note, note)
    return answer
  }

  /** For the delivery to keep, if there is anything. `window` holds its page, and how the platform has refused its post. */
  told(failure?: unknown, { url = '', refusal = '' } = {}): Diagnostics | undefined {
    if (!failure && !this.#heard.size) return
    const page: string[] = []
    let room = ROOM
    for (const [question, heard] of [...this.#heard].reverse()) {
      const line = `${question}: ${inShort(heard)}`.slice(0, room)
      if (line) page.unshift(line)
      room -= line.length
    }
    if (refusal) page.push(`refusal: ${diagnostic(refusal).slice(0, LONGEST_ERROR)}`)
    const path = URL.canParse(url) ? new URL(url).pathname : ''
    return { at: Date.now(), step: this.#step, errors: errorsOf(failure), path: diagnostic(path), page }
  }
}

function inShort(heard: unknown): string {
  if (heard instanceof Error) return errorsOf(heard).join(' ← ')
  // Whole, a secret can be told: it is cut afterwards.
  const short = (_: string, value: unknown) =>
    typeof value === 'string' ? diagnostic(value).slice(0, LONGEST_TEXT) : value
  return diagnostic(JSON.stringify(heard, short))
}

/** A failure, and what was behind it. */
function errorsOf(failure: unknown): string[] {
  const errors: string[] = []
  for (let cause = failure; cause && errors.length < MOST_CAUSES; cause = (cause as Failure).cause) {
    const { code, name } = cause as Failure
    const kind = code ?? (name === 'Error' ? undefined : name)
    errors.push(`${kind === undefined ? '' : `${kind}: `}${diagnostic(cause)}`.slice(0, LONGEST_ERROR))
  }
  return errors
}
