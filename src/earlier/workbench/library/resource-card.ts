/*
 * Turns a resource into the pieces that cards and dialogs show: a badge, a summary, a stamp for
 * unsaved text, and a player. Each piece is worked out from the resource, its draft in
 * `library.state` and the file in `library.media`. The previews first rule out an unavailable
 * file, then ask `sourceOf` for a URL, preferring the user's own file to a bundled demo. Nothing
 * here changes the library; `stampAgain` alone writes to the page directly.
 */
import { html, nothing } from 'lit-html'
import { button, type Markup, statusMark, type Tone } from '../kit.ts'
import type { Library } from './library.ts'
import type { LibraryResource } from './model.ts'
import { resourceDirty, resourceEdit } from './resource-edits.ts'

// How a resource is shown: its state, what is known of it, and its preview.

export const isSound = ({ role }: LibraryResource) => role === 'voice' || role === 'music'

/**
 * The test may return anything truthy, so a plain field such as `disabled` will do.
 */
type Badge = [holds: (resource: LibraryResource) => unknown, text: string, tone: Tone]

/**
 * The first row that holds wins, so the order is the rule. A resource that is both disabled and
 * failed shows 已停用, and a demo shows 可用 even while its analysis is pending. The last row holds for
 * everything, which is why `badge` can assert that it finds one; it has to stay last.
 */
const BADGES: Badge[] = [
  [({ disabled }) => disabled, '已停用', 'warning'],
  [({ state }) => state === 'missing', '需重选文件', 'warning'],
  [({ state }) => state === 'checking', '校验中', 'info'],
  [({ state }) => state === 'failed', '文件不可用', 'danger'],
  [({ source }) => source === 'demo', '可用', 'info'],
  [({ analysis }) => analysis === 'pending', '待内容理解', 'warning'],
  [({ analysis }) => analysis === 'manual', '已人工描述', 'success'],
  [() => true, '本地可读取', 'success'],
]

export function badge(resource: LibraryResource): Markup {
  const [, text, tone] = BADGES.find(([holds]) => holds(resource))!
  return statusMark(text, tone)
}

/**
 * An empty description counts as none, and the text then depends on whether the analysis is still
 * pending.
 */
export const summary = ({ description, analysis }: LibraryResource): string =>
  description ||
  (analysis === 'pending' ? '待视频理解：尚无内容摘要，不参与自动选镜。' : '暂无内容描述，可在此直接补充。')

/**
 * Ordered by urgency, as one draft can meet several conditions: a failed save is told before a
 * replaced file, and both before plain unsaved text. Only the last case, with nothing outstanding,
 * is not exceptional and is hidden by a quiet stamp.
 */
const stampText = (library: Library, resource: LibraryResource): [text: string, isExceptional: boolean] => {
  const { saveError, requiresReview } = resourceEdit(library.state, resource)
  if (saveError) return ['保存失败 · 草稿已保留', true]
  if (requiresReview) return ['文件已更换 · 草稿待核对', true]
  if (resourceDirty(library.state, resource)) return ['未保存草稿', true]
  return [resource.descriptionSavedAt ? '已保存' : '内容记录', false]
}

/** Tells whether what is typed about a resource has been saved; `quiet` only when it hasn't. */
export function stamp(library: Library, resource: LibraryResource, quiet = false): Markup {
  const [text, isExceptional] = stampText(library, resource)
  return quiet && !isExceptional ? nothing : html`<small role="status" data-lib-stamp=${resource.id}>${text}</small>`
}

/**
 * Updates the stamps in place, without a redraw. The same resource may be stamped in several
 * places, so all are changed; where a quiet stamp drew nothing, there is no element to update. The
 * id is escaped because it stands inside a quoted selector.
 */
export function stampAgain(library: Library, resource: LibraryResource) {
  const text = resourceDirty(library.state, resource) ? '未保存草稿' : '内容记录'
  for (const shown of document.querySelectorAll(`[data-lib-stamp="${CSS.escape(resource.id)}"]`))
    shown.textContent = text
}

/** Where the player of a resource gets it from; nothing for a file of the user that isn't at hand. */
export const sourceOf = (library: Library, resource: LibraryResource): string | undefined =>
  library.media.get(resource.id)?.url ??
  (resource.source === 'demo'
    ? isSound(resource)
      ? 'assets/test-tone.wav'
      : (resource.mediaSrc ?? 'assets/codec-test.mp4')
    : undefined)

export const isUnavailable = ({ state }: LibraryResource) => state === 'failed' || state === 'missing'

const unavailable = ({ id, errorMessage }: LibraryResource) =>
  html`<div class="ui-empty"><p>${errorMessage || '当前文件需要重新选择'}</p>${button('重新选择文件', { action: `lib-reselect-${id}`, small: true })}</div>`

export function videoPreview(library: Library, resource: LibraryResource): Markup {
  // The state is checked before the source, so a failed or missing resource offers reselecting
  // even if a URL could still be found for it.
  if (isUnavailable(resource)) return unavailable(resource)
  const source = sourceOf(library, resource)
  if (!source) return html`<div class="ui-empty"><p>等待本地文件</p><small>内容记录已保留</small></div>`
  return html`<video data-card-media controls playsinline src=${source} poster=${library.posterFor(resource.id)}
    preload=${resource.role === 'video' ? 'auto' : 'metadata'} aria-label="预览${resource.name}"></video>`
}

export function soundPreview(library: Library, resource: LibraryResource): Markup {
  if (isUnavailable(resource)) return unavailable(resource)
  // Without a source, `nothing` leaves the `src` attribute out altogether, where undefined would
  // be a value for it. The controls are still drawn.
  const note = resource.source === 'demo' ? '点击试听' : '本地音频'
  return html`<div class="lib-sound"><h4>${resource.role === 'music' ? '音乐试听' : '声音试听'}</h4>
    <audio data-card-media controls preload="none" src=${sourceOf(library, resource) ?? nothing} aria-label="试听${resource.name}"></audio><small>${note}</small></div>`
}

/**
 * Sound is decided by role and comes first. An image needs both a URL and an image type; a user's
 * image without a URL goes on to `videoPreview`, which shows the reselect or waiting notice.
 */
export function preview(library: Library, resource: LibraryResource): Markup {
  const url = library.media.get(resource.id)?.url
  if (isSound(resource)) return soundPreview(library, resource)
  if (url && resource.mime?.startsWith('image/')) return html`<img src=${url} alt=${resource.name}>`
  return videoPreview(library, resource)
}
