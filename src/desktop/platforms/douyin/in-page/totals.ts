/*
 * Reads the counts of fans and works off the page, the works only where `HOME` fits.
 */
import { platforms } from '../../engine/in-page/platforms.ts'
import { at, FANS, labelled, type Totals, WORKS } from '../../engine/in-page/totals.ts'

const HOME = /^\/(creator-micro\/home\/?)?$/

export const totals = (): Totals => ({
  fans: labelled(document.body, FANS),
  works: at(HOME, platforms.douyin) ? labelled(document.body, WORKS) : undefined,
})
