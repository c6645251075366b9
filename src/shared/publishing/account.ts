import type { PlatformId } from './platforms.ts'

// A creator account of the user on one of the platforms.

export type LoginStatus = 'not_logged_in' | 'logging_in' | 'checking' | 'logged_in' | 'unknown'

/** Settings that every publication through an account starts from. */
export type AccountPublishDefaults = Record<string, unknown>
export type GlobalPublishDefaults = Partial<Record<PlatformId, AccountPublishDefaults>>

/** An account as the page sees it; password and avatar source stay in the back end. */
export interface PlatformAccount {
  id: string
  owner: string
  platform: PlatformId
  alias: string
  platformName: string
  name: string
  username: string
  hasPassword?: boolean
  loginStatus: LoginStatus
  previousLoginStatus?: LoginStatus
  pending?: boolean
  loginSessionRevision?: number
  createdAt: number
  updatedAt: number
  checkedAt?: number
  lastCheckAttemptAt?: number
  lastLoginOpenedAt?: number
  loginMessage: string
  platformUserId?: string
  fansCount?: number
  fansDisplay?: string
  fansUpdatedAt?: number
  worksCount?: number
  worksDisplay?: string
  worksUpdatedAt?: number
  avatarVersion?: string
  publishDefaults?: AccountPublishDefaults
}

export interface PendingPlatformLogin {
  id: string
  platform: PlatformId
  status: LoginStatus
  message: string
}

/** How far the check of all accounts has come. */
export interface AccountCheckProgress {
  active: boolean
  total: number
  completed: number
  queued?: number
  [field: string]: unknown
}

/** What 哔哩哔哩 offers an account. */
export interface BilibiliCatalog {
  partitions: BilibiliChoice[]
  statements: BilibiliChoice[]
  /** Those that the platform has told. */
  permissions?: Partial<Record<BilibiliPermission, boolean>>
}

export interface BilibiliChoice {
  id: string | number
  name: string
  parentName?: string
}

export type BilibiliPermission =
  'privateVisibility' | 'allowComment' | 'allowDanmaku' | 'selectedComments' | 'dolby' | 'hiRes'
