import { creationTitle } from '../../shared/creation/title.ts'
import type { StoredState } from '../../shared/page-state.ts'
import type { CallContext } from '../../shared/tasks/task.ts'
import type { ChargedRecord } from './scope.ts'

// The names that the user knows a piece of work by; the account's history shows them beside its charge.

const LONGEST = 160

export function callContext({ operation, payload }: ChargedRecord, state: Partial<StoredState>): CallContext {
  const { projectId, creationId, characterId } = payload
  const person = state.people?.find(({ appearances = [] }) =>
    appearances.some(({ id, sourceCharacterId }) => characterId && [sourceCharacterId, id].includes(characterId)),
  )
  const creation = creationId ? state.creatorDrafts?.[creationId] : undefined
  return {
    purpose: operation.slice(0, LONGEST),
    project_id: short(projectId),
    creation_id: short(creationId),
    character_id: short(characterId),
    project_name: short(state.projects?.find(project => project.id === projectId)?.name),
    creation_title: short(creation && creationTitle(creation)),
    character_name: short(person?.name),
  }
}

const short = (text: string | undefined) => text?.slice(0, LONGEST) || undefined
