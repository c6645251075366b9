import type { DeletionRequest, DeletionResult } from '../../shared/contract.ts'
import { creationOf } from '../../shared/tasks/links.ts'
import { mergeCleanup } from '../state/merge.ts'
import { vocaretLocal } from '../state/store.ts'
import { sameUser } from './account.ts'
import { host } from './bridge.ts'
import { reread, vocaretLive } from './live.ts'

/** Told when something was removed but the lists could not be read again. */
export const staleListeners: (() => void)[] = []

/**
 * Lets the back end delete something with all that belongs to it. The page may go on meanwhile: what it changed by
 * then stays, what the deletion took is gone.
 */
export async function deleteLocal(
  kind: DeletionRequest['kind'],
  id: string,
  extra: Pick<DeletionRequest, 'projectId' | 'archivePending'> = {},
): Promise<DeletionResult> {
  const stillSame = sameUser()
  const frontendState = vocaretLocal.forDeletion()
  const result = await host.deleteLocal({ kind, id, ...extra, frontendState })
  if (!stillSame()) return result
  vocaretLocal.isSaved(result.frontendState)
  mergeCleanup(vocaretLocal.state, JSON.parse(frontendState), result.frontendState)
  const { resources } = vocaretLive
  const { deletedCreationIds } = vocaretLocal.state
  if (kind === 'material') resources.materials = resources.materials.filter(material => material.id !== id)
  const gone = new Set(deletedCreationIds)
  for (const project of vocaretLocal.state.projects) gone.delete(project.id) // it was emptied once, and lives on
  resources.tasks = resources.tasks.filter(task => !gone.has(creationOf(task.payload)) && task.id !== id)
  vocaretLocal.state.jobs = vocaretLocal.state.jobs.filter(job => !gone.has(creationOf(job)))
  vocaretLocal.persist()
  reread().then(vocaretLive.paintLibrary, () => {
    for (const listener of staleListeners) listener()
  })
  return result
}
