export const KEEP_THEME = '沿用视觉主题'

/** Added to the planning rules when only a span of the narration is asked for. */
export const spanRule = (theme?: unknown): string =>
  '本次只编排所给时间段：segmentStart与segmentEnd使用本段从0开始的段落编号，人物与画面须与全片其他段落保持连贯。' +
  (theme ? `${KEEP_THEME} ${JSON.stringify(theme)}` : '')

/** Sent after a reply that failed its check. */
export const correction = (error: string, segments: number): string =>
  `上一次返回未通过检查：${error}。请只返回完整JSON；scenes必须是列表，段落编号从0到${segments - 1}，不能只有标题或插入素材。`
