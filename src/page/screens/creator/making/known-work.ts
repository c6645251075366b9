import { wasUseless } from '../../../../shared/tasks/links.ts'
import type { TaskView } from '../../../../shared/tasks/task.ts'
import { characterOf, draft } from '../draft.ts'
import { session, speechMatches, spoken } from '../session.ts'
import { liveTasks, owner } from '../state.ts'
import { inputOf, isSegment } from './records.ts'

// The back end knows a request again. What it has of one is paid for, and the next press only fetches it or goes on.

const ENDED = ['succeeded', 'failed', 'cancelled']

/** The task that takes up a request: an open one, else the last. After an answer of no use it is a new one. */
function taker(fits: (task: TaskView) => boolean): TaskView | undefined {
  const same = liveTasks().filter(task => !isSegment(task) && fits(task))
  if (same[0] && wasUseless(same[0])) return undefined
  return same.find(({ status }) => !ENDED.includes(status)) ?? same[0]
}

/** While a charge is open, nothing is paid yet: only the account server's receipt says so. */
const isCharged = ({ billing }: TaskView) => !!billing?.charge

/** The narration that the next press goes on with. */
function knownNarration(): TaskView | undefined {
  if (session().voiceURL) return undefined // another one is wanted
  const wanted = spoken()
  const budget = draft().quality === 'high' ? 'high-talk-v1' : undefined
  return taker(task => speechMatches(task, wanted) && inputOf(task).segmentBudget === budget)
}

/** Is the narration that the draft asks for paid for already? */
export function narrationIsPaid(): boolean {
  const task = knownNarration()
  return !!task && (task.status === 'succeeded' || isCharged(task))
}

/** Has its price perhaps left the balance already? Then the balance doesn't tell whether the next press can be paid. */
export const chargeIsOpen = (action: 'voice' | 'main'): boolean =>
  !!(action === 'voice' ? knownNarration() : knownTalk())?.billing?.pending

/** The talking video that the next press goes on with. */
function knownTalk(): TaskView<'talk'> | undefined {
  const { main, speechTaskId } = session()
  if (main || !speechTaskId) return undefined
  const { quality, resolution, aspectRatio } = draft()
  const request = { ...owner(), speechId: speechTaskId, characterId: characterOf(), quality, resolution, aspectRatio }
  return taker(task => {
    const input: object = { quality: 'standard', ...inputOf(task) }
    return (
      task.operation === 'talk' && Object.entries(request).every(([key, value]) => Reflect.get(input, key) === value)
    )
  }) as TaskView<'talk'> | undefined
}

/** A video in one piece that failed at its service is made, and paid for, anew. */
export function talkIsPaid(): boolean {
  const task = knownTalk()
  return !!task && (task.status === 'succeeded' || (isCharged(task) && !(task.status === 'failed' && task.submitted)))
}

/** Have the subtitles of this narration been timed before? That is paid for once, whatever is composed of it. */
export const subtitlesAreTimed = (): boolean =>
  liveTasks().some(
    ({ operation, payload, status }) =>
      operation === 'align' &&
      payload.speechId === session().speechTaskId &&
      !payload.alignmentParent &&
      status === 'succeeded',
  )

/** Has this part of a high-quality video been made? */
export function partIsMade(index: number, fingerprint: string): boolean {
  const task = knownTalk()
  if (!task || task.payload.planFingerprint !== fingerprint) return false
  const parts = task.talkSegments as { status?: string }[] | undefined
  return task.status === 'succeeded' || parts?.[index]?.status === 'succeeded'
}
