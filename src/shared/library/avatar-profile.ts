// The person that a digital presenter is made after: what can be chosen, and what is valid.

type Choice = readonly [value: string, label: string]

export interface ProfileField {
  key: string
  label: string
  /** The only allowed values. */
  options?: readonly Choice[]
  /** Any text is allowed beside these. */
  suggestions?: readonly string[]
  placeholder?: string
}

const fields = [
  {
    key: 'gender',
    label: '性别',
    options: [
      ['FEMALE', '女性'],
      ['MALE', '男性'],
    ],
  },
  {
    key: 'nationality',
    label: '国别／地区',
    suggestions: '中国 日本 韩国 新加坡 美国 英国 法国 德国 印度 巴西 其他'.split(' '),
  },
  {
    key: 'age_range',
    label: '年龄',
    options: [
      ['20-25', '20–25 岁'],
      ['26-30', '26–30 岁'],
      ['31-40', '31–40 岁'],
      ['41-50', '41–50 岁'],
    ],
  },
  {
    key: 'hairstyle',
    label: '发型',
    suggestions: '披肩直发 利落短发 微卷中长发 低马尾 齐肩直发 柔和大波浪 整洁背头 整齐侧分 低盘发'.split(' '),
  },
  { key: 'hair_color', label: '发色', suggestions: '黑色 深棕色 栗棕色 巧克力棕 浅棕色 金棕色 银灰色'.split(' ') },
  {
    key: 'clothing',
    label: '服饰',
    suggestions: [
      '米白衬衫与鼠尾草绿针织外套',
      '深色西装与白衬衫',
      '浅色休闲衬衫',
      '藏蓝商务套装',
      '米色针织衫',
      '白色圆领T恤',
      '浅灰高领毛衣',
      '蓝色牛仔衬衫',
      '黑色简约连衣裙',
      '中式立领上衣',
      '浅咖色休闲外套',
      '运动休闲上衣',
    ],
  },
  { key: 'makeup', label: '妆容', suggestions: '轻薄底妆 不化妆 精致职业妆'.split(' ') },
  { key: 'temperament', label: '气质', suggestions: '亲切温和 自信专业 温柔知性 阳光活泼'.split(' ') },
  {
    key: 'scene',
    label: '场景',
    suggestions: [
      '温暖简洁的书房',
      '明亮现代演播室',
      '整洁的办公空间',
      '窗边明亮客厅',
      '简约纯色背景',
      '温暖的咖啡馆',
      '干净的产品展示空间',
      '柔和虚化的绿植背景',
    ],
  },
  {
    key: 'shot',
    label: '构图',
    options: [
      ['FRONT_HALF', '正面半身'],
      ['FRONT_WAIST', '正面腰部以上'],
    ],
  },
  { key: 'face_shape', label: '脸型', suggestions: '鹅蛋脸 柔和瓜子脸 圆脸 轮廓分明的方脸'.split(' ') },
  { key: 'skin_tone', label: '肤色', suggestions: '浅米色 米色 小麦色 浅棕色 深棕色 深褐色'.split(' ') },
  { key: 'body_type', label: '体态', suggestions: '匀称 清瘦 健美 丰满'.split(' ') },
  { key: 'expression', label: '表情', suggestions: '轻微微笑 沉稳专注 轻松愉悦 温柔友善'.split(' ') },
  { key: 'accessories', label: '配饰', suggestions: '无配饰 细框眼镜 小巧耳饰 简约项链'.split(' ') },
  { key: 'lighting', label: '光线', suggestions: '柔和窗光 明亮演播室光 温暖室内光 柔和侧光'.split(' ') },
  { key: 'posture', label: '姿态', suggestions: '端正坐姿 双脚平行站立'.split(' ') },
  {
    key: 'appearance',
    label: '五官观感',
    suggestions: '平直眉、杏仁眼 弯眉、双眼皮 剑眉、单眼皮 浓眉、大眼 细眉、丹凤眼 浓眉、内双眼皮'.split(' '),
  },
  { key: 'description', label: '补充设定', placeholder: '补充人物特征或画面要求' },
] as const satisfies ProfileField[]

export const profileFields: readonly ProfileField[] = fields

type ProfileKey = (typeof fields)[number]['key']
export type PersonProfile = Record<ProfileKey, string>

const OPTIONAL = new Set(['appearance', 'description'])

/** The person that a new draft starts from: each field's first choice, but for two. */
export function defaultPerson(): PersonProfile {
  const first = ({ key, options, suggestions }: ProfileField) => [key, options?.[0]?.[0] ?? suggestions?.[0] ?? '']
  return { ...Object.fromEntries(profileFields.map(first)), age_range: '26-30', skin_tone: '米色' } as PersonProfile
}

/** Gives exactly the known fields, trimmed; fails with the first one that has to be corrected. */
export function normalizePerson(input: unknown): PersonProfile {
  if (!input || typeof input !== 'object' || Array.isArray(input)) throw new Error('人物设定无效')
  const given = input as Record<string, unknown>
  const checked = profileFields.map(({ key, label, options }) => {
    const value = given[key]
    const isValid =
      typeof value === 'string' &&
      value.length <= (key === 'nationality' ? 60 : 200) &&
      (!options || options.some(([allowed]) => allowed === value)) &&
      (value.trim() !== '' || OPTIONAL.has(key))
    if (!isValid) throw new Error(`请完善${label}`)
    return [key, value.trim()]
  })
  return Object.fromEntries(checked)
}

/** Characters that fit into a presenter's clip, by its seconds. */
export const narrationLimits: Readonly<Record<number, number>> = { 5: 20, 10: 40, 15: 60 }

export const narrationLength = (text: string | null | undefined): number => [...(text ?? '').replace(/\s/g, '')].length

export function validateNarration(text: string, duration: number): string {
  const limit = narrationLimits[duration]
  if (!limit) throw new Error('请选择5秒、10秒或15秒')
  if (!/[\u3400-\u9fff]/.test(text)) throw new Error('请填写中文口播旁白')
  if (narrationLength(text) > limit) throw new Error(`${duration}秒旁白最多${limit}字，请缩短旁白或增加时长`)
  return text.trim()
}

/** Sets a field of the page's draft of a digital person. */
export function applyAvatarField<D extends object>(draft: D, field: string, value: unknown): D {
  if (field === 'duration' && !narrationLimits[Number(value)]) throw new Error('请选择视频时长')
  if (field === 'resolution' && value !== '768P' && value !== '2K') throw new Error('请选择视频清晰度')
  return Object.assign(draft, { [field]: field === 'duration' ? Number(value) : value })
}
