// What passes between a publisher and the services of a platform's page: small receipts, never the page's own secrets.

/** Every call but the first says for which delivery and person it is meant; the page refuses others. */
export interface PageSession {
  jobId: string
  uid: string
}

export type ApiReadiness = { ready: true; uid: string } | { ready: false; login?: boolean }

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
