import { html, nothing } from 'lit-html'
import type { TaskView } from '../../../shared/tasks/task.ts'
import { draft } from './draft.ts'
import { inputOf, isWrittenAnyway, ownerOf } from './making/records.ts'
import { hasStopped } from './making/recovery.ts'
import { session, speechMatches, spoken } from './session.ts'
import { creator, liveTasks, messageOf } from './state.ts'

/** Nobody knows whether it reached the service, and nobody has repeated it. */
const isBlocked = (task: TaskView) => task.status === 'unknown' && !task.remoteId && !task.retryTaskId

/** The text or narration of this creation that waits for the user's decision. */
function blockedMessage(): string {
  const { writer, direction } = draft()
  const wanted = spoken()
  const speech = liveTasks().find(task => speechMatches(task, wanted))
  const write = liveTasks().find(task => {
    const input = inputOf(task)
    return (
      task.operation === 'write' &&
      ownerOf(task) === creator.creationId &&
      input.direction === (writer?.direction ?? direction) &&
      (input.templateId ?? 'free') === (writer?.templateId ?? 'free')
    )
  })
  return messageOf([speech, write].find(task => task && isBlocked(task) && !isWrittenAnyway(task, draft())))
}

/** What went wrong on the page itself; videos carry their own failures. */
export function errorMarkup() {
  const { highTalkPlanError, error, errorTarget } = session()
  const own = errorTarget === 'main' || errorTarget === 'final' ? '' : error
  const text = (draft().quality === 'high' && highTalkPlanError) || own || blockedMessage()
  return text
    ? html`<p class="error line" role="alert">${text}${
        hasStopped() ? html`<button type="button" class="link" data-creator="recover-tasks">查看详情</button>` : nothing
      }</p>`
    : nothing
}
