/*
 * Turns a draft into the markup of the script editor, one tab at a time, with a preview beside it.
 * editorView picks the body for the tab, and content, speech and subtitles each build theirs from
 * the same options. Mode switches, the preview, the plans and the resources come in as functions
 * from the caller. Nothing is changed here: fields and buttons carry ids, actions and data
 * attributes through which the page's handlers find them.
 */
import { html, nothing } from 'lit-html'
import { data } from '../../../page/kit/html.ts'
import { presets } from '../../../shared/video/subtitle-styles.ts'
import { speechGroups } from '../../shared/template-catalog.ts'
import type { WorkbenchDraft } from '../draft.ts'
import { button, type Choice, field, type Markup, pageHeading, select } from '../kit.ts'
import { captionStyle } from '../production/preview.ts'

// The script of a narration with its outline and its captions. The batch workspace shows one tab of it as a panel.

interface EditorOptions {
  draft: WorkbenchDraft
  modes(key: 'mode' | 'source', choices: readonly Choice[]): Markup
  preview(title: string): Markup
  editorTab?: string
  plansView?: () => Markup
  singleResources?: () => Markup
  panelOnly?: boolean
  captionAdvancedOpen?: boolean
}

/**
 * The first value is compared with editorTab and looked up in editorView. "config" has no body of
 * its own there and gets the caller's resources.
 */
const TABS: readonly Choice[] = [
  ['content', '文案'],
  ['speech', '文案结构'],
  ['subtitles', '字幕'],
  ['config', '人物与素材'],
  ['plans', '口播方案'],
]
const PER_PAGE = 6
/**
 * One flat list, so a page of six may run across the border between two groups.
 */
const templates = speechGroups.flatMap(({ children }) => children)

/**
 * The source decides whether the direction and the generate button appear, and the batch mode adds
 * the count and the kind of batch. The duration assumes four characters a second: a script of 200
 * shows about 50 seconds. Spaces and punctuation count too, as it is the plain string length.
 */
function content({ draft, modes }: EditorOptions): Markup {
  const { source, title, direction, mode, count, batchType, script } = draft
  const isAI = source === 'ai'
  return html`${modes('source', [
    ['ai', 'AI 文案'],
    ['manual', '手动粘贴'],
  ])}${field({ id: 'title', label: '主题', value: title })}
    ${isAI ? html`<details data-editor-preferences><summary>创作方向</summary>${field({ id: 'direction', label: '受众、语气与内容方向', value: direction })}</details>` : nothing}
    ${
      mode === 'batch'
        ? html`<div class="lib-fields">${field({ id: 'count', label: '生成数量', type: 'number', value: count })}${select(
            {
              id: 'batchType',
              label: '内容组织',
              value: batchType,
              options: [
                ['different', '不同主题'],
                ['versions', '同主题多版本'],
              ],
            },
          )}</div>`
        : nothing
    }
    ${field({ id: 'script', label: '口播文案', multiline: true, rows: 9, value: script, data: { scriptField: '' } })}
    <small id="script-count">${script.length}字 · 约${Math.round(script.length / 4)}秒</small>
    ${isAI ? button('生成文案', { action: 'sample-script', small: true }) : nothing}<p role="alert" class="error" id="editor-error"></p>`
}

function speech({ draft }: EditorOptions): Markup {
  // Pages count from 0, and a draft without one starts at the first. With 8 templates, page 1
  // shows the last two and reads "2 / 2".
  const { speechPage: page = 0, speechTemplate } = draft
  const turn = (action: string, name: string) => button(name, { action, small: true, variant: 'ghost' })
  return html`<header class="line"><h2>文案结构</h2><span class="end">${turn('speech-free', '自由口播')}</span></header>
    <div class="lib-templates">${templates
      .slice(page * PER_PAGE, (page + 1) * PER_PAGE)
      .map(({ id, name, structure }) =>
        button(html`<b>${name}</b><small>${structure}</small>`, {
          variant: 'ghost',
          pressed: id === speechTemplate,
          data: { speechTemplate: id },
        }),
      )}</div>
    <nav class="line">${turn('speech-prev', '上一组')}<output>${page + 1} / ${Math.ceil(templates.length / PER_PAGE)}</output>${turn('speech-next', '下一组')}</nav>`
}

const named = (list: readonly { id: string; name: string }[]) => list.map(({ id, name }) => [id, name] as const)
/**
 * Heights grow downwards. The number, turned into a string, is also the value of the choice, so
 * nearestPlace must return exactly one of these.
 */
const PLACES = [
  [0.16, '顶部'],
  [0.5, '居中'],
  [0.88, '底部'],
] as const

/** The place that a style comes near to. */
const nearestPlace = (y: number) => String(PLACES.find(([at]) => Math.abs(at - y) < 0.06 - 1e-9)?.[0] ?? '')

/**
 * The fields show the style that captionStyle works out from the draft, not the draft's raw
 * values. Choices compare strings, which is why the boolean for bold is turned into "true" or
 * "false". The controls stay visible while captions are off.
 */
function subtitles({ draft, captionAdvancedOpen }: EditorOptions): Markup {
  const style = captionStyle(draft)
  // Names the style property that a control edits, in a data attribute instead of an id.
  const marks = (name: string) => ({ captionField: name })
  const isOff = draft.subtitle === 'none'
  // A height of 0.55 counts as 0.5, while 0.3 is near none and gives an empty value. Then the list
  // gets an extra entry for a custom height, since no other would match. A distance of 0.06 is
  // already too far; the tiny amount taken off keeps rounding from deciding that case.
  const place = nearestPlace(style.y)
  return html`<header class="line"><h2>字幕</h2><span class="end">${button(isOff ? '开启字幕' : '关闭字幕', { action: isOff ? 'subtitle-on' : 'subtitle-none', small: true, variant: 'ghost' })}</span></header>
    <div class="lib-fields">${select({ label: '字幕模板', value: draft.subtitlePreset, options: [['', '自定义样式'], ...named(presets)], data: { captionPreset: '' } })}
      ${select({
        label: '字体',
        value: style.font,
        data: marks('font'),
        options: [
          ['modern', '现代黑体'],
          ['classic', '经典宋体'],
          ['handwritten', '柔和楷体'],
          ['rounded', '圆润黑体'],
        ],
      })}
      <label class="field"><span>字号（成片像素）</span><input type="number" min="20" max="96" value=${style.size} ${data(marks('size'))}></label></div>
    <details data-caption-advanced ?open=${captionAdvancedOpen ?? false}><summary>更多样式</summary><div class="lib-fields">
      <label class="field"><span>字幕颜色</span><input type="color" value=${style.color} ${data(marks('color'))}></label>
      ${select({
        label: '字体粗细',
        value: String(style.bold),
        data: marks('bold'),
        options: [
          ['false', '常规'],
          ['true', '加粗'],
        ],
      })}
      <label class="field"><span>描边宽度</span><input type="number" min="0" max="6" step="0.5" value=${style.outline} ${data(marks('outline'))}></label>
      ${select({ label: '垂直位置', value: place, options: [...(place ? [] : [['', '自定义'] as const]), ...PLACES.map(([at, name]) => [String(at), name] as const)], data: marks('y') })}</div></details>`
}

export function editorView(options: EditorOptions): Markup {
  const { modes, preview, editorTab = 'content', plansView, singleResources, panelOnly } = options
  // Functions and not finished markup, so the one tab that is shown is the one that gets built.
  const bodies: Record<string, () => Markup> = {
    content: () => content(options),
    speech: () => speech(options),
    subtitles: () => subtitles(options),
    plans: () => plansView?.() ?? nothing,
  }
  // A tab without an entry shows the resources, or nothing when the caller supplies none.
  const body = (bodies[editorTab] ?? (() => singleResources?.() ?? nothing))()
  // The panel leaves out the heading, the mode switch and the tab bar, and differs in the title of
  // its preview.
  if (panelOnly)
    return html`<div class="vc-beside"><section class="lib-details">${body}</section><aside>${preview('当前组预览')}</aside></div>`
  return html`${pageHeading(
    '口播创作',
    '',
    modes('mode', [
      ['single', '单条创作'],
      ['batch', '批量创作'],
    ]),
  )}
    <div class="line" role="group" aria-label="创作工作区">${TABS.map(([id, name]) => button(name, { small: true, variant: 'ghost', pressed: id === editorTab, data: { editorTab: id } }))}</div>
    <div class="vc-beside"><section class="lib-details">${body}</section><aside>${preview('视频预览')}</aside></div>`
}
