import type { AccountSnapshot } from '../../shared/account/account.ts'
import type { Project } from './types.ts'

// Remembers for each account which project was open last. Without storage nothing is remembered, and nothing fails.

function key({ loggedIn, server, user }: AccountSnapshot): string | undefined {
  const owner = user?.id ?? user?.username
  return loggedIn && owner ? `kesto.last-project.v1:${encodeURIComponent(`${server ?? ''}|${owner}`)}` : undefined
}

export const kestoProjectMemory = {
  remembered(account: AccountSnapshot): string {
    const entry = key(account)
    try {
      return (entry && localStorage.getItem(entry)) || ''
    } catch {
      return ''
    }
  },

  save(account: AccountSnapshot, projectId: string): void {
    const entry = key(account)
    try {
      if (entry && projectId) localStorage.setItem(entry, projectId)
    } catch {}
  },

  /** The project to show: the open one, else the remembered one, else the first that exists. */
  choose(projects: Project[], current: string, account: AccountSnapshot): string {
    const exists = (wanted: string) => projects.some(({ id }) => id === wanted)
    return [current, kestoProjectMemory.remembered(account)].find(exists) ?? projects[0]?.id ?? ''
  },
}
