import type { Stage } from './stage.ts'

const RESTS = { calm: 3.2, balanced: 2.2, brisk: 1.5 } // seconds

/** When a phrase begins though there has been nothing new to look at for a while, nor will be for as long as `least`. */
export function quietMoments(
  { plan, selection }: Pick<Stage, 'plan' | 'selection'>,
  news: number[],
  least: number,
): { at: number; until: number }[] {
  const phrases = [...(plan.subtitleCues ?? []), ...plan.cues].sort((a, b) => a.start - b.start)
  return news.slice(1).flatMap((until, k) => {
    const quiet = phrases.find(({ start }) => start >= news[k]! + RESTS[selection.pace] && start <= until - least)
    return quiet ? [{ at: quiet.start, until }] : []
  })
}
