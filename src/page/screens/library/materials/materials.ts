/*
 * Makes the video tab and the picture tab from one recipe, which differs only in the words, the
 * icon and the kind of file. Button and drop both end in `bringIn`, which imports into the open
 * project and reports the outcome in a notice. The flag `importing` is shared by both tabs: it
 * keeps a second import from starting, marks the buttons busy and lets progress messages through.
 */
import { html, nothing, type TemplateResult } from 'lit-html'
import { kestoErrors } from '../../../../shared/errors/error-texts.ts'
import { render } from '../../../frame/render.ts'
import { kesto } from '../../../host/adapter.ts'
import { liveListeners, vocaretLive } from '../../../host/live.ts'
import { growingList } from '../../../kit/growing-list.ts'
import { type IconName, icon } from '../../../kit/icon-runtime.ts'
import { hideNotice, status } from '../../../kit/notice.ts'
import { shell } from '../../../state/shell-state.ts'
import type { Asset } from '../../../state/types.ts'
import { noProject, projectAssets, titleOf } from '../project-assets.ts'
import type { LibraryTab } from '../tab.ts'
import { analysisBadge, analysisFault, dimensions } from './analysis-state.ts'
import { showMaterial } from './details.ts'

interface Tab {
  id: 'videos' | 'images'
  noun: '视频' | '图片'
  kind: 'video' | 'image'
  picture: IconName
}

const HINT = '导入后自动理解内容，供创作时选择。'

/** Pictures or videos that may be shown while a presenter speaks. */
const materialTab = ({ id, noun, kind, picture }: Tab): LibraryTab => ({
  id,
  label: `${noun}素材`,
  count: () => projectAssets(noun).length,
  note: HINT,
  drop: {
    label: `拖入${noun}素材`,
    accept: `${kind}/*`,
    several: true,
    take: files => bringIn(kind, files),
  },
  // While an import runs the button is only marked busy, not disabled; a further click ends at the
  // check in `bringIn`.
  buttons: () => html`<button type="button" class="primary" data-vcm="import" ?disabled=${!shell.projectId}
    aria-busy=${importing || nothing} @click=${() => bringIn(kind)}>${importing ? '正在导入…' : html`${icon('plus')}导入${noun}`}</button>`,
  view() {
    if (!shell.projectId) return noProject(picture, `${noun}素材`)
    const materials = projectAssets(noun)
    if (!materials.length)
      return html`<div class="ui-empty scroll">${icon(picture)}<h2>添加${noun}素材</h2><p>${HINT}</p></div>`
    return html`<div class="choices scroll materials">${growingList(materials, ({ id }) => id, card)}</div>`
  },
})

export const videosTab = materialTab({ id: 'videos', noun: '视频', kind: 'video', picture: 'film' })
export const imagesTab = materialTab({ id: 'images', noun: '图片', kind: 'image', picture: 'image' })

function card(material: Asset): TemplateResult {
  const { id, poster, url, description, tags = [], analysisStatus } = material
  const title = titleOf(material)
  // The description comes first, then the reason why understanding failed, and the plain hint only
  // when there is neither.
  const about = description || analysisFault(material) || '导入后自动分析画面内容'
  // Tags take the place of the status badge, so a material that is understood but has no tags
  // still shows its state.
  const isKnown = analysisStatus === 'success' && tags.length > 0
  return html`<button type="button" class="card" aria-haspopup="dialog" data-vcm="detail" data-id=${id}
    @click=${() => showMaterial(id)}><img src=${poster || url || nothing} alt="" loading="lazy" decoding="async"><span><b title=${title}>${title}</b>
    <small>${dimensions(material)}</small><small title=${about}>${about}</small>${
      isKnown ? html`<small>${tags.slice(0, 4).join(' ')}</small>` : analysisBadge(analysisStatus)
    }</span></button>`
}

/** One import at a time; all else on the page goes on meanwhile. */
let importing = false

/** Without files the user chooses some. */
async function bringIn(kind: Tab['kind'], files?: File[]): Promise<void> {
  if (importing) return
  // Set before the first wait, so that a click or drop that follows at once already finds it.
  importing = true
  render()
  try {
    const { imported, skipped } = await kesto.importAssets(shell.projectId, kind, files)
    // With 3 imported and 2 skipped the notice ends in ，跳过 2 条. If both are 0, the progress notice
    // is just taken away.
    const left = skipped ? `，跳过 ${skipped} 条` : ''
    if (imported) status(`已导入 ${imported} 条素材，正在理解内容${left}`, 'done')
    else if (skipped) status('文件已存在或格式暂不支持')
    else hideNotice()
  } catch (error) {
    // The error is shown here and not thrown on, so the lines below still clear the flag and the
    // button works again.
    status(kestoErrors.message(error))
    vocaretLive.reloadLibrary().catch(() => {}) // some of the files may have come in
  }
  importing = false
  render()
}

export function followImports(): void {
  liveListeners.importing.push(({ kind, completed = 0, total }) => {
    // Progress is shown only for an import begun here, and not for files of a character.
    if (importing && kind !== 'character') status(`正在导入素材 ${completed} / ${total}…`, 'note')
  })
}
