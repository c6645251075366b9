import { captionLayout } from '../../shared/creation/output-format.ts'
import { fontName, subtitleStyle } from '../../shared/video/subtitle-styles.ts'

// Caption files for edits made of clips: SRT and WebVTT are read, ASS is written for burning captions into a video.

/** One caption; times in seconds. */
export interface CaptionCue {
  start: number
  end: number
  text: string
}

/** A caption on the timeline of the material that it was heard in. */
export interface SourceCue extends CaptionCue {
  assetId: string
}

/** A part of a material; its last frame may stay on for `hold` seconds. */
export interface SourceClip {
  assetId: string
  start: number
  end: number
  hold?: number
}

const MOST = 10_000
const LONGEST = 1000

/** Cleans and sorts captions and cuts them at the end of their video. One that is wrong fails them all. */
export function validateCues(cues: unknown, duration = Number.POSITIVE_INFINITY): CaptionCue[] {
  if (!Array.isArray(cues) || cues.length > MOST) throw new Error('字幕数据无效')
  return cues
    .map((cue: Partial<CaptionCue> | null) => {
      const { start = Number.NaN, end = Number.NaN, text } = cue ?? {}
      const isTimed = Number.isFinite(start) && Number.isFinite(end) && start >= 0 && end > start
      if (!isTimed || typeof text !== 'string' || text.length > LONGEST) throw new Error('字幕时间或文字无效')
      return { start, end: Math.min(end, duration), text: text.trim() }
    })
    .filter(({ start, end, text }) => text && end > start)
    .sort((a, b) => a.start - b.start)
}

function parseTime(text: string): number {
  const [, hours = 0, minutes, seconds, thousandths] =
    /^(?:(\d+):)?([0-5]\d):([0-5]\d)[,.](\d{3})$/.exec(text.trim()) ?? []
  if (!minutes) throw new Error('字幕时间格式无效')
  return Number(hours) * 3600 + Number(minutes) * 60 + Number(seconds) + Number(thousandths) / 1000
}

/** Reads the text of an SRT or WebVTT file. */
export function parseSubtitles(text: string): CaptionCue[] {
  const content = text
    .replace(/^\uFEFF/, '')
    .replaceAll('\r', '')
    .replace(/^WEBVTT.*/, '')
    .trim()
  const cues = content.split(/\n\s*\n/).flatMap(block => {
    const lines = block.split('\n')
    const timing = lines.findIndex(line => line.includes('-->'))
    if (timing < 0) return []
    const [start = '', rest = ''] = lines[timing]!.split('-->')
    const [end = ''] = rest.trim().split(/\s/) // settings may follow it
    const words = lines
      .slice(timing + 1)
      .join('\n')
      .replace(/<[^>]*>/g, '')
    return [{ start: parseTime(start), end: parseTime(end), text: words }]
  })
  if (!cues.length) throw new Error('未找到 SRT / VTT 字幕时间轴')
  return validateCues(cues)
}

/** Carries captions from the materials to a cut made of parts of them. */
export function mapSourceCues(cues: readonly SourceCue[], clips: readonly SourceClip[]): CaptionCue[] {
  let duration = 0
  const shown = clips.flatMap(clip => {
    const shift = duration - clip.start
    duration += clip.end - clip.start + (clip.hold ?? 0)
    return cues
      .filter(({ assetId }) => assetId === clip.assetId)
      .map(({ start, end, text }) => ({
        start: Math.max(clip.start, start) + shift,
        end: Math.min(clip.end, end) + shift,
        text,
      }))
      .filter(({ start, end }) => end > start)
  })
  return validateCues(shown, duration)
}

export function withoutPunctuation(cues: unknown): CaptionCue[] {
  return validateCues(cues)
    .map(cue => ({
      ...cue,
      text: cue.text
        .replace(/[\p{P}\p{S}]/gu, '')
        .replace(/[ \t]+/g, ' ')
        .trim(),
    }))
    .filter(({ text }) => text)
}

/** The colour pairs of #RRGGBB in the order of ASS. */
const reversed = (color: string) => color.slice(5) + color.slice(3, 5) + color.slice(1, 3)

function assTime(seconds: number): string {
  const milliseconds = Math.round(seconds * 100) * 10
  return `${Math.floor(milliseconds / 3_600_000)}:${new Date(milliseconds).toISOString().slice(14, 22)}`
}

/**
 * An ASS file for a frame of this size. A style is completed as `subtitleStyle` does; without one, captions stand
 * plainly at the bottom. `platform` is the system whose fonts FFmpeg will find.
 */
export function ass(cues: unknown, width: number, height: number, style: object | undefined, platform: string): string {
  const look = style && subtitleStyle(style)
  const scale = Math.min(width, height) / 1080
  const size = Math.round(look ? look.size * scale : height * 0.045)
  const side = Math.round(width * 0.06)
  const font = {
    Name: 'Default',
    Fontname: fontName(look?.font ?? 'modern', platform),
    Fontsize: size,
    PrimaryColour: `&H00${look ? reversed(look.color) : 'FFFFFF'}`,
    SecondaryColour: '&H00FFFFFF',
    OutlineColour: `&H00${look ? reversed(look.outlineColor) : '000000'}`,
    BackColour: `&H80${look ? reversed(look.shadowColor) : '000000'}`,
    Bold: look?.bold ? -1 : 0,
    Italic: 0,
    Underline: 0,
    StrikeOut: 0,
    ScaleX: 100,
    ScaleY: 100,
    Spacing: 0,
    Angle: 0,
    BorderStyle: 1,
    Outline: look ? look.outline * scale : 2,
    Shadow: look ? look.shadow * scale : 0,
    Alignment: look ? 5 : 2, // the middle of the frame, or of its bottom
    MarginL: side,
    MarginR: side,
    MarginV: Math.round(height * 0.06),
    Encoding: 1,
  }

  const dialogue = ({ start, end, text }: CaptionCue): string[] => {
    const line = (layer: number, tags: string, words: string) =>
      `Dialogue: ${layer},${assTime(start)},${assTime(end)},Default,,0,0,0,,${tags && `{${tags}}`}${words.replaceAll('\n', '\\N')}`
    // Whatever could begin a tag or a line of the file goes.
    const plain = text.replace(/[{}\\]/g, '').replace(/\r\n?/g, '\n')
    if (!look) return [line(0, '', plain)]
    const placed = captionLayout(plain, width, height, size, look.x, look.y)
    const position = `\\pos(${Math.round(placed.x)},${Math.round(placed.y)})`
    if (!look.glow) return [line(0, position, placed.text)]
    const color = `&H${reversed(look.glowColor)}&`
    const halo = [
      position,
      `\\1c${color}\\3c${color}\\alpha&H70&\\4a&HFF&`,
      `\\bord${(look.outline + look.glow) * scale}\\blur${look.glow * scale}\\shad0`,
    ]
    return [line(0, halo.join(''), placed.text), line(1, position, placed.text)]
  }

  return [
    '[Script Info]',
    'ScriptType: v4.00+',
    `PlayResX: ${width}`,
    `PlayResY: ${height}`,
    'WrapStyle: 0',
    '[V4+ Styles]',
    `Format: ${Object.keys(font).join(', ')}`,
    `Style: ${Object.values(font).join(',')}`,
    '[Events]',
    'Format: Layer, Start, End, Style, Name, MarginL, MarginR, MarginV, Effect, Text',
    ...validateCues(cues).flatMap(dialogue),
  ].join('\n')
}
