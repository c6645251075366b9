import { html, nothing, type TemplateResult } from 'lit-html'
import { render } from '../../../frame/render.ts'
import { host } from '../../../host/bridge.ts'
import { redraw, vcModal } from '../../../kit/dialog.ts'
import { seconds } from '../../../kit/format.ts'
import { $ } from '../../../kit/html.ts'
import { options, select } from '../../../kit/select.ts'
import { field } from '../../../kit/ui-components.ts'
import { working } from '../../../kit/working.ts'
import { vocaretLocal } from '../../../state/store.ts'
import { draft } from '../draft.ts'
import { planAnew } from '../making/generate.ts'
import { operation } from '../making/operation.ts'
import { snapshot } from '../making/snapshot.ts'
import { session, take } from '../session.ts'
import { creator, projectOf, whileOpen } from '../state.ts'
import { analysedMaterials, renderConfig, reusablePlan } from '../style/packaging.ts'
import { type CueEdits, editsOf } from './plan-edits.ts'

// Changes by hand what is shown while each sentence is spoken. No screen places `planSummary` or a button for one of the
// `planActions`; one that does is served.

/** Has the pictures of the video planned, unless they are. */
async function ensurePlan(): Promise<boolean> {
  const { main, planTaskId } = session()
  if (!main) return false
  if (reusablePlan(main.id, planTaskId)) return true
  const [config, choices] = [renderConfig(main.id), snapshot()]
  return operation({
    busy: 'plan',
    target: 'final',
    pays: 'finish',
    call: () => planAnew(main.id, true) ?? host.preparePackaging(config),
    keep: (planned, owner) => take.render(owner, planned, choices),
  })
}

/** Composes the plan of the moment; only what comes of it later is the finished video. */
async function previewPackaging(): Promise<void> {
  if (!(await ensurePlan())) return
  const { main, planTaskId: planId } = session()
  const config = renderConfig(main!.id)
  await operation({
    busy: 'preview',
    target: 'final',
    call: () => host.render({ ...config, planId }),
    keep(packagingPreview, owner) {
      const { id, plan, quality } = packagingPreview
      const made = { plan, planTaskId: id, quality, final: undefined, packagingPreview, compareOriginal: false }
      Object.assign(creator.sessions.get(owner)!, made)
      vocaretLocal.state.creatorDrafts[owner]!.planId = id
    },
  })
}

/** Changes between the package and the talking video that it was made from, at the same moment. */
function comparePackage(): void {
  const own = session()
  const video = $<HTMLVideoElement>('[data-preview] video')
  if (!own.packagingPreview || !video) return
  const { currentTime: compareTime, paused } = video
  Object.assign(own, { compareTime, comparePlaying: !paused, compareOriginal: !own.compareOriginal })
  render()
}

const LAYOUT_NAMES = { cover: '覆盖画面', pip: '画中画' }

/** What is shown while each sentence is spoken, with the way to change it. */
export function planSummary(): TemplateResult {
  const { plan, busy } = session()
  const about = (index: number) => {
    const insert = plan!.inserts.find(({ cueIndex }) => cueIndex === index)
    if (!insert) return '人物出镜'
    const { title, name = '插入素材' } = analysedMaterials().find(({ id }) => id === insert.materialId) ?? {}
    return `${title ?? name} · ${LAYOUT_NAMES[insert.layout]}`
  }
  const rows = plan?.cues.map(
    ({ text, start, end }, index) =>
      html`<li><b>${index + 1} ${text}</b><small>${seconds(start)}–${seconds(end)} 秒 · ${about(index)}</small></li>`,
  )
  return html`<button type="button" data-creator="edit-plan" ?disabled=${!!busy}>编辑画面安排</button>${
    rows ? html`<ol class="rows">${rows}</ol>` : html`<small>生成画面安排后，可调整字幕与插入镜头。</small>`
  }`
}

const NUMBERS = [
  ['start', '字幕开始（秒）'],
  ['end', '字幕结束（秒）'],
  ['insertStart', '插入开始（秒）'],
  ['insertEnd', '插入结束（秒）'],
  ['sourceStart', '源素材开始（秒）'],
] as const
const LAYOUTS = Object.entries(LAYOUT_NAMES).map(([id, name]) => ({ id, name }))

async function openPlanEditor(): Promise<void> {
  const isOpen = whileOpen()
  if (!(await ensurePlan()) || !isOpen()) return
  const own = session()
  const { revision, planTaskId: planId } = own
  const plan = own.plan!
  const edits = editsOf(plan)
  const { materials: chosen } = draft()
  const materials = analysedMaterials().filter(({ id }) => chosen.includes(id))
  const pictures = [
    { id: '', name: '人物出镜' },
    ...materials.map(({ id, title, name = '' }) => ({ id, name: title ?? name })),
  ]
  const work = working(() => dialog, { holds: true })

  const apply = () =>
    work.run(async () => {
      const owner = { projectId: projectOf(creator.creationId), creationId: creator.creationId }
      const choices = snapshot()
      const edited = await host.editPackaging({ ...owner, planId, edits })
      dialog.close()
      if (!isOpen() || own.revision !== revision) return
      take.render(owner.creationId, edited, choices)
      own.final = undefined
      await previewPackaging()
    })

  const typed = (event: Event) => (event.target as HTMLInputElement).value
  const section = (cue: CueEdits, index: number) => {
    const number = ([name, label]: (typeof NUMBERS)[number]) =>
      field(
        label,
        html`<input type="number" min="0" step="0.01" .value=${String(cue[name])} @change=${(event: Event) => (cue[name] = Number(typed(event)))}>`,
      )
    const list = (label: string, choices: typeof pictures, name: 'materialId' | 'layout') =>
      field(
        label,
        select(
          html`<select aria-label="第${index + 1}段${label}" @change=${(event: Event) => {
            Object.assign(cue, { [name]: typed(event) })
            redraw(dialog)
          }}>${options(choices, cue[name])}</select>`,
        ),
      )
    const { text, start, end } = plan.cues[index]!
    return html`<section><h3>${index + 1} ${text} <small>${seconds(start)}–${seconds(end)} 秒</small></h3>
      ${field('字幕文字', html`<textarea rows="2" maxlength="200" .value=${cue.text} @input=${(event: Event) => (cue.text = typed(event))}></textarea>`)}
      <div class="pairs">${NUMBERS.slice(0, 2).map(number)}${
        plan.style === 'highlight'
          ? field(
              '强调词',
              html`<input maxlength="12" placeholder="留空不强调" .value=${cue.keyword} @input=${(event: Event) => (cue.keyword = typed(event))}>`,
            )
          : nothing
      }${list('画面', pictures, 'materialId')}${
        cue.materialId ? html`${NUMBERS.slice(2).map(number)}${list('呈现方式', LAYOUTS, 'layout')}` : nothing
      }</div></section>`
  }
  const dialog = vcModal(
    '画面安排',
    () => html`${field('开场标题', html`<input maxlength="40" .value=${edits.title} @input=${(event: Event) => (edits.title = typed(event))}>`)}
      ${edits.cues.map(section)}${work.error ? html`<p class="error" role="alert">${work.error}</p>` : nothing}`,
    html`<button type="button" class="plain" data-vc-close>取消</button><button type="button" class="primary" @click=${apply}>应用并预览</button>`,
    { width: '640px' },
  )
}

export const planActions = {
  'edit-plan': openPlanEditor,
  'preview-package': previewPackaging,
  'compare-package': comparePackage,
}
