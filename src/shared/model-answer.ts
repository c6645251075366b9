/** What a language model answers. */
export interface ModelAnswer {
  model?: string
  usage?: unknown
  choices?: { finish_reason?: string; message?: { content?: unknown } }[]
}

declare const answer: unique symbol

/** An answer as it came, also where it is kept. Nothing but `readAnswer` opens it, so that none is taken unproven. */
export interface Unread<Answer> {
  readonly [answer]: Answer
}
