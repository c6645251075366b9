import { isPaidInPart, wasUseless } from '../../../../shared/tasks/links.ts'
import { taskRule } from '../../../../shared/tasks/status.ts'
import type { TaskView } from '../../../../shared/tasks/task.ts'
import { characterOf, draft } from '../draft.ts'
import { session, speechMatches, spoken } from '../session.ts'
import { liveTasks, owner } from '../state.ts'
import { inputOf, isSegment } from './records.ts'

// The back end knows a request again. What it has of one is paid for, and the next press only fetches it or goes on.

/**
 * The task that takes up a request: an open one, else the last. After an answer of no use it is a new one, and so it is
 * for another result in place of one that is there.
 */
function taker(fits: (task: TaskView) => boolean, isAnother: boolean): TaskView | undefined {
  const same = liveTasks().filter(task => !isSegment(task) && fits(task))
  const open = same.find(task => taskRule(task).reused && !wasUseless(task) && !task.retryTaskId)
  const [last] = same
  if (open || !last || wasUseless(last)) return open
  return isAnother && !isPaidInPart(last) ? undefined : last
}

/** While a charge is open, nothing is paid yet: only the account server's receipt says so. */
const isCharged = ({ billing }: TaskView) => !!billing?.charge

/** The narration that the next press goes on with. */
function knownNarration(): TaskView | undefined {
  const wanted = spoken()
  const budget = draft().quality === 'high' ? 'high-talk-v1' : undefined
  return taker(task => speechMatches(task, wanted) && inputOf(task).segmentBudget === budget, !!session().voiceURL)
}

/** Is the narration that the draft asks for paid for already? */
export function narrationIsPaid(): boolean {
  const task = knownNarration()
  return !!task && (task.status === 'succeeded' || isCharged(task))
}

/** Has its price perhaps left the balance already? Then the balance doesn't tell whether the next press can be paid. */
export const chargeIsOpen = (action: 'voice' | 'main'): boolean =>
  !!(action === 'voice' ? knownNarration() : knownTalk())?.billing?.pending

/** The talking video that the next press goes on with. Of one in high quality that failed, the parts stay. */
function knownTalk(): TaskView<'talk'> | undefined {
  const { main, speechTaskId } = session()
  if (!speechTaskId) return undefined
  const { quality, resolution, aspectRatio } = draft()
  const request = { ...owner(), speechId: speechTaskId, characterId: characterOf(), quality, resolution, aspectRatio }
  const fits = (task: TaskView) => {
    if (task.operation !== 'talk') return false
    const input: object = { quality: 'standard', ...inputOf(task) }
    return Object.entries(request).every(([key, value]) => Reflect.get(input, key) === value)
  }
  const task = taker(fits, !!main && quality !== 'high')
  return main && task?.status === 'succeeded' ? undefined : (task as TaskView<'talk'> | undefined)
}

/** A video in one piece that failed at its service is made, and paid for, anew. */
export function talkIsPaid(): boolean {
  const task = knownTalk()
  return !!task && (task.status === 'succeeded' || (isCharged(task) && !(task.status === 'failed' && task.submitted)))
}

/** Is the timing of this narration's subtitles paid for already? It is paid once, whatever is composed of it. */
export const timingIsPaid = (): boolean =>
  liveTasks().some(
    task =>
      task.operation === 'align' &&
      task.payload.speechId === session().speechTaskId &&
      !isSegment(task) &&
      (task.status === 'succeeded' || isPaidInPart(task)),
  )

/** Has this part of a high-quality video been made? */
export function partIsMade(index: number, fingerprint: string): boolean {
  const task = knownTalk()
  if (!task || task.payload.planFingerprint !== fingerprint) return false
  const parts = task.talkSegments as { status?: string }[] | undefined
  return task.status === 'succeeded' || parts?.[index]?.status === 'succeeded'
}
