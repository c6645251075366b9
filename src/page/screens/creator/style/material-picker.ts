/*
 * Shows a dialog that decides which pictures and videos may be inserted into the talking video. It
 * works on local copies of the draft's materials and mode, and redraws itself whenever a tick, the
 * mode or the tab changes. The draft is written when the apply button is pressed; that result
 * passes through withMaterials, which may also alter the look so that materials are presented at
 * all. Cancelling therefore leaves the draft as it was.
 */
import { html, nothing } from 'lit-html'
import { materialPresentationEnabled } from '../../../../shared/video/visual-elements.ts'
import { redraw, vcModal } from '../../../kit/dialog.ts'
import { choice } from '../../../kit/ui.ts'
import { segmented, tabs } from '../../../kit/ui-components.ts'
import type { Asset, CreatorDraft } from '../../../state/types.ts'
import { choose, draft } from '../draft.ts'
import { libraryButton } from '../library-button.ts'
import { whileOpen } from '../state.ts'
import { analysedMaterials, elementSelection } from './packaging.ts'

type Choice = Pick<CreatorDraft, 'materials' | 'materialMode'>

/** Whoever chooses materials wants to see them: a look that shows none gets a way to. */
function withMaterials(choices: CreatorDraft, chosen: Choice): Partial<CreatorDraft> {
  const selection = elementSelection(choices)
  // Smart mode counts as wanting materials even with nothing ticked; manual mode needs at least
  // one.
  const wanted = chosen.materialMode === 'smart' || chosen.materials.length > 0
  if (!choices.visualElements || !wanted || materialPresentationEnabled(selection)) return chosen
  const shown = { materials: 'card', materialsMode: 'fixed', materialsChoices: ['card'] } as const
  // The fixed card presentation is spread after the selection so that it wins over the old
  // material fields, and its list is copied because the constant is read-only.
  return { ...chosen, visualElements: { ...selection, ...shown, materialsChoices: [...shown.materialsChoices] } }
}

const MODES = [
  ['smart', '智能匹配'],
  ['manual', '手动选择'],
] as const
const HINTS = { smart: 'AI 从当前工程中挑选与文案相关的素材。', manual: 'AI 仅从已选素材中安排插入镜头。' }
const KINDS = [
  { id: '视频', name: '视频素材' },
  { id: '图片', name: '图片素材' },
]

/** Chooses what may be shown while the presenter speaks. */
export function chooseMaterials(): void {
  const isOpen = whileOpen()
  const all = analysedMaterials()
  // Being a copy, the set can change without touching the draft. It keeps insertion order, so a
  // material unticked and ticked again moves to the end.
  const chosen = new Set(draft().materials)
  let mode = draft().materialMode
  let kind = KINDS[0]!.id

  const apply = () => {
    dialog.close()
    const wanted = { materials: [...chosen], materialMode: mode }
    if (isOpen()) choose(withMaterials(draft(), wanted), 'packaging')
  }
  const row = ({ id, title, name, description, poster }: Asset) => {
    const tick = () => {
      // delete returns true if the id was there, so a ticked material is removed and an unticked
      // one is added.
      if (!chosen.delete(id)) chosen.add(id)
      redraw(dialog)
    }
    const box = html`<input type="checkbox" .checked=${chosen.has(id)} @change=${tick}>`
    return html`<label class="setting">${mode === 'manual' ? choice(box) : nothing}${
      poster ? html`<img class="thumb" src=${poster} alt="" loading="lazy">` : nothing
    }<span>${title ?? name}<small>${description}</small></span></label>`
  }
  const dialog = vcModal(
    '选择插入素材',
    () => {
      // Only the picture test counts: the other tab takes whatever isn't a picture, which means
      // videos because analysedMaterials has already left out audio.
      const shown = all.filter(material => (material.kind === '图片') === (kind === '图片'))
      return html`<div class="line">${segmented({
        name: '选材方式',
        items: MODES,
        chosen: mode,
        choose: wanted => {
          mode = wanted
          redraw(dialog)
        },
      })}<small>${HINTS[mode]}</small></div>
        ${tabs({
          name: '素材类型',
          items: KINDS,
          chosen: kind,
          choose: wanted => {
            kind = wanted
            redraw(dialog)
          },
        })}
        <div class="choices" role="tabpanel">${
          shown.length
            ? shown.map(row)
            : html`<div class="ui-empty"><p>暂无已理解的${kind}素材</p>${libraryButton(kind === '图片' ? 'images' : 'videos')}</div>`
        }</div>`
    },
    () => html`<small>${mode === 'smart' ? `可匹配 ${all.length} 条素材` : `已选 ${chosen.size} 条`}</small>
      <button type="button" class="plain" data-vc-close>取消</button><button type="button" class="primary" @click=${apply}>应用</button>`,
    { width: '720px', layout: 'picker', steady: true },
  )
}
