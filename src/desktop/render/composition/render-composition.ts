import { classicComposition } from './classic-composition.ts'
import type { CompositionRequest } from './composition-plan.ts'
import { writeDocument } from './document.ts'
import { elementComposition } from './element-composition.ts'
import { generatedComposition } from './generated-composition.ts'

/** The page that the renderer captures for a plan. */
export function compositionHTML(request: CompositionRequest): string {
  const { generatedArtwork, visualElements } = request.plan
  const compose = generatedArtwork ? generatedComposition : visualElements ? elementComposition : classicComposition
  return writeDocument(compose(request))
}
