// The video palettes: 24 colour sets, each in 4 finishes.

export type Texture = 'solid' | 'line' | 'grid' | 'paper'

/** Colours as #RRGGBB; the radius of panels is a fraction of the frame width. */
export interface VisualTheme {
  background: string
  panel: string
  text: string
  accent: string
  texture: Texture
  radius: number
}

export interface ColorTheme {
  id: string
  name: string
  category: '深色' | '浅色'
  theme: VisualTheme
}

const FINISHES: { texture: Texture; name: string; radius: number }[] = [
  { texture: 'solid', name: '纯色', radius: 0.025 },
  { texture: 'line', name: '细线', radius: 0.008 },
  { texture: 'grid', name: '网格', radius: 0.012 },
  { texture: 'paper', name: '纸感', radius: 0.025 },
]

/** The finish named here is the one that bears the bare id; it has a radius of its own. */
const PALETTES: [string, string, ColorTheme['category'], string, string, string, string, Texture, number][] = [
  ['sage', '鼠尾草', '深色', '#17201C', '#232F28', '#F2F5EF', '#B6CBA4', 'solid', 0.025],
  ['light', '素白', '浅色', '#F4F5F0', '#FFFFFF', '#26362B', '#587448', 'line', 0],
  ['tech', '深海科技', '深色', '#111D2D', '#1E3047', '#EDF5FF', '#88CDEB', 'grid', 0.012],
  ['warm', '暖杏', '浅色', '#EEE6D8', '#FFF8EE', '#44382C', '#8C674A', 'paper', 0.008],
  ['ink', '水墨', '浅色', '#F1F0EB', '#FFFFFF', '#252D2B', '#50645A', 'line', 0],
  ['navy', '午夜蓝', '深色', '#152335', '#24364D', '#EFF4FA', '#B4C9E5', 'line', 0.012],
  ['forest', '森林', '深色', '#101F1B', '#233D31', '#F0F5E9', '#B4CE8D', 'solid', 0.04],
  ['sand', '沙丘', '浅色', '#E9E0D0', '#FFF9EE', '#423C30', '#806746', 'paper', 0.04],
  ['plum', '暮紫', '深色', '#241D2B', '#3A2D44', '#F6EFF9', '#D4B8E3', 'solid', 0.025],
  ['copper', '古铜', '深色', '#271E19', '#403027', '#F7EDE3', '#DFB188', 'line', 0.008],
  ['mint', '薄荷', '浅色', '#E8F3EC', '#FAFFFB', '#21483A', '#34735A', 'solid', 0.04],
  ['coral', '珊瑚', '浅色', '#F5E8E3', '#FFF7F1', '#57352E', '#A34E3D', 'paper', 0.025],
  ['graphite', '石墨', '深色', '#191C20', '#2A2E34', '#F3F5F7', '#B5C3D8', 'solid', 0.025],
  ['obsidian', '黑金', '深色', '#1B1915', '#302C24', '#FFF8E6', '#D9BD7D', 'solid', 0.025],
  ['teal', '孔雀绿', '深色', '#102323', '#1C3938', '#EDF9F5', '#8AD6C1', 'solid', 0.025],
  ['olive', '橄榄', '深色', '#202419', '#343B28', '#F4F5E9', '#C9D68B', 'solid', 0.025],
  ['indigo', '靛青', '深色', '#191D35', '#2B3352', '#F2F3FF', '#B6C0FC', 'solid', 0.025],
  ['burgundy', '酒红', '深色', '#29191F', '#432832', '#FFF1F4', '#EDA9BE', 'solid', 0.025],
  ['cloud', '云雾灰', '浅色', '#EDF0F2', '#FFFFFF', '#29343C', '#526B80', 'solid', 0.025],
  ['ice', '冰川', '浅色', '#E6EFF4', '#F8FCFF', '#233B4C', '#356D90', 'solid', 0.025],
  ['lavender', '浅薰衣草', '浅色', '#EEEAF5', '#FCFAFF', '#443755', '#7B5696', 'solid', 0.025],
  ['peach', '蜜桃', '浅色', '#F5EAE0', '#FFFAF5', '#50392C', '#9B6242', 'solid', 0.025],
  ['lemon', '柠檬奶油', '浅色', '#F2F0DC', '#FFFEF5', '#45432A', '#72702E', 'solid', 0.025],
  ['sky', '晴空蓝', '浅色', '#E8EFFA', '#FBFDFF', '#283C5A', '#466CA1', 'solid', 0.025],
]

export const colorThemeCatalog: readonly ColorTheme[] = PALETTES.flatMap(
  ([base, name, category, background, panel, text, accent, ownTexture, ownRadius]) =>
    FINISHES.map(({ texture, name: finish, radius }) => {
      const own = texture === ownTexture
      return {
        id: own ? base : `${base}-${texture}`,
        name: `${name} · ${finish}`,
        category,
        theme: { background, panel, text, accent, texture, radius: own ? ownRadius : radius },
      }
    }),
)

export const colorThemes: Readonly<Record<string, VisualTheme>> = Object.fromEntries(
  colorThemeCatalog.map(({ id, theme }) => [id, theme]),
)
