import { html, nothing, type TemplateResult } from 'lit-html'
import { mayRemakeArtwork } from '../../../../shared/video/generated-artwork.ts'
import type { QualityReport, RenderPlan } from '../../../../shared/video/render-plan.ts'
import { host } from '../../../host/bridge.ts'
import { vcModal } from '../../../kit/dialog.ts'
import { icon } from '../../../kit/icon-runtime.ts'
import { exportBundle, showExportPicker } from '../../../player/exports.ts'
import type { Work } from '../../../state/types.ts'
import { errorMarkup } from '../error-markup.ts'
import { composingFee, cost, feeAgain } from '../fees.ts'
import { footer, playerMarkup, stepPage } from '../frame-parts.ts'
import { confirmNewCall } from '../making/generate.ts'
import { operation } from '../making/operation.ts'
import { hasStopped } from '../making/recovery.ts'
import { snapshot } from '../making/snapshot.ts'
import { waitingRoom } from '../making/waiting-room.ts'
import { session, take } from '../session.ts'
import { isSaved, liveTasks } from '../state.ts'
import { effectiveSubtitle } from '../style/packaging.ts'

/** The third step: the finished video is looked at, corrected and kept. */
export function finalPage() {
  const { final, busy } = session()
  const back = html`<button type="button" class="plain" data-creator="back" ?disabled=${!!busy}>返回调整</button>`
  const tasks = hasStopped() ? html`<button type="button" data-creator="recover-tasks">查看任务</button>` : nothing
  const again = html`<button type="button" data-creator="recompose" ?disabled=${!!busy}>重新合成${cost(composingFee())}</button>`
  if (final) return checkPage(final, footer({ back, others: again }))
  return waitingRoom({
    name: '成片合成',
    title: '正在合成',
    failed: '成片合成未完成',
    first: '正在生成画面与动效。',
    dock: footer({ back, others: tasks }),
  })
}

function checkPage(final: Work, dock: TemplateResult) {
  const { main, plan, busy } = session()
  const saved = isSaved(final.id)
  const tool = (action: string, label: unknown, picture: 'captions' | 'sparkles') =>
    html`<button type="button" class="plain" data-creator=${action} ?disabled=${!!busy}>${icon(picture)}${label}</button>`
  const video = playerMarkup({
    label: saved ? '最终成片' : '成片预览',
    url: final.url,
    size: final.snapshot?.outputFrame ?? main,
    liveSubtitles: final.subtitleMode === 'overlay' && effectiveSubtitle() !== 'none',
  })
  const editor = html`<section class="editor" aria-labelledby="check-title">
      <section>
        <header class="line"><h2 id="check-title">检查成片</h2><div class="end">${
          plan && mayRemakeArtwork({ plan })
            ? tool('retry-artwork', html`重试专属动效${artworkFee()}`, 'sparkles')
            : nothing
        }${tool('edit-subtitles', '编辑字幕', 'captions')}</div></header>
        <p class="done">${icon('circle-check')}<span>${saved ? '已保存到我的作品' : '预览已就绪'}<small>${
          saved ? '完整播放，检查画面与声音。' : '确认字幕后保存到我的作品。'
        }</small></span></p>
      </section>
      ${plan ? storyboard(plan) : nothing}
      <div class="line">${qualityMarkup()}${saved && host.live ? exports : nothing}</div>
      ${errorMarkup()}
    </section>`
  return stepPage(video, editor, dock)
}

const time = (seconds: number) => seconds.toFixed(1)

/** Why the film has fewer graphics of its own than it was to have, and what they have cost all the same. */
function withoutArtwork({ generatedArtworkFallback: fallback }: RenderPlan): string {
  if (!fallback) return ''
  const { needless, sceneIds } = fallback
  const where = sceneIds ? `${sceneIds.length} 个场景的` : ''
  const why = needless ? '这条口播没有需要绘制的画面' : `${where}专属动效未通过检查`
  const paid = liveTasks().find(
    ({ operation, payload, billing }) =>
      operation === 'render' && payload.mainId === session().main?.id && billing?.charge !== undefined,
  )
  const charge = paid?.billing?.charge
  const price = charge === undefined ? '' : charge ? `，实际收费${charge}积分` : '，动效没有收费'
  return `当前使用分镜动效：${why}${price}`
}

const storyboard = (plan: RenderPlan) => {
  const { subtitleCues, cues, scenes = [] } = plan
  const note = withoutArtwork(plan)
  return html`<section>
  <header class="line"><h3>分镜安排</h3><small class="end">${(subtitleCues ?? cues).length} 条字幕 · ${scenes.length} 个场景</small></header>
  ${note ? html`<small>${note}</small>` : nothing}
  <ol class="scenes">${scenes.map(
    ({ start, end, heading, goal }) =>
      html`<li><time>${time(start)}–${time(end)} 秒</time><p>${heading}<small>${goal}</small></p></li>`,
  )}</ol>
</section>`
}

const VERDICTS = {
  pass: ['circle-check', '查看检查报告'],
  warning: ['info', '有项目需要复核'],
  fail: ['info', '查看需要调整的问题'],
} as const

const report = (): QualityReport | undefined => session().quality

function qualityMarkup() {
  const found = report()
  if (!found) return nothing
  const [picture, words] = VERDICTS[found.status]
  return html`<button type="button" class="plain" data-creator="quality-report">${icon(picture)}${words}${icon('chevron-right')}</button>`
}

function showReport() {
  const rows = report()?.checks.map(
    ({ status, label, detail }) =>
      html`<li data-status=${status}>${icon(status === 'pass' ? 'circle-check' : 'info')}<div>${label}<p><small>${detail}</small></p></div></li>`,
  )
  vcModal('成片检查报告', html`<ul class="rows">${rows}</ul>`)
}

const exports = html`<button type="button" class="end" data-creator="export-bundle">${icon('download')}导出完整文件</button>
  <button type="button" class="plain" data-creator="choose-export">单独导出</button>`

/** They are drawn for the whole narration again. */
const artworkFee = () => feeAgain('render', { mainId: session().main?.id, generatedMotion: true })

/** Draws the graphics anew that were made for this narration only. */
async function retryArtwork(): Promise<void> {
  const { planTaskId } = session()
  if (!(await confirmNewCall())) return
  const choices = snapshot()
  await operation({
    busy: 'final',
    target: 'final',
    call: () => host.retryPlanning(planTaskId),
    keep: (video, creationId) => take.render(creationId, video, choices),
    otherwise: '生成未完成，请重试',
  })
}

export const finalActions = {
  'quality-report': showReport,
  'choose-export': () => showExportPicker(session().final!),
  'export-bundle': () => exportBundle(session().final!),
  'retry-artwork': retryArtwork,
}
