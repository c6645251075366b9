import type { AreaName, Pose } from '../drawing/presenter.ts'

const UNSEEN = 0.5 // pixels

/** How far a body lies from where it was, in pixels of a portrait. */
const moved = (a: Partial<Pose>, b: Partial<Pose>) => {
  const by = (name: 'sway' | 'breath' | 'shoulders') => Math.abs((a[name] ?? 0) - (b[name] ?? 0))
  return by('sway') + 3 * by('breath') + 10 * by('shoulders')
}

/**
 * Tells for each pose of a film what has to be drawn. Most of a picture is the body, which hardly moves: it stays as it
 * is until somebody could see the difference.
 */
export function changes(): (pose: Partial<Pose>) => { pose: Partial<Pose>; areas: AreaName[] } {
  let body: Partial<Pose> | undefined
  let raised = false
  return pose => {
    const hand = !!pose.hand
    const areas: AreaName[] = hand || raised ? ['head', 'hand'] : ['head']
    raised = hand
    if (body && moved(body, pose) < UNSEEN) {
      const { sway, breath, shoulders } = body
      return { pose: { ...pose, sway, breath, shoulders }, areas }
    }
    const first = !body
    body = pose
    return { pose, areas: [first ? 'picture' : 'stage'] }
  }
}
