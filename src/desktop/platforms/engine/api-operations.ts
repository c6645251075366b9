// What passes between a publisher and the services of a platform's page: small receipts, never the page's own secrets.

/** Every call but the first says for which delivery and person it is meant; the page refuses others. */
export interface PageSession {
  jobId: string
  uid: string
}

/** What the page answers when it is asked for its services. Whatever it throws can pass by itself. */
export type ApiReadiness =
  | {
      ready: true
      uid: string
      /** Where no other page needs to be asked whom the account belongs to. */
      name?: string
      /** Goes with every later call. */
      session?: Record<string, string | boolean>
    }
  | {
      ready: false
      /** Nobody is logged in, as far as the page says. */
      login?: boolean
      /** Asking again is useless: another person is there, an earlier post was never checked, the page has changed. */
      refusal?: string
      /** One of the page's own scripts is missing. */
      loadFailed?: boolean
      /** Names the part that the page still lacks. */
      stage?: string
      /** There has to be one. */
      inputCount?: number
    }

/** A file as it was chosen: the page takes no other one. */
export interface ChosenFile {
  name: string
  size: number
  mtime: number // whole milliseconds
}

export interface UploadTaskStatus<Receipt = unknown> {
  phase: 'uploading' | 'complete' | 'error'
  progress: number // percent
  result?: Receipt
  error?: string // a short code
  message?: string // in the platform's words
}

/** A page may write a post for longer than a call may take; then `buildStatus` tells how far it is. */
export interface BuildStatus {
  phase?: 'building' | 'complete' | 'error'
  error?: string
}

/** Whether the page still shows exactly the post that it will send, for which the token stands. */
export type PageReview = { ready: true; token: string } | { ready: false; reason?: string }

/**
 * Why `submit` sent nothing. What it throws says the same, so once the request is on its way it throws nothing more.
 */
export interface RefusedSend {
  sent: false
  message?: string
  reason?: string
}

/** The page's own record of the one request; made before it leaves. */
export interface BridgeSubmission {
  sent: true
  phase: 'waiting' | 'confirming' | 'unknown' | 'published'
  attemptId: string
  code?: number
  message?: string
  error?: string
  [answer: string]: unknown
}
