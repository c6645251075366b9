import { colorThemes, type Texture, type VisualTheme } from './color-themes.ts'
import type { VisualElementSelection } from './visual-elements.ts'

// The colours that one video wears: from the catalogue, of the user's own, or proposed for its content.

const DARK_INK = '#17201C'
const LIGHT_INK = '#F2F5EF'
const TEXTURES: unknown[] = ['solid', 'line', 'grid', 'paper'] satisfies Texture[]

/** Relative luminance and contrast as WCAG 2 defines them. */
function luminance(color: string): number {
  const [red, green, blue] = [1, 3, 5].map(at => {
    const c = Number.parseInt(color.slice(at, at + 2), 16) / 255
    return c <= 0.04045 ? c / 12.92 : ((c + 0.055) / 1.055) ** 2.4
  }) as [number, number, number]
  return 0.2126 * red + 0.7152 * green + 0.0722 * blue
}

export function contrast(a: string, b: string): number {
  const [dark, light] = [luminance(a), luminance(b)].sort((x, y) => x - y) as [number, number]
  return (light + 0.05) / (dark + 0.05)
}

/** The colours of a choice; `generated` is the proposal that belongs to a "smart" theme. */
export function resolveVisualTheme(selection: VisualElementSelection, generated?: unknown): VisualTheme {
  if (selection.theme === 'smart' && generated) return validateGeneratedTheme(generated)
  const theme = { ...(colorThemes[selection.theme] ?? colorThemes.sage!), ...selection.customColors }
  if (!selection.customColors) return theme
  const text = luminance(theme.panel) > 0.3 ? DARK_INK : LIGHT_INK
  return { ...theme, text, accent: contrast(theme.accent, theme.panel) < 3 ? text : theme.accent }
}

/** Checks a proposed theme and makes its text readable. */
export function validateGeneratedTheme(raw: unknown): VisualTheme {
  if (!raw || typeof raw !== 'object' || Array.isArray(raw)) throw new Error('AI 配色方案不完整，请重新生成')
  const { texture, radius, ...colors } = raw as Record<string, unknown>
  const color = (name: string) => {
    const value = colors[name]
    if (typeof value !== 'string' || !/^#[0-9a-f]{6}$/i.test(value)) throw new Error('AI 配色方案的颜色无效')
    return value.toUpperCase()
  }
  const [background, panel, accent] = [color('background'), color('panel'), color('accent')]
  let text = color('text')
  if (!TEXTURES.includes(texture) || typeof radius !== 'number' || !(radius >= 0 && radius <= 0.06))
    throw new Error('AI 质感方案无效')

  const readability = (ink: string) => Math.min(contrast(ink, background), contrast(ink, panel))
  if (readability(text) < 4.5) text = readability('#FFFFFF') >= readability('#000000') ? '#FFFFFF' : '#000000'
  if (readability(text) < 4.5) throw new Error('AI 配色方案对比度不足，请重新生成')
  return {
    background,
    panel,
    text,
    accent: readability(accent) < 3 ? text : accent,
    texture: texture as Texture,
    radius,
  }
}
