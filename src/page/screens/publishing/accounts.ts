import type { LoginStatus, PlatformAccount } from '../../../shared/publishing/account.ts'
import { type PlatformId, platformIds, platformMetadata } from '../../../shared/publishing/platforms.ts'
import { shell } from '../../state/shell-state.ts'
import { sessionListeners } from './scope.ts'

// The accounts on the platforms, and those of them that the next publication goes to.

export const platformName = (platform: string): string => platformMetadata[platform as PlatformId]?.name ?? '平台'

export const platformLoginNames: Record<LoginStatus, string> = {
  logged_in: '已登录',
  not_logged_in: '未登录',
  logging_in: '等待登录',
  checking: '检测中',
  unknown: '待确认',
}

type Named = Pick<PlatformAccount, 'platform'> & Partial<Pick<PlatformAccount, 'alias' | 'platformName' | 'name'>>

/** The user's own name for an account comes first. */
export const accountLabel = ({ alias, platformName: nickname, name, platform }: Named): string =>
  alias || nickname || name || `${platformName(platform)}账号`

export const accountOf = (id: string): PlatformAccount | undefined =>
  shell.data.platformAccounts.find(account => account.id === id)

/** By platform, in the order that platforms have everywhere; those without an account are left out. */
export const byPlatform = <A extends Pick<PlatformAccount, 'platform'>>(accounts: A[]): [PlatformId, A[]][] =>
  platformIds
    .map((id): [PlatformId, A[]] => [id, accounts.filter(({ platform }) => platform === id)])
    .filter(([, own]) => own.length)

let chosen: string[] | undefined

sessionListeners.push(() => (chosen = undefined))

/** Where the next publication goes. An account that was removed is out of the choice. */
export const chosenAccounts = (): PlatformAccount[] => (chosen ?? []).flatMap(id => accountOf(id) ?? [])
export const chosenAccountIds = (): string[] => chosenAccounts().map(({ id }) => id)

export function chooseAccounts(ids: Iterable<string>): void {
  chosen = [...new Set(ids)]
}

/** Until the user has chosen, the accounts of the first work that is opened count as chosen. */
export function beginWith(ids: string[]): void {
  if (!chosen) chooseAccounts(ids)
}
