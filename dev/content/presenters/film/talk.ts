import { clamp, ease } from '../drawing/brush.ts'
import type { PresenterId } from '../drawing/presenter.ts'
import type { Heard } from '../moving/hear.ts'
import { mouthAt } from '../moving/mouth.ts'
import { idle, LOOP, score, speaking } from '../moving/pose.ts'
import { type Film, FPS, film } from './film.ts'

export interface Talk extends Omit<Film, 'frames' | 'poseAt'> {
  heard: Heard
  sound: string
  /** Length of the video when it isn't that of the sound. */
  seconds?: number
  /** Where in the listener's loop the movement stands at a time, so that a talk can go on from another. */
  listening?(seconds: number): number
}

const SETTLE = 0.4 // seconds from a listener's pose to a speaker's, and back before the end

/** A presenter says a sound. It begins and ends with a listener's pose: talks cut at pauses can be joined. */
export function talk({ id, heard, seconds = heard.seconds, listening = t => t, ...rest }: Talk): Promise<void> {
  const plan = score(heard.phrases, heard.beats, id)
  const end = Math.min(seconds, heard.seconds)
  return film({
    ...rest,
    id,
    frames: Math.ceil(seconds * FPS - 1e-6),
    poseAt(t) {
      const share = Math.min(ease(t / SETTLE), ease(clamp(end - 1 / FPS - t) / SETTLE))
      return {
        ...speaking(idle(listening(t), id), t, plan, share),
        mouth: mouthAt(heard.visemes, t + 0.5 / FPS),
      }
    },
  })
}

/** The listening presenter, a loop without a seam. */
export const listen = (id: PresenterId, out: string) => film({ id, out, frames: LOOP * FPS, poseAt: t => idle(t, id) })
