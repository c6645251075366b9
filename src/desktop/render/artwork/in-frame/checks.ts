import { awaitedTexts } from './awaited.ts'
import { fitTexts } from './fit-texts.ts'
import { inkOf } from './ink.ts'
import { inspectLayout } from './inspect-layout.ts'
import { isPainted } from './painted.ts'
import { artworkTypography } from './typography.ts'
import { weighPicture } from './weigh.ts'

declare global {
  interface Window {
    checks: {
      inspectLayout: typeof inspectLayout
      artworkTypography: typeof artworkTypography
      weighPicture: typeof weighPicture
      fitTexts: typeof fitTexts
      inkOf: typeof inkOf
      awaitedTexts: typeof awaitedTexts
      isPainted: typeof isPainted
    }
  }
}

/** The checks as a frame gets them. Loaders that keep function names wrap inner functions in `__name`. */
export const CHECKS = `{const __name=named=>named;window.checks={inspectLayout:${inspectLayout},artworkTypography:${artworkTypography},weighPicture:${weighPicture},fitTexts:${fitTexts},inkOf:${inkOf},awaitedTexts:${awaitedTexts},isPainted:${isPainted}}}`
