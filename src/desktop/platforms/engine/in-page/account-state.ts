/** Who is logged in, as far as one document says. */
export interface AccountProbeState {
  loggedIn: boolean
  /** The platform shows its login, and nothing stands in the way of it. */
  loggedOut: boolean
  name: string
  platformUserId?: string
  avatarUrl?: string
  issue?: 'rate_limited' | 'network_error' | 'scan_failed'
  verificationRequired?: true
  /** Its page for creators is there, the account can't be told yet. */
  profilePending?: true
  /** 视频号 asks which of the person's channels to enter. */
  chooseAccount?: true
  loginComplete?: true
  oauthStage?: string
  fansCount?: number
  fansDisplay?: string
}

export const nobody = (): AccountProbeState => ({ loggedIn: false, loggedOut: false, name: '' })
