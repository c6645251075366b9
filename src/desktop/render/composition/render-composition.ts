import { classicComposition } from './classic-composition.ts'
import type { CompositionRequest } from './composition-plan.ts'
import { writeDocument } from './document.ts'
import { elementComposition } from './element-composition.ts'

export { stageFile } from '../stage-file.ts'
export { cuesFromAlignment } from './narration-cues.ts'
export { validatePlan } from './plan-validation.ts'

/** The page that the renderer captures for a plan. */
export const compositionHTML = (request: CompositionRequest): string =>
  writeDocument(request.plan.visualElements ? elementComposition(request) : classicComposition(request))
