import { inspectLayout } from './inspect-layout.ts'
import { artworkTypography } from './typography.ts'

declare global {
  interface Window {
    checks: { inspectLayout: typeof inspectLayout; artworkTypography: typeof artworkTypography }
  }
}

/** The checks as a frame gets them. Loaders that keep function names wrap inner functions in `__name`. */
export const CHECKS = `{const __name=named=>named;window.checks={inspectLayout:${inspectLayout},artworkTypography:${artworkTypography}}}`
