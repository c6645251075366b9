import type { BillingCapability } from '../../../../shared/account/billing.ts'

// What an action will cost, in words, by the rules of the account's own price list. It never says how much is charged.

type Capability = 'copy' | 'select' | 'vision' | 'tts' | 'asr' | 'music'

const NAMES: Record<Capability, string> = {
  copy: '文案',
  select: '选片',
  vision: '视频理解',
  tts: '配音',
  asr: '字幕识别',
  music: '音乐',
}

/** What the price list of creating calls the same work. */
const SAME: Partial<Record<Capability, BillingCapability>> = {
  copy: 'SCRIPT',
  vision: 'VIDEO_UNDERSTAND',
  tts: 'SPEECH',
  asr: 'ASR',
  music: 'MUSIC',
}

const UNITS = { CALL: ' 次', CHAR: ' 字', CHARACTER: ' 字', SECOND: ' 秒' }

interface Rule {
  credits: number
  quantity: number
  unit: keyof typeof UNITS
}

export type Rules = readonly { capability?: string; configured?: boolean; [field: string]: unknown }[]

const isWhole = (value: unknown, least: number) =>
  Number.isInteger(value) && (value as number) >= least && (value as number) <= 1_000_000

function ruleOf(rules: Rules, wanted: Capability): Rule | undefined {
  const named = (name?: string) => rules.find(({ capability }) => name && capability === name)
  const rule = named(wanted) ?? named(SAME[wanted])
  const isValid = rule?.configured === true && isWhole(rule.credits, 0) && isWhole(rule.quantity, 1)
  return isValid && String(rule.unit) in UNITS ? (rule as unknown as Rule) : undefined
}

export function priceLine(rules: Rules, capability: Capability, amount = 0): string {
  const name = NAMES[capability]
  const rule = ruleOf(rules, capability)
  if (!rule) return `${name}单价待同步（后台尚未提供有效计费规则，请刷新账号）`
  const { credits, quantity, unit } = rule
  if (unit === 'CALL' && quantity === 1) return `${name}每次 ${credits} 积分`
  if (amount > 0 && Number.isFinite(amount)) return `${name}本次约 ${Math.ceil(amount / quantity) * credits} 积分`
  return `${name}每 ${quantity}${UNITS[unit]} ${credits} 积分（每次调用向上取整）`
}

/** What is known of what the action would work on. */
export interface Facts {
  /** Characters to speak, or seconds to make. */
  amount?: number
  /** Works that words are written for. */
  works?: { count: number; imported: boolean }
  /** Videos that nobody has looked into yet. */
  unseen?: number
  /** How many videos a batch makes. */
  videos?: number
}

interface Hint {
  uses: Capability[]
  /** Priced by the amount. */
  measures?: Capability
  /** Looks into videos too, if there are any. */
  looks?: (facts: Facts) => boolean
  notes?: (facts: Facts, rules: Rules) => string[]
}

const PIECE = 30 // seconds of video that are understood at a time
const PER_SHOT = '配音和字幕按每个镜头分别计费、向上取整；字数和音频时长未定时无法固定总额'

const understanding: Hint = {
  uses: ['vision'],
  notes({ amount = 0 }, rules) {
    const rule = ruleOf(rules, 'vision')
    return rule?.unit === 'CALL' && amount > 0
      ? [`当前视频按 30 秒分段，约 ${Math.ceil(amount / PIECE) * rule.credits} 积分`]
      : []
  },
}
const words: Hint = {
  uses: ['copy'],
  looks: ({ works }) => !!works?.imported,
  notes: ({ works }, rules) => [
    works?.imported
      ? '导入作品先做视频理解，每 30 秒一段；已得到的分析结果复用'
      : `无文案或素材内容的作品，可能另需视频理解：${priceLine(rules, 'vision')}，每 30 秒一段`,
    ...(works && works.count > 1 ? [`当前 ${works.count} 个作品分别计费`] : []),
    '查询原调用编号和复用已有结果不重复扣分',
  ],
}
const unseen = ({ unseen = 0 }: Facts) => unseen > 0
const unseenNote = (facts: Facts) => (unseen(facts) ? [`${facts.unseen} 个素材仍需视频理解，每 30 秒一段`] : [])
const again: Hint = {
  uses: ['copy', 'select', 'tts', 'asr', 'vision'],
  notes: () => [
    PER_SHOT,
    '仅未完成步骤可能再次调用；已完成步骤复用，原调用编号查询不重复扣分',
    '未完成的素材分析另按视频理解规则，每 30 秒一段',
  ],
}
const rewriting: Hint = { uses: ['copy', 'select'] }

const HINTS: Record<string, Hint> = {
  'persona-generate': { uses: ['copy'] },
  'copy-create': { uses: ['copy', 'select'] },
  'content-analyze': understanding,
  'analysis-retry': understanding,
  import: { uses: ['vision'], notes: () => ['导入后自动理解视频，每 30 秒一段；素材数量和时长确定后按实际调用计费'] },
  'speech-create': { uses: ['tts'], measures: 'tts' },
  'subtitles-asr': { uses: ['asr'] },
  'publish-ai-current': words,
  'publish-batch-ai': words,
  'work-publish-ai': words,
  'creation-batch-submit': {
    uses: ['copy', 'select', 'tts', 'asr'],
    looks: unseen,
    notes: facts => [
      facts.videos ? `当前 ${facts.videos} 条作品分别计费` : '按有效作品条数分别计费',
      PER_SHOT,
      ...unseenNote(facts),
    ],
  },
  'ai-create': { uses: ['tts', 'asr'], looks: unseen, notes: facts => [PER_SHOT, ...unseenNote(facts)] },
  'creation-queue-retry': again,
  retry: again,
  'creation-edit-rewrite': { ...rewriting, notes: () => ['打开确认后再提交模型调用'] },
  'creation-edit-rewrite-confirm': rewriting,
  'creation-edit-regenerate': { uses: ['tts', 'asr'], notes: () => [PER_SHOT] },
}

/** The lines about an action; nothing for one that costs nothing or isn't paid work. */
export function creditHint(action: string, rules: Rules, facts: Facts = {}): string[] {
  const hint = Object.hasOwn(HINTS, action) ? HINTS[action] : undefined
  if (!hint) return []
  const { uses, measures, looks, notes } = hint
  const all = [...uses, ...(looks?.(facts) ? ['vision' as const] : [])]
  if (all.every(capability => ruleOf(rules, capability)?.credits === 0)) return []
  const lines = all.map(capability => priceLine(rules, capability, capability === measures ? facts.amount : undefined))
  return [...lines, ...(notes?.(facts, rules) ?? []), '积分按实际调用结算']
}
