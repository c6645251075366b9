/*
 * Leads from a theme and a template to a storyboard that can be edited, saved and sent off as a
 * video. The first step collects the wish, from which the service plans the shots; the second
 * edits one shot at a time along with the caption style that all of them share. State lives in the
 * variables of mountWizard, and handlers change it and call show, which draws the page anew. Slow
 * work goes through during, which lets one task run at a time and turns failures into notices.
 */
import { render as draw, html, nothing, type TemplateResult } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { kestoErrors } from '../../../shared/errors/error-texts.ts'
import { status } from '../../kit/notice.ts'
import { options, select } from '../../kit/select.ts'
import { field, segmented, tabs } from '../../kit/ui-components.ts'
import type { Voice } from './personas.ts'

// A video from a template in two steps: what it is about, then its shots one by one.

export interface Template {
  id: string
  name: string
  group: string
  structure?: string
  visuals?: string
}

export interface Shot {
  text: string
  assetId: string
}

export interface CaptionStyle {
  size: number
  color: string
  /**
   * Both positions are fractions of the stage, counted from its left and top edges.
   */
  x: number
  y: number
}

export interface Plan {
  brief: string
  templateId: string
  /**
   * Their order is the order of the shots in the storyboard.
   */
  shots: Shot[]
  style: CaptionStyle
}

export interface WizardServices {
  voices: Voice[]
  templates: Template[]
  assets: { id: string; name: string; poster: string }[]
  plan(wish: { brief: string; templateId: string; count: number }): Promise<Shot[]>
  save(plan: Plan): Promise<unknown>
  create(plan: Plan, voice: string): Promise<unknown>
}

/**
 * A function, so that each caller gets an object of its own.
 */
export const usualStyle = (): CaptionStyle => ({ size: 48, color: '#FFFFFF', x: 0.5, y: 0.88 })

/** The shots with one of them a place further; the first and the last stay where they end. */
export function moved(shots: Shot[], from: number, by: 1 | -1): Shot[] {
  const to = from + by
  // A neighbour beyond either end does not exist, and the same array comes back unchanged.
  if (!shots[from] || !shots[to]) return shots
  // with copies, so the given array stays as it is and both values are read from the old order:
  // for a, b, c, moving 0 by 1 gives b, a, c.
  return shots.with(from, shots[to]).with(to, shots[from])
}

/**
 * Keeps the caption's point off the edges: 1.2 becomes 0.95 and -0.3 becomes 0.05.
 */
const within = (value: number) => Math.min(0.95, Math.max(0.05, value))

/** What a caption may look like. */
export const styleFits = ({ size, color }: CaptionStyle): boolean =>
  size >= 20 && size <= 96 && /^#[\da-f]{6}$/i.test(color)

/**
 * Shapes the preview only; the text of the shot keeps its punctuation. If nothing is left after
 * stripping, a sample sentence shows where the caption will be.
 */
export const captionText = (text: string): string =>
  text.replace(/[\p{P}\p{S}]/gu, '').slice(0, 28) || '让每个想法都能成为作品'

/**
 * Each key press moves the caption by a hundredth of the stage.
 */
const MOVES: Record<string, [x: number, y: number]> = {
  ArrowLeft: [-0.01, 0],
  ArrowRight: [0.01, 0],
  ArrowUp: [0, -0.01],
  ArrowDown: [0, 0.01],
}

export function mountWizard(place: HTMLElement, services: WizardServices): void {
  // Starts with the first template and the last voice; where a list is empty the id is empty too,
  // and the button for planning stays disabled.
  const form = {
    brief: '',
    templateId: services.templates[0]?.id ?? '',
    count: 3,
    voice: services.voices.at(-1)?.id ?? '',
  }
  // The category being looked at. Changing it does not change the chosen template, which may then
  // be out of sight.
  let group = services.templates[0]?.group ?? ''
  let planned = '' // the wish that the shots are for
  let plan: Plan | undefined
  let step: 1 | 2 = 1
  // The index of the shot being edited. It has to stay within the shots of the plan, as the
  // storyboard reads that shot without a check.
  let at = 0
  let busy = false

  const during = async (work: () => Promise<unknown>) => {
    // A second task is dropped, not queued, while one is running.
    if (busy) return
    busy = true
    show()
    // A rejection ends as a notice here, so the lines after it still run and the buttons are
    // released.
    await work().catch(error => status(kestoErrors.message(error)))
    busy = false
    show()
  }
  // Trimmed, so that spaces around the theme do not count as another wish.
  const wish = () => ({ brief: form.brief.trim(), templateId: form.templateId, count: form.count })
  const makePlan = () =>
    during(async () => {
      const wanted = wish()
      // Going back and pressing the button again with the same wish keeps the edited shots.
      // Setting 3 shots to 4 and back to 3 also gives the same string. This relies on wish listing
      // its keys in a fixed order.
      const isSame = planned === JSON.stringify(wanted)
      if (isSame) status('已保留现有分镜', 'note')
      else {
        status('正在构思文案与匹配画面…')
        // Assigned only once the service has answered, so a failure keeps the former plan. The
        // caption style is carried over to the new shots.
        plan = { ...wanted, shots: await services.plan(wanted), style: plan?.style ?? usualStyle() }
        planned = JSON.stringify(wanted)
        // The new plan may have fewer shots than the old one, and the old index could point past
        // its end.
        at = 0
        status('分镜已准备好，请确认文案和对应视频', 'done')
      }
      // Reached with kept shots as well as new ones, but not after a failure, which leaves the
      // user at the settings.
      step = 2
    })
  const styled = (change: Partial<CaptionStyle>) => {
    const style = { ...plan!.style, ...change }
    // A size or colour that does not fit changes nothing: the former style stays in the plan.
    if (!styleFits(style)) return status('字号应为 20–96，颜色请填写 #FFFFFF 这样的六位色值')
    plan!.style = style
    show()
  }
  const set = (change: Partial<typeof form>) => {
    Object.assign(form, change)
    show()
  }
  const valueOfEvent = (event: Event) => (event.target as HTMLInputElement).value

  const settings = (): TemplateResult => {
    // A Set keeps the order of first appearance, so the categories follow the templates.
    const groups = [...new Set(services.templates.map(template => template.group))]
    // A template, a voice and a theme that is more than spaces are all needed.
    const ready = form.templateId && form.brief.trim() && form.voice
    return html`<section><h2>视频模板 <small>${services.templates.length}</small></h2>${segmented({
      name: '模板分类',
      items: groups.map(name => [name, name] as const),
      chosen: group,
      choose: name => {
        group = name
        show()
      },
    })}<ul class="rows">${services.templates
      .filter(template => template.group === group)
      .map(
        ({
          id,
          name,
          structure,
          visuals,
        }) => html`<li><button type="button" class="plain" aria-pressed=${id === form.templateId}
          @click=${() => set({ templateId: id })}>${name}</button><small>${structure || '根据主题组织内容与画面'} · 适合：${visuals || '工程中的人物、场景与细节素材'}</small></li>`,
      )}</ul></section>
      <section><h2>视频设置</h2>${field(
        '创作主题',
        html`<textarea rows="3" maxlength="4000" placeholder="这次想讲什么？" .value=${live(form.brief)}
          @input=${(event: Event) => set({ brief: valueOfEvent(event) })}></textarea>`,
      )}<div class="pairs">${field(
        '配音音色',
        select(
          html`<select @change=${(event: Event) => set({ voice: valueOfEvent(event) })}>${options(services.voices, form.voice)}</select>`,
        ),
      )}${field(
        '镜头数量',
        select(
          html`<select @change=${(event: Event) => set({ count: Number(valueOfEvent(event)) })}>${options(
            Array.from({ length: 12 }, (_, index) => ({ id: `${index + 1}`, name: `${index + 1} 个镜头` })),
            String(form.count),
          )}</select>`,
        ),
      )}</div><button type="button" class="primary kx-ai-action" data-action="copy-create" ?disabled=${!ready || busy}
        @click=${makePlan}>生成分镜 →</button></section>`
  }

  // Edits go straight into the plan, so they survive going back to the settings. Creating the
  // video saves the plan first, and if that fails nothing is created.
  const storyboard = (now: Plan): TemplateResult => {
    const { shots, style } = now
    const shot = shots[at]!
    const asset = services.assets.find(({ id }) => id === shot.assetId)
    const go = (to: number) => () => {
      at = to
      show()
    }
    const move = (by: 1 | -1) => () => {
      now.shots = moved(shots, at, by)
      // Follows the shot to its new place, so the user goes on with the same one. The buttons are
      // disabled at the ends, which keeps the index in range.
      go(at + by)()
    }
    const drag = (event: PointerEvent) => {
      const { left, top, width, height } = (event.currentTarget as Element).getBoundingClientRect()
      // Serves both pressing and moving; moves without a pressed button are ignored. On a stage
      // that starts at 100 and is 300 wide, a pointer at 250 gives (250 - 100) / 300 = 0.5.
      if (event.buttons)
        styled({ x: within((event.clientX - left) / width), y: within((event.clientY - top) / height) })
    }
    const nudge = (event: KeyboardEvent) => {
      const [x, y] = MOVES[event.key] ?? []
      // Compared with undefined because 0 is a valid step, as for the up and down keys. Other keys
      // keep their usual effect, such as Tab leaving the stage.
      if (x === undefined) return
      // Arrow keys would otherwise scroll the page as well.
      event.preventDefault()
      styled({ x: within(style.x + x), y: within(style.y + y!) })
    }
    // Scales the size for the preview only: 48 gives 48 × 2.4 / 10.8, about 10.7px, while the plan
    // keeps 48.
    const caption = `left: ${style.x * 100}%; top: ${style.y * 100}%; color: ${style.color}; font-size: ${(style.size * 2.4) / 10.8}px`
    return html`${tabs({
      name: '镜头',
      items: shots.map((_, index) => ({ id: String(index), name: `镜头 ${String(index + 1).padStart(2, '0')}` })),
      chosen: String(at),
      choose: id => go(Number(id))(),
    })}<div class="pairs"><div class="caption-stage" tabindex="0" aria-label="字幕位置，可用方向键移动" @pointerdown=${drag} @pointermove=${drag}
        @keydown=${nudge}>${asset ? html`<img src=${asset.poster} alt="" draggable="false">` : nothing}<b style=${caption}>${captionText(shot.text)}</b></div>
      <section><small>${asset?.name ?? '素材不可用'}</small>
        <div class="line"><span>镜头 ${at + 1} / ${shots.length}</span><button type="button" class="plain" ?disabled=${!at} @click=${move(-1)}>↑ 上移</button><button
          type="button" class="plain" ?disabled=${at === shots.length - 1} @click=${move(1)}>↓ 下移</button></div>
        ${field(
          '旁白文案',
          html`<textarea rows="3" maxlength="500" .value=${live(shot.text)} @input=${(event: Event) => {
            shot.text = valueOfEvent(event)
            show()
          }}></textarea>`,
        )}${field(
          '对应视频',
          select(
            html`<select @change=${(event: Event) => {
              shot.assetId = valueOfEvent(event)
              show()
            }}>${options(services.assets, shot.assetId)}</select>`,
          ),
        )}${field(
          '字号',
          html`<input type="number" min="20" max="96" .value=${live(String(style.size))}
            @change=${(event: Event) => styled({ size: Number(valueOfEvent(event)) })}>`,
        )}${field(
          '字幕颜色',
          html`<input .value=${live(style.color)} @change=${(event: Event) => styled({ color: valueOfEvent(event) })}>`,
        )}<button type="button" class="plain" @click=${() => styled({ x: 0.5, y: 0.88 })}>字幕恢复底部居中</button></section></div>
      <div class="line"><button type="button" class="plain" @click=${() => {
        step = 1
        show()
      }}>← 返回设置</button><button type="button" class="end" ?disabled=${busy}
        @click=${() => during(() => services.save(now).then(() => status('分镜修改已保存', 'done')))}>保存修改</button><button type="button"
        class="primary kx-ai-action" data-action="ai-create" ?disabled=${busy} @click=${() =>
          during(async () => {
            await services.save(now)
            await services.create(now, form.voice)
            status('已加入创作队列', 'done')
          })}>确认并生成作品</button></div>`
  }

  // The storyboard needs both the second step and a plan; otherwise the settings are drawn.
  // lit-html updates only what differs, so drawing on each key press leaves the fields in place.
  const show = () =>
    draw(
      html`<ol class="steps"><li aria-current=${step === 1 ? 'step' : nothing}>${step === 1 ? '1' : '✓'} 创作设置</li><li
        aria-current=${step === 2 ? 'step' : nothing}>2 分镜与字幕</li></ol>${step === 2 && plan ? storyboard(plan) : settings()}`,
      place,
    )
  show()
}
