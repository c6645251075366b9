/*
 * Draws the preview panel and keeps the look of its captions up to date. The style starts from a
 * preset, takes the draft's own changes on top and is turned into custom properties on the
 * document's root, where captions inherit it without being drawn again. The panel itself shows
 * either current work, as the library sees it, or the snapshot of the task that is being checked.
 */
import { html, nothing } from 'lit-html'
import { data } from '../../../page/kit/html.ts'
import { fontFamily, presets } from '../../../shared/video/subtitle-styles.ts'
import type { SubtitlePreset } from '../../../shared/video/subtitle-types.ts'
import type { Workbench } from '../bench.ts'
import type { WorkbenchDraft } from '../draft.ts'
import { button, type Markup, statusMark } from '../kit.ts'
import { ZHOU } from '../library/seed.ts'

// What is being prepared, as its video would show it.

type CaptionInput = Partial<Pick<WorkbenchDraft, 'subtitlePreset' | 'subtitleCustom' | 'ratio'>>

/**
 * An unknown or absent preset id falls back to the first preset; custom values are spread last and
 * so win.
 */
export const captionStyle = ({ subtitlePreset, subtitleCustom }: CaptionInput): SubtitlePreset => ({
  ...(presets.find(({ id }) => id === subtitlePreset) ?? presets[0]!),
  ...subtitleCustom,
})

/** The look of a caption in shares of the frame's width, as custom properties that the style sheet uses. */
export function captionProperties(input: CaptionInput): Record<string, string> {
  const { color, font, bold, size, y, outline, outlineColor } = captionStyle(input)
  // Presets are measured in pixels of the full video, 1920 wide in landscape and 1080 otherwise. A
  // size of 48 becomes 2.5cqw or about 4.44cqw, which suits a frame drawn at any width.
  const width = input.ratio === 'landscape' ? 1920 : 1080
  const share = (pixels: number) => `${(100 * pixels) / width}cqw`
  return {
    '--caption-color': color,
    '--caption-font': fontFamily(font),
    '--caption-weight': bold ? '700' : '400',
    '--caption-size': share(size),
    '--caption-bottom': `${Math.round((1 - y) * 100)}%`,
    '--caption-outline': share(outline),
    '--caption-outline-color': outlineColor,
  }
}

/** Every live caption of the page follows at once. */
export function paintCaption(input: CaptionInput) {
  for (const [name, value] of Object.entries(captionProperties(input)))
    document.documentElement.style.setProperty(name, value)
}

/**
 * Undefined when the id matches no task, so callers have to allow for that.
 */
export const activeTask = ({ session, activeTask }: Workbench) => session.tasks.find(({ id }) => id === activeTask)

export function preview(bench: Workbench, title = '人物预览'): Markup {
  const { library, draft, session } = bench
  // A task under check is shown from its snapshot, so that later edits of the draft do not change
  // what is being confirmed.
  const checked = bench.route === 'stage' ? activeTask(bench)?.snapshot : undefined
  const shown = library.previewData()
  const row = checked ? checked.allocation : shown.row
  const video = row?.selected?.video
  const url = checked ? video && library.urlFor(video.id) : shown.url
  // Without a snapshot, the style of the row overrides the draft's, since a row may differ in
  // ratio or subtitle.
  const { ratio, subtitle } = checked ?? { ...draft, ...row?.style }
  const name = row?.person?.name ?? session.person.name
  // A playable URL comes first, then the still picture for the one seeded person who has it, and
  // last a placeholder with the name.
  const person = () => {
    if (url)
      return html`<video controls playsinline src=${url} poster=${video ? library.posterFor(video.id) : nothing}></video>`
    if (row?.person?.id === ZHOU) return html`<img src="assets/presenter.jpg" alt="人物封面">`
    return html`<div class="ui-empty"><b>${name}</b><p>请添加人物视频<br>即可查看预览</p></div>`
  }
  return html`<section class="vc-preview"><header class="line"><h2>${title}</h2><span class="end" ${data({ previewPerson: row?.person?.id ?? '' })}>${statusMark(name, 'neutral', 'person')}</span></header>
    <figure class="vc-portrait ${ratio === 'landscape' ? 'landscape' : ''}">${person()}${subtitle === 'none' ? nothing : html`<figcaption class="caption-live">生活的仪式感<br>藏在每一个小日常</figcaption>`}</figure>
    <div class="line">${button('管理人物形象', { action: 'go-prepare', icon: 'folder', small: true, variant: 'ghost' })}${button('放大预览', { action: 'preview-expand', icon: 'play', small: true, variant: 'ghost' })}</div>
    <input type="file" accept="video/*" id="local-video" hidden>
    <dl><div class="line"><dt>出镜人物</dt><dd class="end">${name}</dd></div><div class="line"><dt>声音</dt><dd class="end">${row?.selected?.voice?.name ?? '待补齐'}</dd></div></dl></section>`
}
