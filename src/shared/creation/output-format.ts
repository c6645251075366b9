// The frame of a video that is put together from clips: its ratio and size, how a clip fills it, where a caption stands.

export interface ResolutionPreset {
  id: string
  name: string
  short: number // pixels of the shorter side
}

export const resolutionPresets: readonly ResolutionPreset[] = [
  { id: '720p', name: '720p', short: 720 },
  { id: '1080p', name: '1080p', short: 1080 },
  { id: '1440p', name: '2K · 1440p', short: 1440 },
  { id: '2160p', name: '4K · 2160p', short: 2160 },
]

const presetOf = (value: unknown) => resolutionPresets.find(({ id }) => id === value)

export const validResolution = (value: unknown): boolean => !!presetOf(value)

export const resolutionOptions = (): { id: string; name: string }[] =>
  resolutionPresets.map(({ id, name }) => ({ id, name }))

export const resolutionLabel = (value: unknown): string => presetOf(value)?.name ?? String(value ?? '')

/** Both terms of a ratio such as "9:16", unless it is malformed or more than four times as long as wide. */
export function ratioParts(value: unknown): [width: number, height: number] | null {
  const [, width, height] = (/^(\d{1,3}):(\d{1,3})$/.exec(String(value)) ?? []).map(Number)
  const shape = width! / height!
  return shape >= 0.25 && shape <= 4 ? [width!, height!] : null
}

/** Width and height in pixels; without a valid ratio those of 16:9. */
export function outputDimensions(config: { resolution: unknown; ratio?: unknown }): [width: number, height: number] {
  const preset = presetOf(config.resolution)
  if (!preset) throw new Error('视频分辨率无效')
  const [width, height] = ratioParts(config.ratio) ?? [16, 9]
  const { short } = preset
  return width < height ? [short, even((short * height) / width)] : [even((short * width) / height), short]
}

const even = (side: number) => Math.round(side / 2) * 2 // video is encoded with half the colour points

interface ProjectAsset {
  state?: string
  metadata?: { video?: boolean; width?: number; height?: number }
}

/** The shape that most of a project's videos have. */
export function suggestedRatio(assets: readonly ProjectAsset[] = []): string {
  const counts = { '16:9': 0, '9:16': 0, '1:1': 0 }
  for (const { state, metadata: { video, width, height } = {} } of assets) {
    if (state !== '可用' || !video || !width || !height) continue
    const shape = width / height
    counts[shape > 1.15 ? '16:9' : shape < 0.87 ? '9:16' : '1:1']++
  }
  return Object.entries(counts).reduce((most, next) => (next[1] > most[1] ? next : most))[0]
}

/** A lying picture fills an upright frame and loses its sides; any other one is shown whole. */
export function frameMode(ratio: unknown, sourceWidth?: number, sourceHeight?: number): 'cover' | 'contain' {
  const [width, height] = ratioParts(ratio) ?? [1, 1]
  return width < height && (sourceWidth ?? 0) > (sourceHeight ?? 0) ? 'cover' : 'contain'
}

/** Widths in em, generous enough for any font that a caption may have. */
const emOf = (char: string) => (/[\u2e80-\uffff]/u.test(char) ? 1.08 : 0.68)

/** Breaks a caption into lines and gives the centre of their block in pixels, moved inside the margins of the frame. */
export function captionLayout(text: string, width: number, height: number, size: number, x: number, y: number) {
  const capacity = (width * 0.86) / size
  const lines: string[] = []
  let [line, used, longest] = ['', 0, 1]
  const endLine = () => {
    lines.push(line)
    longest = Math.max(longest, used)
    line = ''
    used = 0
  }
  for (const char of text) {
    const isBreak = char === '\n'
    if (isBreak || (line && used + emOf(char) > capacity)) endLine()
    if (isBreak) continue
    line += char
    used += emOf(char)
  }
  if (line) endLine()

  const inside = (wished: number, length: number, block: number) =>
    Math.min(length * 0.94 - block / 2, Math.max(length * 0.06 + block / 2, wished * length))
  return {
    text: lines.join('\n'),
    x: inside(x, width, longest * size),
    y: inside(y, height, lines.length * size * 1.35),
  }
}
