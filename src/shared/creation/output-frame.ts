/** The canvas of a creation's video; frames of made videos carry no source sizes. */
export interface OutputFrame {
  known: boolean
  profile: 'portrait' | 'square' | 'landscape'
  ratio: string
  width: number
  height: number
  fit: 'contain'
  paddingMode: 'background'
  sourceWidth?: number
  sourceHeight?: number
  sourceRatio?: string
  needsPadding?: boolean
  label?: string
}

const PROFILES = [
  { profile: 'portrait', ratio: '9:16', across: 9, down: 16, largestUnit: 120, name: '竖版' },
  { profile: 'square', ratio: '1:1', across: 1, down: 1, largestUnit: 1080, name: '方形' },
  { profile: 'landscape', ratio: '16:9', across: 16, down: 9, largestUnit: 120, name: '横版' },
] as const

const divisor = (a: number, b: number): number => (b ? divisor(b, a % b) : a)

/** The canvas that comes nearest to the shape of a presenter's video, unless another one is wanted. */
export function deriveOutputFrame(
  resource: { metadata?: { width?: unknown; height?: unknown } },
  wanted?: OutputFrame['profile'],
): OutputFrame {
  const [width, height] = [Number(resource.metadata?.width), Number(resource.metadata?.height)]
  const fitting = { fit: 'contain', paddingMode: 'background' } as const
  if (!(Number.isFinite(width) && Number.isFinite(height) && width >= 2 && height >= 2))
    return {
      known: false,
      profile: 'portrait',
      ratio: '9:16',
      width: 0,
      height: 0,
      sourceWidth: 0,
      sourceHeight: 0,
      sourceRatio: '',
      needsPadding: false,
      ...fitting,
      label: '等待识别视频尺寸',
    }
  const [sourceWidth, sourceHeight] = [Math.round(width), Math.round(height)]
  const distance = ({ across, down }: (typeof PROFILES)[number]) =>
    Math.abs(Math.log(sourceWidth / sourceHeight / (across / down)))
  // Between two shapes that are equally near, an upright source takes the narrower one.
  const inOrder = sourceHeight > sourceWidth ? PROFILES : PROFILES.toReversed()
  const nearest =
    PROFILES.find(({ profile }) => profile === wanted) ??
    inOrder.reduce((best, other) => (distance(other) < distance(best) - 1e-10 ? other : best))
  const { profile, ratio, across, down, largestUnit, name } = nearest
  const unit = Math.min(largestUnit, Math.max(sourceWidth, sourceHeight) / Math.max(across, down))
  const evenUnit = Math.max(2, Math.floor(unit / 2) * 2)
  const needsPadding = distance(nearest) > 0.002
  const shared = divisor(sourceWidth, sourceHeight)
  return {
    known: true,
    profile,
    ratio,
    width: across * evenUnit,
    height: down * evenUnit,
    sourceWidth,
    sourceHeight,
    sourceRatio: `${sourceWidth / shared}:${sourceHeight / shared}`,
    needsPadding,
    ...fitting,
    label: `${name} ${ratio}${needsPadding ? ' · 自动补齐背景' : ''}`,
  }
}
