/*
 * Paints one still onto the canvas of the given context, from back to front: a dark fill, an
 * optional blurred copy of the video, the video itself, then the words. Nothing is kept between
 * calls, so it can run again for each animation frame. Positions and widths follow the canvas,
 * which must have its final size, and the video must already have a picture.
 */
import type { OutputFrame } from '../../shared/creation/output-frame.ts'
import { fontFamily, presets } from '../../shared/video/subtitle-styles.ts'
import type { SubtitlePreset } from '../../shared/video/subtitle-types.ts'

// One picture of a demonstration video: the presenter in its frame, with a title and the first line as a caption.

/** What a demonstration shows of a creation's choices. */
export interface DemoSnapshot {
  outputFrame?: OutputFrame
  script: string
  subtitle?: string // "none" leaves the caption out
  subtitlePreset?: string
  subtitleCustom?: Partial<SubtitlePreset>
  packaging?: { style?: string; disabledEffects?: number[]; titleColor?: string }
}

const WIDEST_TEXT = 0.84 // of the frame

export function drawDemoPicture(context: CanvasRenderingContext2D, video: HTMLVideoElement, snapshot: DemoSnapshot) {
  const { width, height } = context.canvas
  context.fillStyle = '#111827'
  context.fillRect(0, 0, width, height)
  if (snapshot.outputFrame?.needsPadding) {
    context.filter = `blur(${Math.max(8, width / 35)}px)`
    drawVideo(context, video, Math.max)
    // The filter applies to whatever is drawn later, so without this the sharp picture and the
    // words would be blurred too.
    context.filter = 'none'
    context.fillStyle = 'rgb(0 0 0 / 12%)'
    context.fillRect(0, 0, width, height)
  }
  drawVideo(context, video, Math.min)

  context.textAlign = 'center'
  context.textBaseline = 'middle'
  // The restore drops the shadow that each of them sets; otherwise it would also fall on the fill
  // and the video of the next picture.
  for (const drawWords of [drawTitle, drawCaption]) {
    context.save()
    drawWords(context, snapshot)
    context.restore()
  }
}

/** The larger of the two scales covers the frame, the smaller one fits into it. */
function drawVideo(context: CanvasRenderingContext2D, video: HTMLVideoElement, choose: typeof Math.max) {
  const { width, height } = context.canvas
  // A 1920×1080 video on a 1080×1920 canvas has the ratios 0.5625 and 1.78: the smaller gives
  // 1080×607.5, the larger overflows at the sides.
  const scale = choose(width / video.videoWidth, height / video.videoHeight)
  const [across, down] = [video.videoWidth * scale, video.videoHeight * scale]
  context.drawImage(video, (width - across) / 2, (height - down) / 2, across, down)
}

function drawTitle(context: CanvasRenderingContext2D, { script, packaging }: DemoSnapshot) {
  if (!packaging || packaging.style === 'clean' || packaging.disabledEffects?.includes(0)) return
  const { width, height } = context.canvas
  const [title = ''] = script.trim().split(/[。！？\n]/)
  context.font = `600 ${Math.max(12, width * 0.05)}px ${fontFamily('modern')}`
  context.fillStyle = packaging.titleColor || '#B6CBA4'
  context.shadowColor = '#17201C'
  context.shadowBlur = 4
  // The last argument squeezes a title that is too wide. Fourteen full-width characters at 5% need
  // about 70% of the frame, so this matters on tiny canvases, where the 12px minimum holds.
  context.fillText(title.slice(0, 14), width / 2, height * 0.11, width * WIDEST_TEXT)
}

function drawCaption(context: CanvasRenderingContext2D, snapshot: DemoSnapshot) {
  const [text = ''] = snapshot.script.trim().split('\n')
  if (snapshot.subtitle === 'none' || !text) return
  const { width, height } = context.canvas
  // An unknown or absent id falls back to the first preset; custom fields then replace those of
  // the preset one by one.
  const preset = presets.find(({ id }) => id === snapshot.subtitlePreset) ?? presets[0]!
  const style = { ...preset, ...snapshot.subtitleCustom }
  const scale = width / (snapshot.outputFrame?.profile === 'landscape' ? 1920 : 1080)
  const size = Math.max(8, style.size * scale)
  context.font = `${style.bold ? 700 : 400} ${size}px ${fontFamily(style.font)}`
  context.fillStyle = style.color
  context.strokeStyle = style.outlineColor
  // A stroke lies half inside the letter, where the fill then covers it, hence the doubling.
  context.lineWidth = Math.max(0.5, style.outline * scale * 2)
  context.lineJoin = 'round'
  context.shadowColor = style.outlineColor
  context.shadowBlur = Math.max(1, size / 12)
  context.shadowOffsetY = 1

  const lines = brokenInTwo(text, line => context.measureText(line).width <= width * WIDEST_TEXT)
  // The block is centred on its height: with size 40, two lines stand 28 above and 28 below it.
  const first = height * (style.y || 0.88) - (lines.length - 1) * size * 0.7
  for (const [i, line] of lines.entries()) {
    const place = [width / 2, first + i * size * 1.4] as const
    if (style.outline > 0) context.strokeText(line, ...place)
    context.fillText(line, ...place)
  }
}

/** As much of a text as two lines hold. */
function brokenInTwo(text: string, fits: (line: string) => boolean): string[] {
  const lines = ['']
  for (const char of text) {
    const line = lines.at(-1)!
    // An empty line takes its character unmeasured, so one that is wider than the line cannot be
    // lost.
    if (!line || fits(line + char)) lines[lines.length - 1] = line + char
    else if (lines.length < 2) lines.push(char)
    else break
  }
  return lines
}
