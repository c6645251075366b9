import type { Head } from '../../../shared/face/head.ts'
import { colorThemes } from '../../../shared/video/color-themes.ts'
import type { RenderPlan } from '../../../shared/video/render-plan.ts'
import type { SubtitlePreset } from '../../../shared/video/subtitle-types.ts'
import { compositionHTML } from '../composition/render-composition.ts'
import { playerHTML } from './preview-player.ts'

// A live preview is the very document that the renderer captures, with addresses in place of its file names.

export const PREVIEW_SECONDS = 8

export interface PreviewOptions {
  plan: RenderPlan
  width: number
  height: number
  preset?: SubtitlePreset
  musicVolume: number
  head?: Head // where the talk has the presenter's
  sources: Record<string, string>
  autoplay?: boolean
  muted?: boolean
  loop?: boolean
}

interface Timed {
  start: number
  end: number
}

/** The beginning of a plan: what starts within the limit, ending with it. */
export function beginning(plan: RenderPlan, limit: number): RenderPlan {
  const within = <T extends Timed>(entries: T[] | undefined): T[] | undefined =>
    entries?.filter(({ start }) => start < limit).map(entry => ({ ...entry, end: Math.min(entry.end, limit) }))
  return {
    ...plan,
    duration: limit,
    cues: within(plan.cues)!,
    emphasis: within(plan.emphasis)!,
    inserts: within(plan.inserts)!,
    ...(plan.subtitleCues && { subtitleCues: within(plan.subtitleCues) }),
    ...(plan.scenes && { scenes: within(plan.scenes) }),
    ...(plan.graphics && { graphics: within(plan.graphics) }),
  }
}

export async function previewHTML(options: PreviewOptions): Promise<string> {
  const { plan, width, height, preset, musicVolume, head, autoplay = false, muted = false, loop = false } = options
  const duration = Math.min(PREVIEW_SECONDS, plan.duration)
  const shown = beginning(plan, duration)
  shown.soundEffects = plan.soundEffects
    ?.filter(({ start }) => start < duration)
    .map(effect => ({ ...effect, duration: Math.min(effect.duration, duration - effect.start) }))
  const sources = { ...options.sources, ...insertSources(plan, shown, options.sources) }
  const html = await compositionHTML({ plan: shown, width, height, preset, musicVolume, head })
  const theme = plan.visualTheme ?? colorThemes.sage!
  const player = playerHTML({ width, height, duration, theme, autoplay, muted, loop })
  return withSources(startAt(html, plan.sourceOffset), sources).replace(
    /<\/body>(?![\s\S]*<\/body>)/,
    () => `${player}</body>`,
  )
}

/** Files of inserts are named by position, and positions move when inserts are left out. */
function insertSources(plan: RenderPlan, shown: RenderPlan, sources: Record<string, string>): Record<string, string> {
  const moved = shown.inserts.flatMap((insert, j) => {
    const i = plan.inserts.findIndex(one => one.materialId === insert.materialId && one.start === insert.start)
    return ['png', 'mp4'].flatMap(ending => {
      const source = sources[`insert-${i}.${ending}`]
      return source ? [[`insert-${j}.${ending}`, source]] : []
    })
  })
  return Object.fromEntries(moved)
}

const startAt = (html: string, offset?: number): string =>
  offset ? html.replace(/src="(main\.mp4|voice\.wav)"/g, `$& data-media-start="${offset}"`) : html

const withSources = (html: string, sources: Record<string, string>): string =>
  html
    .replace(/ src="([^"]+)"/g, (whole, name: string) => {
      const source = sources[name]
      return source ? ` src="${source.replaceAll('&', '&amp;').replaceAll('"', '&quot;')}"` : whole
    })
    .replace(/ src:url\(([^)]+)\)/, (whole, name: string) => (sources[name] ? ` src:url(${sources[name]})` : whole))

/** The page runs scripts of its own origin only, so inline scripts move into files. */
export const externalizePreviewScripts = (html: string, register: (script: string) => string): string =>
  html.replace(/<script>([\s\S]*?)<\/script>/g, (_, script: string) => `<script src="${register(script)}"></script>`)
