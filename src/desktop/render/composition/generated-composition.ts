import type { GeneratedArtwork } from '../../../shared/video/generated-artwork.ts'
import type { MaterialInsert, StoryboardScene } from '../../../shared/video/render-plan.ts'
import { artworkLayer } from '../artwork/layer.ts'
import { drawnOf, isTall } from '../artwork/zones.ts'
import type { CompositionPlan, CompositionRequest } from './composition-plan.ts'
import { type Block, type Composition, silentVideo } from './document.ts'
import { elementComposition } from './element-composition.ts'

// A video with artwork of its own: the elements' look moves the presenter and shows what has no artwork.

const PLACE = { position: 'absolute', left: '6%', top: '18%', width: '88%', height: '40%' }

export async function generatedComposition(request: CompositionRequest): Promise<Composition> {
  const { width, height, plan } = request
  const { generatedArtwork: artwork, generatedAssets: images = {}, duration, scenes = [], ...rest } = plan
  const drawn = drawnIn(artwork!, scenes)
  const composition = elementComposition({
    ...request,
    plan: {
      ...rest,
      duration,
      scenes,
      artworkLayer: true,
      artworkSceneIds: drawn,
      title: '',
      emphasis: [],
      graphics: [],
      inserts: drawn ? plan.inserts : [],
    },
  })
  const layer = await artworkLayer({ artwork: artwork!, frame: { width, height }, images, duration, scenes })
  return {
    ...composition,
    blocks: [...composition.blocks, ...videos(plan, drawn)],
    steps: [...composition.steps, ...layer.steps],
    layer,
  }
}

/** The scenes that have artwork; nothing when all do. */
function drawnIn(artwork: GeneratedArtwork, scenes: StoryboardScene[]): string[] | undefined {
  if (artwork.version === 2) return artwork.parts.map(({ sceneId }) => sceneId)
  const drawn = drawnOf(scenes)
  return drawn.length < scenes.length ? drawn.map(({ id }) => id) : undefined
}

/** Videos of the user's own stand over the artwork, except where a scene without artwork shows its own. */
function videos({ inserts, scenes = [], visualAssets = {} }: CompositionPlan, drawn?: string[]): Block[] {
  const shows = ({ materialId, start }: MaterialInsert) =>
    scenes.some(scene => !drawn!.includes(scene.id) && scene.materialId === materialId && scene.start === start)
  return inserts.flatMap((insert, i): Block[] => {
    const { kind, start, end, sourceStart, materialId } = insert
    if (kind === 'image' || (drawn && shows(insert))) return []
    const attributes = silentVideo(`insert-${i}.mp4`, sourceStart)
    const style = { ...PLACE, objectFit: isTall(visualAssets[materialId]) ? 'cover' : 'contain', zIndex: 2 }
    return [{ kind: 'artwork-video', tag: 'video', track: 2, start, end, style, attributes }]
  })
}
