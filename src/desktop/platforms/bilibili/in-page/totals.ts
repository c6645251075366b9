import { platforms } from '../../engine/in-page/platforms.ts'
import { at, labelled, type Totals, WORKS } from '../../engine/in-page/totals.ts'

const OWN = /^\/platform\/(home|upload-manager)(\/|$)/

export const totals = (): Totals => ({
  works: at(OWN, platforms.bilibili) ? labelled(document.body, WORKS) : undefined,
})
