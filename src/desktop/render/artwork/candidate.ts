import type { Artwork } from '../../../shared/video/generated-artwork.ts'
import { withoutFence } from '../planning/storyboard-chunks.ts'
import { checkScript } from './script-rules.ts'

// What the language model hands in: a text that holds a drawing and its script. Nothing in it has run yet.

const FIELDS = ['html', 'css', 'js'] as const
type Field = (typeof FIELDS)[number]
const LONGEST: Record<Field, number> = { html: 100_000, css: 40_000, js: 60_000 }

/** The JSON of a reply; what isn't JSON fails with the parser's words, which tell the model where. */
export const parseContent = (text: string): unknown => JSON.parse(withoutFence(text))

const MOST_EDITS = 32
const LONGEST_EDIT = 100_000

/** Puts a reply's corrections into a candidate; each has to name one place only. */
export function applyRepair(content: string, patch: unknown): string {
  const candidate = parseContent(content) as Record<string, string>
  const edits = (patch as { edits?: unknown } | null)?.edits
  if (!Array.isArray(edits) || !edits.length || edits.length > MOST_EDITS) throw new Error('动效修正未提供有效修改')
  for (const edit of edits) {
    const { field, find, replace } = (edit ?? {}) as Record<string, unknown>
    const sound = FIELDS.some(one => one === field) && typeof find === 'string' && find && typeof replace === 'string'
    if (!sound || replace.length > LONGEST_EDIT) throw new Error('动效修正格式无效')
    const [before, ...after] = String(candidate[field as Field] ?? '').split(find)
    if (after.length !== 1) throw new Error('动效修正未准确定位原代码')
    if (find === replace) throw new Error('动效修正没有改变代码')
    candidate[field as Field] = before + replace + after[0]
  }
  return JSON.stringify(candidate)
}

const FORBIDDEN_TAGS =
  /<\s*\/?\s*(?:script|style|iframe|object|embed|link|base|meta|video|audio|form|input|button|a|html|head|body)(?![\w-])/i
const HANDLER = /\bon\w+\s*=/i
const SOURCE = /\bsrc(?:set)?\s*=/i
const OUTWARD_LINK = /\bhref\s*=(?!\s*["']?#)/i
const OUTWARD_STYLE = /<\/?\s*style|<\/\s*script|@import|@keyframes|\banimation\s*:|url\((?!\s*["']?\s*#)/i

/** Reads a candidate and refuses whatever has no place in a drawing. The first fault decides. */
export function validate(raw: unknown, materials: { id: string }[]): Artwork {
  if (!raw || typeof raw !== 'object') throw new Error('专属动效结构无效')
  const given = raw as Record<string, unknown>
  for (const field of FIELDS) {
    const text = given[field]
    if (typeof text !== 'string' || !text.trim() || text.length > LONGEST[field])
      throw new Error(`专属动效的${field}缺失或过长`)
  }
  const { html, css, js } = given as Record<Field, string>
  if ([FORBIDDEN_TAGS, HANDLER, SOURCE].some(rule => rule.test(html)))
    throw new Error('专属动效包含未经允许的标签或资源')
  if (OUTWARD_STYLE.test(css) || OUTWARD_LINK.test(html)) throw new Error('专属动效引用了外部资源或独立动画')
  const assetIds = [...new Set([...html.matchAll(/\bdata-asset\s*=\s*(["'])(.*?)\1/gi)].map(([, , id]) => id!))]
  if (assetIds.some(id => !materials.some(material => material.id === id)))
    throw new Error('专属动效引用了未选择的素材')
  checkScript(js)
  const concept = String(given.concept ?? '').slice(0, 1000)
  return { version: 1, concept, html: normalizeImages(html), css, js, assetIds }
}

const DRAWING_TAGS = /<!--[\s\S]*?-->|<(\/?)(svg|foreignObject|img)\b((?:"[^"]*"|'[^']*'|[^'">])*)>/gi

/** Inside a drawing an image is an element of its own kind, which models forget. */
export function normalizeImages(html: string): string {
  const open: string[] = []
  return html.replace(DRAWING_TAGS, (whole, slash: string, tag: string | undefined, attributes: string) => {
    if (!tag) return whole
    const name = tag.toLowerCase()
    if (name === 'img') {
      if (open.at(-1) !== 'svg') return whole
      return slash ? '' : `<image${attributes.replace(/\/\s*$/, '')}/>`
    }
    if (slash) open.splice(open.includes(name) ? open.lastIndexOf(name) : open.length)
    else if (!attributes.endsWith('/')) open.push(name)
    return whole
  })
}
