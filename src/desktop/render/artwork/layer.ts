import { randomBytes } from 'node:crypto'
import type { Artwork, GeneratedArtwork } from '../../../shared/video/generated-artwork.ts'
import type { StoryboardScene } from '../../../shared/video/render-plan.ts'
import type { Layer, Step } from '../composition/document.ts'
import { literal } from '../composition/document.ts'
import type { Size } from '../composition/geometry.ts'
import { element } from '../composition/markup.ts'
import { childHTML } from './frame-document.ts'
import { type ArtworkFrame, playArtwork } from './in-page/play-artwork.ts'
import { linesOf } from './line-marks.ts'
import { endOfTexts, inPercent, type SceneWindow, WINDOW, windowsOf } from './zones.ts'

export interface ArtworkRequest {
  artwork: GeneratedArtwork
  frame: Size
  images: Record<string, string>
  duration: number
  scenes: StoryboardScene[]
}

/** Seconds in which the storyboard's own components close over what was there. */
const COVERED = 1

/** Which artwork plays in which frame: one for the whole video, or one for each scene. */
function castOf({ artwork, duration, scenes }: ArtworkRequest): { id: string; art: Artwork; windows: SceneWindow[] }[] {
  const drawn = artwork.version === 1 ? undefined : artwork.parts.map(({ sceneId }) => sceneId)
  const windows = windowsOf(scenes).map((window): SceneWindow => {
    const next = scenes.find(({ start }) => start >= window.end)
    const covers = next?.presenter === 'circle' && (next.plain || (drawn && !drawn.includes(next.id)))
    const stays = covers && window.presenter === 'circle' && next.start === window.end
    return stays ? { ...window, held: Math.min(duration, next.start + COVERED) } : window
  })
  if (artwork.version === 1) return [{ id: 'generated-artwork', art: artwork, windows }]
  return artwork.parts
    .flatMap(({ sceneId, artwork: art }) => {
      const scene = windows.find(({ id, start }) => id === sceneId && start < duration)
      return scene ? [{ art, windows: [{ ...scene, end: Math.min(scene.end, duration) }] }] : []
    })
    .map((part, i) => ({ id: `generated-artwork-${i}`, ...part }))
}

const [above, below, end] = [inPercent.top, inPercent.bottom, inPercent.end].map(part => `${part}%`)

/**
 * Around a presenter who fills the frame only the head and foot of an artwork show; one in the window stands on it, and its
 * ground goes on below the subtitles.
 */
const LOOKS = {
  full: {
    clipPath: `polygon(0% 0%,100% 0%,100% ${above},0% ${above},0% ${below},100% ${below},100% ${end},0% ${end})`,
    zIndex: 4,
  },
  // As many corners as the other, so that one becomes the other.
  circle: { clipPath: `polygon(0% 0%,100% 0%,100% 100%${',0% 100%'.repeat(5)})`, zIndex: 1 },
}

const stepsOf = (id: string, windows: SceneWindow[]): Step[] =>
  windows.flatMap(({ start, end, presenter, held }): Step[] => [
    { target: `#${id}`, to: { visibility: 'visible', ...LOOKS[presenter] }, at: start },
    ...(held ? [{ target: `#${id}`, to: { zIndex: 0 }, at: end }] : []),
    ...(windows.some(next => next.start === end)
      ? []
      : [{ target: `#${id}`, to: { visibility: 'hidden' }, at: held ?? end }]),
  ])

const STYLE = 'position:absolute;inset:0;width:100%;height:100%;border:0;pointer-events:none;visibility:hidden'

/** The frames that artworks play in, out of reach of the composition, and what keeps them on its time. */
export async function artworkLayer(request: ArtworkRequest): Promise<Layer & { steps: Step[] }> {
  const { frame, images, duration, scenes } = request
  const cast = castOf(request)
  const left = scenes.flatMap(({ id, plain }) => (plain ? [id] : []))
  const frameOf = async ({ id, art, windows }: (typeof cast)[number]): Promise<ArtworkFrame> => {
    const token = randomBytes(16).toString('hex')
    const own = Object.fromEntries(art.assetIds.map(asset => [asset, images[asset]!]))
    const settings = {
      token,
      ...frame,
      duration,
      windows,
      round: WINDOW,
      end: endOfTexts(frame),
      images: own,
      lines: linesOf(art, scenes),
    }
    return { id, token, windows, source: await childHTML(art, settings, left) }
  }
  return {
    elements: cast.map(({ id }) =>
      element('iframe', {
        id,
        title: '专属画面',
        sandbox: 'allow-scripts',
        referrerpolicy: 'no-referrer',
        allow: "camera 'none';microphone 'none';geolocation 'none';display-capture 'none'",
        style: STYLE,
      }),
    ),
    steps: cast.flatMap(({ id, windows }) => stepsOf(id, windows)),
    script: `{const __name=named=>named;(${playArtwork})(${literal(await Promise.all(cast.map(frameOf)))})}`,
  }
}
