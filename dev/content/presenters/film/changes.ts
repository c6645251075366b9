import type { AreaName, Pose } from '../drawing/presenter.ts'

/** Movements, and how many pixels of a portrait each comes to at its widest. */
type Reach = Partial<Record<Exclude<keyof Pose, 'mouth' | 'gaze'>, number>>

const UNSEEN = 0.8 // pixels of a portrait

const BODY: Reach = { sway: 1, breath: 3, shoulders: 10 }
const HEAD: Reach = { turn: 9, tilt: 20, nod: 9 }

const namesIn = (reach: Reach) => Object.keys(reach) as (keyof Reach)[]
const pick = (pose: Partial<Pose>, reach: Reach): Partial<Pose> =>
  Object.fromEntries(namesIn(reach).map(name => [name, pose[name] ?? 0]))
const moved = (from: Partial<Pose>, to: Partial<Pose>, reach: Reach): boolean =>
  namesIn(reach).reduce((sum, name) => sum + reach[name]! * Math.abs(to[name]! - from[name]!), 0) > UNSEEN

/**
 * Tells for each pose of a film what has to be drawn. Eyes and mouth are always drawn; body and head stay as they are
 * until somebody could see the difference.
 */
export function changes(): (pose: Partial<Pose>) => { pose: Partial<Pose>; areas: AreaName[] } {
  let held: { body: Partial<Pose>; head: Partial<Pose> } | undefined
  let raised = false
  return pose => {
    const [body, head] = [pick(pose, BODY), pick(pose, HEAD)]
    const hand: AreaName[] = pose.hand || raised ? ['hand'] : []
    raised = !!pose.hand
    if (!held || moved(held.body, body, BODY)) {
      const areas: AreaName[] = [held ? 'stage' : 'picture']
      held = { body, head }
      return { pose, areas }
    }
    const turns = moved(held.head, head, HEAD)
    if (turns) held.head = head
    return { pose: { ...pose, ...held.body, ...held.head }, areas: [turns ? 'head' : 'face', ...hand] }
  }
}
