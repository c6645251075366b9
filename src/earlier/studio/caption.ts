/*
 * Draws a shot in its frame with the caption laid over it. captionLook lays the text out in the
 * pixels of a 1080p video and turns the result into percentages and container units, so it keeps
 * its proportions at whatever size the frame is shown. shotStage draws that and turns pointer and
 * arrow keys into fractions of the frame for `place`. It stores no position itself: the caption
 * moves when the caller draws again with the new style.
 */
import { html, nothing, type TemplateResult } from 'lit-html'
import { keyed } from 'lit-html/directives/keyed.js'
import { playerControls } from '../../page/player/player.ts'
import {
  captionLayout,
  frameMode,
  outputDimensions,
  ratioParts,
  resolutionLabel,
} from '../../shared/creation/output-format.ts'
import { fontFamily } from '../../shared/video/subtitle-styles.ts'
import type { SubtitlePreset, SubtitleStyle } from '../../shared/video/subtitle-types.ts'
import type { Material } from './services.ts'

// A shot as it will be seen: its material in the frame of the video, and a caption that can be moved there.

const PLAIN = {
  font: 'system',
  size: 44,
  color: '#FFFFFF',
  bold: false,
  outline: 2,
  outlineColor: '#000000',
  x: 0.5,
  y: 0.88,
}

/** A style with all that it leaves open: of its preset, or the first one there is. */
export function creationEditStyle(
  style: Partial<SubtitleStyle>,
  presets: readonly SubtitlePreset[],
): Partial<SubtitleStyle> {
  // With no presets at all this is an empty object, and PLAIN alone fills the gaps.
  const { id, name: _, ...preset } = presets.find(({ id }) => id === style.presetId) ?? presets[0] ?? {}
  // Later parts win: what the style sets itself over its preset, and the preset over PLAIN.
  return { ...PLAIN, ...preset, presetId: id, ...style }
}

const LONGEST = 28 // characters; only the first stretch of a caption is shown

/**
 * Marks and symbols go before the cut, so they don't use up any of the length: '早，好！' becomes
 * '早好'.
 */
export const captionText = (text: string): string =>
  text
    .replace(/[\p{P}\p{S}]/gu, '')
    .trim()
    .slice(0, LONGEST)

/** Pixels of a frame whose shorter side has 1080, as a length that grows with the frame. */
const scaled = (pixels: number, least = 0) => `max(${least}px, ${pixels / 10.8}cqmin)`

/**
 * The shadow falls equally far right and down with a blur of 0.4 of that, so 10 gives a blur of 4.
 * The glow has two layers, the second twice as wide. A part of size 0 is false and is filtered
 * out, and with neither the rule must read 'none'.
 */
function shadowOf({ shadow = 0, shadowColor = '#000000', glow = 0, glowColor = '#FFFFFF' }: Partial<SubtitleStyle>) {
  const fall = shadow > 0 && `${scaled(shadow)} ${scaled(shadow)} ${scaled(shadow * 0.4, 0.3)} ${shadowColor}`
  const light = glow > 0 && [1, 2].map(times => `0 0 ${scaled(glow * times)} ${glowColor}`).join()
  return [fall, light].filter(Boolean).join() || 'none'
}

/** The lines of a caption and the rules by which they stand where they will stand in the video. */
function captionLook(text: string, style: Partial<SubtitleStyle>, ratio: string) {
  // The layout uses 1080p whatever the chosen resolution, because `scaled` counts on a shorter
  // side of 1080. A ratio that can't be read is laid out as 9:16.
  const [width, height] = outputDimensions({ resolution: '1080p', ratio: ratioParts(ratio) ? ratio : '9:16' })
  const { font, size, color, bold, outline, outlineColor, x, y } = { ...PLAIN, ...style }
  const placed = captionLayout(captionText(text), width, height, size, x, y)
  // Positions become shares of the frame, so 540 of 1080 is 50%. A size of 44 becomes about
  // 4.07cqmin, which is 22 pixels in a frame whose shorter side is 540.
  const rules = {
    left: `${(placed.x / width) * 100}%`,
    top: `${(placed.y / height) * 100}%`,
    'font-family': font === 'system' ? 'sans-serif' : fontFamily(font),
    'font-size': scaled(size),
    'font-weight': bold ? 700 : 400,
    color,
    '-webkit-text-stroke': `${scaled(outline, 0.2)} ${outlineColor}`,
    'text-shadow': shadowOf(style),
  }
  return {
    text: placed.text,
    css: Object.entries(rules)
      .map(rule => rule.join(':'))
      .join(';'),
  }
}

/**
 * Keeps a twentieth of the frame free at each edge: 1.2 becomes 0.95.
 */
const within = (value: number) => Math.min(0.95, Math.max(0.05, value))

/**
 * One press moves the caption by a hundredth of the frame; y grows downwards, so up is negative.
 */
const STEPS: Record<string, [x: number, y: number]> = {
  ArrowLeft: [-0.01, 0],
  ArrowRight: [0.01, 0],
  ArrowUp: [0, -0.01],
  ArrowDown: [0, 0.01],
}

interface Shown {
  asset?: Material
  ratio: string
  resolution: string
  text: string
  style: Partial<SubtitleStyle>
  disabled?: boolean
  place: (x: number, y: number) => void
  /** Below its player. */
  footer?: TemplateResult
}

/** Who draws it keeps its player with `keepPlayer`. */
export function shotStage(shown: Shown): TemplateResult {
  const { asset, ratio, resolution, text, style, disabled = false, place, footer = nothing } = shown
  // The same fallback as in captionLook, so that frame and caption keep one shape.
  const [width, height] = ratioParts(ratio) ?? [9, 16]
  const { metadata, url = '', poster } = asset ?? {}
  const caption = captionLook(text, style, ratio)
  // These match PLAIN, so a first key press starts from where the caption is drawn.
  const { x = 0.5, y = 0.88 } = style
  const drag = (event: PointerEvent) => {
    const mark = event.currentTarget as HTMLElement
    // The handler also serves moves, and a pointer that merely hovers has no button down.
    if (disabled || !event.buttons) return
    // Capture keeps the moves coming when the pointer leaves the small caption during a drag.
    if (event.type === 'pointerdown') mark.setPointerCapture(event.pointerId)
    // Measured at each event, so scrolling or resizing doesn't shift the result. With the frame's
    // left edge at 100 and a width of 300, a pointer at 250 gives 0.5.
    const frame = mark.parentElement!.getBoundingClientRect()
    place(within((event.clientX - frame.left) / frame.width), within((event.clientY - frame.top) / frame.height))
  }
  const nudge = (event: KeyboardEvent) => {
    // Any other key yields undefined and keeps its usual effect, such as Tab moving the focus.
    const [across, down] = STEPS[event.key] ?? []
    if (disabled || across === undefined) return
    // Otherwise the arrow keys would scroll the page as well.
    event.preventDefault()
    place(within(x + across), within(y + down!))
  }
  // Written straight to the element around the video. As that is keyed by the url, another video
  // gets a new element and doesn't inherit 'failed' or 'ready'.
  const tell = (event: Event) => {
    const shot = (event.target as HTMLElement).parentElement!
    shot.dataset.state = event.type === 'error' ? 'failed' : 'ready'
  }
  return html`<section class="stage" aria-label="镜头预览">
    <header class="line"><span class="cut" title=${asset?.name ?? nothing}>${asset?.name ?? '尚未选择视频'}</span><small class="end">${ratio} · ${resolutionLabel(resolution)}</small></header>
    <div class="screen"><figure class="frame output" style="--ratio:${width / height}">${
      asset
        ? keyed(
            url,
            html`<span class="shot" data-fit=${frameMode(ratio, metadata?.width, metadata?.height)}><video src=${url} poster=${poster ?? nothing}
              muted playsinline preload="metadata" @loadeddata=${tell} @error=${tell}></video><small role="status"></small></span>`,
          )
        : html`<p class="ui-empty">选择视频，预览镜头</p>`
    }<b class="caption" role="button" aria-label="拖动字幕调整位置" tabindex=${disabled ? -1 : 0} ?hidden=${!caption.text} style=${caption.css}
      @pointerdown=${drag} @pointermove=${drag} @keydown=${nudge}>${caption.text}</b></figure></div>
    ${playerControls(!!asset, { name: 'creation-editor' })}${footer}
  </section>`
}
