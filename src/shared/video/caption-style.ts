import { fontFamily, subtitleStyle } from './subtitle-styles.ts'
import type { SubtitleCue, SubtitlePreset } from './subtitle-types.ts'

/** How the letters of one caption look: its own style over the preset. Names and values are those of style sheets. */
export function captionStyle(
  cue: Pick<SubtitleCue, 'style'>,
  preset: Partial<SubtitlePreset> | undefined,
  width: number,
  height: number,
): Record<string, string> {
  const style = subtitleStyle({ ...preset, ...cue.style })
  const scale = Math.min(width, height) / 1080
  return {
    color: style.color,
    'font-family': fontFamily(style.font),
    'font-weight': style.bold ? '700' : '500',
    // Half of a stroke lies under the letters.
    '-webkit-text-stroke': `${2 * style.outline * scale}px ${style.outlineColor}`,
    'text-shadow': [
      `0 ${Math.max(1, (style.shadow * scale) / 2)}px ${Math.max(2, style.shadow * scale)}px ${style.shadowColor}`,
      ...(style.glow ? [1, 2].map(times => `0 0 ${style.glow * scale * times}px ${style.glowColor}`) : []),
    ].join(', '),
    // A ground in the colour of the edge keeps them legible on anything.
    background: `${style.outlineColor}C4`,
    padding: '0.12em 0.5em',
  }
}
