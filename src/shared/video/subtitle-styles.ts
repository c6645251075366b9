import type { SubtitleFont, SubtitlePreset, SubtitleStyle } from './subtitle-types.ts'

// The fonts and caption presets that the user chooses from, and the check of a style made from them.

const FALLBACK = 'Noto Sans CJK SC'
const SERIF_FALLBACK = 'Noto Serif CJK SC'

const familyList = (...families: string[]) =>
  [...[...new Set(families)].map(family => JSON.stringify(family)), 'sans-serif'].join(',')

/** `instead`: what other systems have, and a Windows to which no office package has brought its fonts. */
const font = (id: string, name: string, darwin: string, win32 = darwin, ...instead: string[]): SubtitleFont => ({
  id,
  name,
  darwin,
  win32,
  css: familyList(darwin, win32, ...instead, FALLBACK),
})

export const fonts: readonly SubtitleFont[] = [
  font('modern', '现代黑体', 'PingFang SC', 'Microsoft YaHei'),
  font('classic', '经典宋体', 'Songti SC', 'SimSun', SERIF_FALLBACK),
  font('handwritten', '柔和楷体', 'Kaiti SC', 'KaiTi'),
  font('rounded', '圆润黑体', 'Heiti SC', 'Microsoft YaHei'),
  font('fangsong', '仿宋', 'STFangsong', 'FangSong', SERIF_FALLBACK),
  font('serif-cn', '华文宋体', 'STSong', 'STSong', 'SimSun', SERIF_FALLBACK),
  font('kai-cn', '华文楷体', 'STKaiti', 'STKaiti', 'KaiTi'),
  font('arial', 'Arial', 'Arial'),
  font('helvetica', 'Helvetica', 'Helvetica', 'Arial'),
  font('times', 'Times New Roman', 'Times New Roman'),
  font('georgia', 'Georgia', 'Georgia'),
  font('verdana', 'Verdana', 'Verdana'),
  font('trebuchet', 'Trebuchet MS', 'Trebuchet MS'),
  font('courier', 'Courier New', 'Courier New'),
  font('palatino', 'Palatino', 'Palatino', 'Palatino Linotype'),
]

type PresetRow = [string, string, string, number, string, boolean, number, number, string]

export const presets: readonly SubtitlePreset[] = (
  [
    ['clean', '清爽白字', 'modern', 48, '#FFFFFF', false, 0.88, 2, '#000000'],
    ['cinema', '电影旁白', 'classic', 46, '#FFFFFF', false, 0.84, 1.5, '#252525'],
    ['bold', '醒目大字', 'modern', 60, '#FFFFFF', true, 0.82, 3, '#182239'],
    ['yellow', '暖黄重点', 'modern', 52, '#FFE57A', true, 0.86, 2.5, '#242424'],
    ['blue', '蓝白清新', 'rounded', 48, '#DCEBFF', true, 0.87, 2, '#204875'],
    ['warm', '温柔日常', 'handwritten', 50, '#FFF1DC', false, 0.86, 2, '#51443E'],
    ['mint', '薄荷轻盈', 'rounded', 48, '#B6F8D5', false, 0.86, 2, '#173D35'],
    ['pink', '甜美粉色', 'rounded', 52, '#FFC3DB', true, 0.85, 2.5, '#553147'],
    ['documentary', '纪实叙述', 'modern', 42, '#FFFFFF', false, 0.9, 2, '#242424'],
    ['poetry', '诗意留白', 'classic', 48, '#FFFFFF', false, 0.5, 1.5, '#32323D'],
    ['title', '顶部标题', 'modern', 56, '#FFFFFF', true, 0.16, 3, '#20314D'],
    ['orange', '活力橙黄', 'modern', 56, '#FFD6A1', true, 0.83, 3, '#753F25'],
    ['classic-white', '经典白字', 'modern', 54, '#FFFFFF', true, 0.85, 3.5, '#202020'],
    ['orange-pop', '高级橙白', 'modern', 56, '#FF9E45', true, 0.84, 3, '#251B18'],
    ['gold-highlight', '黄字醒目', 'modern', 58, '#FFE15A', true, 0.84, 3.5, '#171717'],
    ['brush-gold', '书法鎏金', 'handwritten', 56, '#FFE59B', true, 0.84, 2, '#544025'],
    ['retro-gold', '复古金字', 'classic', 54, '#E8C478', true, 0.85, 2, '#30271F'],
    ['lemon-bold', '柠黄黑边', 'modern', 60, '#FFF2A6', true, 0.83, 4, '#151515'],
    ['red-white', '朱红白边', 'modern', 56, '#D93C47', true, 0.84, 2.5, '#FFFFFF'],
    ['pink-script', '樱粉手写', 'handwritten', 54, '#FFD0E6', true, 0.84, 2, '#5C3559'],
    ['amber-title', '琥珀标题', 'modern', 58, '#FFB940', true, 0.18, 3, '#34200C'],
    ['violet-white', '紫韵白字', 'rounded', 54, '#FFFFFF', true, 0.85, 3, '#66518D'],
    ['cyan-white', '冰蓝描边', 'modern', 54, '#C7F4FF', true, 0.85, 3, '#173B55'],
    ['cream-soft', '奶油柔光', 'rounded', 52, '#FFF0CC', true, 0.85, 2.5, '#655041'],
  ] satisfies PresetRow[]
).map(([id, name, font, size, color, bold, y, outline, outlineColor]) => ({
  id,
  name,
  font,
  size,
  color,
  bold,
  x: 0.5,
  y,
  outline,
  outlineColor,
}))

const within = (low: number, high: number) => (value: unknown) =>
  typeof value === 'number' && value >= low && value <= high
const isColor = (value: unknown) => typeof value === 'string' && /^#[0-9a-f]{6}$/i.test(value)

/** Every field of a style but the preset it started from, in the order in which a style is stored. */
const FIELDS: Record<Exclude<keyof SubtitleStyle, 'presetId'>, (value: unknown) => boolean> = {
  font: value => typeof value === 'string' && (fonts.some(({ id }) => id === value) || !!systemFontName(value)),
  size: within(20, 96),
  color: isColor,
  bold: value => typeof value === 'boolean',
  x: within(0.05, 0.95),
  y: within(0.05, 0.95),
  outline: within(0, 6),
  outlineColor: isColor,
  shadow: within(0, 12),
  shadowColor: isColor,
  glow: within(0, 12),
  glowColor: isColor,
}
const EFFECTS = { shadow: 0, shadowColor: '#000000', glow: 0, glowColor: '#FFFFFF' }

/** Completes and checks a style: a preset's id with the fields that differ from it; a whole preset will do too. */
export function subtitleStyle(input: object): SubtitleStyle {
  const given: Record<string, unknown> = { ...input }
  const preset = presets.find(({ id }) => id === given.presetId)
  const all: Record<string, unknown> = { ...EFFECTS, ...(preset ?? presets[0]), ...given }
  const style = Object.entries(FIELDS).map(([field, valid]) => {
    const value = all[field]
    if (!valid(value)) throw new Error('字幕样式无效，请检查字号、颜色、描边与光影设置')
    return [field, valid === isColor ? String(value).toUpperCase() : value]
  })
  return { presetId: preset?.id ?? '', ...Object.fromEntries(style) }
}

const validFamily = (family: string) =>
  family === family.trim() &&
  family.length >= 1 &&
  family.length <= 128 &&
  // biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is refused
  !/[\u0000-\u001f\u007f,;{}\\]/.test(family)

/** A font that is installed on the user's machine, under an id that carries its name. */
export function systemFont(family: string): SubtitleFont {
  if (!validFamily(family)) throw new Error('本机字体名称无效')
  const bytes = String.fromCharCode(...new TextEncoder().encode(family))
  const id = `system:${btoa(bytes).replaceAll('+', '-').replaceAll('/', '_').replaceAll('=', '')}`
  return {
    id,
    name: `${family}（本机）`,
    darwin: family,
    win32: family,
    linux: family,
    css: familyList(family),
    local: true,
  }
}

export function systemFontName(id: string): string | undefined {
  const [, encoded] = /^system:([\w-]{1,684})$/.exec(id) ?? []
  if (!encoded || encoded.length % 4 === 1) return undefined
  const bytes = Uint8Array.from(atob(encoded.replaceAll('-', '+').replaceAll('_', '/')), char => char.charCodeAt(0))
  const family = new TextDecoder().decode(bytes)
  return validFamily(family) && systemFont(family).id === id ? family : undefined
}

/** The family of a font id on one operating system. Documents use `fontFamily`, which is right on all of them. */
export function fontName(id: string, platform: string): string {
  const row = fonts.find(candidate => candidate.id === id)
  const family = platform === 'darwin' ? row?.darwin : platform === 'win32' ? row?.win32 : undefined
  return family ?? systemFontName(id) ?? FALLBACK
}

/** The family list of a font id for a style sheet. */
export function fontFamily(id: string): string {
  const family = systemFontName(id)
  return fonts.find(candidate => candidate.id === id)?.css ?? familyList(family ?? FALLBACK, FALLBACK)
}
