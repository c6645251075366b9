/*
 * Opens a dialog on one material, where its name and description can be edited, its understanding
 * started again, or the material removed. The edits live in the variables of `showMaterial` until
 * saved, and drawing goes through `current()`, which first takes in what the store has learned
 * meanwhile. Jobs run through one `work`, whose `now` disables the buttons and whose `show` is
 * registered with the library listeners while the dialog is open. The player is mounted again
 * after drawing and released on closing.
 */
import { html, nothing, type TemplateResult } from 'lit-html'
import { styleMap } from 'lit-html/directives/style-map.js'
import { render } from '../../../frame/render.ts'
import { kesto } from '../../../host/adapter.ts'
import { liveListeners } from '../../../host/live.ts'
import { kestoConfirm, mayDiscard } from '../../../kit/confirm.ts'
import { vcModal } from '../../../kit/dialog.ts'
import { listed } from '../../../kit/format.ts'
import { icon } from '../../../kit/icon-runtime.ts'
import { status } from '../../../kit/notice.ts'
import { field } from '../../../kit/ui-components.ts'
import { working } from '../../../kit/working.ts'
import { keepPlayer } from '../../../player/player.ts'
import { dropMedia, videoStage } from '../../../player/video-stage.ts'
import { vocaretLocal } from '../../../state/store.ts'
import type { Asset } from '../../../state/types.ts'
import { vocaretCreations } from '../../creator/making/records.ts'
import { assertPrice, materialCost, materialCredits } from '../prices.ts'
import { titleOf } from '../project-assets.ts'
import { analysisFault, analysisLabel } from './analysis-state.ts'

/** The titles of the creations that show it, or that the user has chosen it for. */
async function creationsWith(id: string): Promise<string[]> {
  // A creation is listed for either of two reasons: the back end says that it shows the material,
  // or its local draft names it.
  const showing = new Set(await kesto.creationsShowing(id))
  return Object.entries(vocaretLocal.state.creatorDrafts)
    .filter(([creation, { materialMode, materials }]) => {
      // A list of materials counts only in manual mode; in another mode a draft may still carry
      // one that has no effect here.
      const isChosen = materialMode === 'manual' && materials?.includes(id)
      return isChosen || showing.has(creation)
    })
    .map(([, draft]) => vocaretCreations.title(draft))
}

/** Shows a material with what is known of it. What the user writes counts once they save. */
export function showMaterial(id: string): void {
  const opened = vocaretLocal.asset(id)
  if (!opened) return
  let name = titleOf(opened)
  // `told` is the description last seen in the store, `description` what the field holds. As long
  // as they are equal, the user has changed nothing.
  let told = opened.description ?? ''
  let description = told
  // `dialog` and `player` are declared further down, so both are reached through functions; naming
  // them directly here would throw.
  const work = working<'saving' | 'understanding' | 'removing'>(() => dialog, { drawn: () => player.mount() })

  /** The material as it is now. A new description takes the place of one that the user has left alone. */
  const current = () => {
    // Once the material has left the store, the one the dialog was opened with stands in, so that
    // it can still be drawn.
    const material = vocaretLocal.asset(id) ?? opened
    const now = material.description ?? ''
    // Must come before `told` is overwritten. If both were A and the store now says B, the field
    // turns to B. If the user had typed C, C stays, `told` becomes B, and the material counts as
    // changed.
    if (description === told) description = now
    told = now
    return material
  }
  const isChanged = () => {
    // Called before comparing, since it may move `description` and `told` together; a description
    // that arrives from the back end is then no edit.
    const material = current()
    return name !== titleOf(material) || description !== told
  }
  const attempt = async (...job: Parameters<typeof work.run>) => {
    await work.run(...job)
    render()
  }

  const understand = () =>
    attempt(async () => {
      // The price is checked just where the button shows one: a material already understood
      // carries no cost there.
      if (current().analysisStatus !== 'success') await assertPrice(() => materialCredits(current()))
      await kesto.analyzeContent(id)
    }, 'understanding')
  const save = () =>
    attempt(async () => {
      // A blank name falls back to the title the dialog was opened with. The same text is stored
      // as both `title` and `name`.
      const title = name.trim() || titleOf(opened)
      await kesto.saveAsset(id, { title, name: title, description })
      dialog.close()
    }, 'saving')
  const remove = async () => {
    let showing: string[] = []
    const isKnown = await work.run(async () => {
      showing = await creationsWith(id)
    })
    // If the creations could not be looked up, the removal ends here, as the question could not
    // name what is affected.
    if (!isKnown) return
    const { response } = await kestoConfirm({
      title: '移除素材？',
      message: [
        '素材会从当前工程移除。电脑上的原文件和已保存的作品不受影响。',
        ...(showing.length ? ['以下创作用到了它，重新合成后不再有这段画面：'] : []),
        ...listed(showing, '个创作'),
      ].join('\n'),
      buttons: ['取消', '移除'],
      type: 'warning',
    })
    // 1 is the place of 移除 among the buttons. While the question stood, another job may have begun
    // or the dialog may have been closed, and either calls the removal off.
    if (response !== 1 || work.now || !dialog.open) return
    // The media is let go before the file is removed. Drawings during the job pass an empty
    // address to the video stage, so the video is not loaded again.
    dropMedia(dialog)
    await attempt(async () => {
      await kesto.removeAsset(id)
      dialog.close()
      status('素材已移除', 'done')
    }, 'removing')
  }

  const dialog = vcModal(
    '素材详情',
    () => {
      const material = current()
      return html`${stage(material, work.now === 'removing')}
        <section class="editor">
          ${field(
            '素材名称',
            html`<input maxlength="200" .value=${name} @input=${(event: Event) => {
              name = (event.target as HTMLInputElement).value
            }}>`,
          )}
          ${field(
            '内容描述',
            html`<textarea rows="6" maxlength="1500" .value=${description} @input=${(event: Event) => {
              description = (event.target as HTMLTextAreaElement).value
            }}></textarea>`,
          )}
          ${facts(material)}
          <p class="error" role="alert">${work.error || analysisFault(material)}</p>
        </section>`
    },
    () => {
      const material = current()
      const { analysisStatus: state } = material
      // Understanding may also have begun elsewhere, for instance right after an import, so the
      // state of the material counts as well as the job of this dialog.
      const isUnderWay = work.now === 'understanding' || state === 'running'
      return html`<button type="button" class="plain danger" ?disabled=${!!work.now} aria-busy=${work.now === 'removing' || nothing}
          @click=${remove}>${work.now === 'removing' ? '正在移除…' : html`${icon('trash-2')}移除素材`}</button>
        <div class="end"><button type="button" class="kx-ai-action" ?disabled=${!!work.now || isUnderWay || state === 'pending'}
          aria-busy=${isUnderWay || nothing} @click=${understand}>${icon('sparkles')}${state === 'failed' ? '重试理解' : '重新理解'}${
            state === 'success' ? nothing : materialCost(material)
          }</button><button type="button" class="primary" ?disabled=${!!work.now} @click=${save}>保存</button></div>`
    },
    {
      width: '960px',
      layout: 'split',
      mayClose: () => !isChanged() || mayDiscard('放弃素材修改？'),
      closed() {
        player.release()
        // Takes out the very function pushed at the end of `showMaterial`; a wrapper around it
        // would not be found by `indexOf`.
        liveListeners.library.splice(liveListeners.library.indexOf(work.show), 1)
      },
    },
  )
  const player = keepPlayer(() => dialog.querySelector('.stage'))
  // The first mount comes once the dialog exists, because the player looks for its stage inside
  // it.
  player.mount()
  liveListeners.library.push(work.show)
}

function stage(material: Asset, isLeaving: boolean): TemplateResult {
  const { kind, url = '', width = 16, height = 9 } = material
  if (kind === '视频') return videoStage({ label: '视频', ...material, url: isLeaving ? '' : url })
  // A picture without a known size gets 16 / 9; one of 1080 × 1920 gets 0.5625.
  return html`<section class="stage" aria-label="图片"><header class="line"><span>图片</span></header><div class="screen"><figure
    class="frame" style=${styleMap({ '--ratio': `${width / height}` })}><img src=${url || nothing} alt=${titleOf(material)}></figure></div></section>`
}

function facts({ analysisStatus, width, height, analysis }: Asset): TemplateResult {
  const { subjectPosition, textSafeArea, suggestedUses = [] } = analysis ?? {}
  const rows = [
    ['内容理解', analysisLabel(analysisStatus)],
    ['画面尺寸', `${width} × ${height}`],
    ['主体位置', subjectPosition],
    ['排版建议', textSafeArea],
    ['适合用于', suggestedUses.join('、')],
  ]
  // A row without a value is left out, so a material not yet analysed has no row for position,
  // layout or uses; an empty list of uses joins to an empty text.
  return html`<dl>${rows.map(([name, value]) => (value ? html`<dt>${name}</dt><dd>${value}</dd>` : nothing))}</dl>`
}
