import { classicComposition } from './classic-composition.ts'
import type { CompositionRequest } from './composition-plan.ts'
import { writeDocument } from './document.ts'
import { elementComposition } from './element-composition.ts'
import { generatedComposition } from './generated-composition.ts'

/** The page that the renderer captures for a plan. */
export async function compositionHTML(request: CompositionRequest): Promise<string> {
  const { generatedArtwork, visualElements } = request.plan
  const compose = generatedArtwork ? generatedComposition : visualElements ? elementComposition : classicComposition
  return writeDocument(await compose(request))
}
