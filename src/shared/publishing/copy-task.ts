import type { TextResult } from '../creation/writing-request.ts'

/** A question for the words that a finished work is published with. */
export interface PublishCopyInput {
  purpose: 'publish-metadata'
  publishingOperation: string
  messages: { role: string; content: unknown }[]
}

/** What its task keeps. */
export interface PublishCopyRecord {
  textResult?: TextResult
}
