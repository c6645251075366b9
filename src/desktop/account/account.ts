/** The only way to the account server. */
export interface Account {
  readonly token: string
  readonly revision: number
  readonly user: { id: string } | null
  /** Remembers the session; the returned check fails with the message once the session is another one. */
  guard(message: string): () => void
  request(endpoint: string, body?: unknown, authenticated?: boolean): Promise<unknown>
  refresh(): Promise<unknown>
}
