import type { Task } from '../../shared/tasks/task.ts'
import type { Engine } from '../tasks/engine.ts'

/** How far a whole is while its parts are made; the rest is for joining them. */
const MADE = 90

/** What is made in parts is as far as they are, the one under way included. */
export async function tellWhole(engine: Pick<Engine, 'state' | 'notify'>, part: Task): Promise<void> {
  const { segmentOf, segmentIndex = 0 } = part.payload as { segmentOf?: string; segmentIndex?: number }
  const whole = engine.state.tasks.find(({ id }) => id === segmentOf)
  const parts = whole?.operation === 'talk' ? whole.talkSegments : whole?.operation === 'speech' && whole.segments
  if (whole?.status !== 'running' || !parts || !part.progress) return
  const progress = Math.round(((segmentIndex + part.progress / 100) / parts.length) * MADE)
  if (progress > (whole.progress ?? 0)) await engine.notify(whole, 'running', { progress })
}
