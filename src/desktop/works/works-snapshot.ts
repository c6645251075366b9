import { stat } from 'node:fs/promises'
import type { StoredState } from '../../shared/page-state.ts'
import { readPageState } from '../library/page-state.ts'
import type { Engine } from '../tasks/engine.ts'

type Library = Pick<Engine, 'root' | 'state' | 'url'> & {
  account?: Pick<NonNullable<Engine['account']>, 'token' | 'user'>
}

/** What the page reads of publishing: the finished works of a project, and nothing of what is not there yet. */
export async function worksSnapshot(library: Library, projectId: string) {
  const works = await finishedWorks(library, projectId)
  const nothing = { drafts: [], deliveries: [] }
  return { tasks: works, works, platformAccounts: [], platformLogins: [], publishing: nothing, publishQueue: nothing }
}

/** The signed-in user's works whose video is there, newest first. */
async function finishedWorks(library: Library, projectId: string) {
  const { account, state, url } = library
  const user = account?.token ? account.user?.id : undefined
  if (!user) return []
  const tasks = new Map(state.tasks.map(task => [task.id, task]))
  const row = async (work: StoredState['works'][number]) => {
    const { id, outputId = '', artifacts } = work
    const { billingOwner = user, media } = tasks.get(id) ?? {}
    const video = state.files[outputId]
    const file = video && billingOwner === user ? await stat(video).catch(() => undefined) : undefined
    if (!file?.isFile() || !file.size) return []
    const cover = artifacts?.cover
    const known = { status: 'success', outputBytes: file.size, url: url(outputId), poster: cover ? url(cover) : '' }
    return [{ ...work, ...(media && { media }), ...known }]
  }
  const saved = (await readPageState(library))?.works ?? []
  const rows = await Promise.all(saved.filter(work => work.projectId === projectId).map(row))
  return rows.flat().sort((one, other) => (other.created_at ?? 0) - (one.created_at ?? 0))
}
