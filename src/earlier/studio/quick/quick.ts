/*
 * Draws two views, one to manage a project's presenters and one to make a demonstration video from
 * one of them. Both read the same kept choices, and `now` works out from these which presenter and
 * appearance are meant. Handlers change choices through `set`, which also saves them and redraws.
 * Making a video goes from `generate` through `quickSnapshot`, which checks the choices, to the
 * records in `createDemos`.
 */
import { html, nothing, type TemplateResult } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { actionButton } from '../../../page/kit/component-runtime.ts'
import { kestoConfirm } from '../../../page/kit/confirm.ts'
import { icon } from '../../../page/kit/icon-runtime.ts'
import { status } from '../../../page/kit/notice.ts'
import { field, kestoUI, segmented } from '../../../page/kit/ui-components.ts'
import { videoStage } from '../../../page/player/video-stage.ts'
import { latest } from '../../../shared/latest.ts'
import type { Studio } from '../core.ts'
import { choice, typed } from '../fields.ts'
import type { Appearance, Presenter, QuickChoices } from '../services.ts'
import { colorOf, newChoices, quickSnapshot, SUBTITLES, vcSelected, vcWrite, voiceOf } from './choices.ts'
import { createDemos, type Demo, vcResult } from './demos.ts'
import { vcCaption, vcOpenAppearance, vcOpenPerson } from './dialogs.ts'

const HELP = '参考视频用于保持出镜形象，口播内容由文案决定。先生成文案，再合成语音与人物口型。'

/**
 * Without a poster, or without an appearance at all, a user icon takes the picture's place.
 */
const face = (appearance?: Appearance) =>
  appearance?.poster ? html`<img src=${appearance.poster} alt="">` : html`<span class="swatch">${icon('user')}</span>`
const frame = ({ width, height }: Appearance) => `${width} × ${height}`

/** The presenters of a project, and one video at a time from one of them. Every project keeps its own choices. */
export function createQuick(studio: Studio) {
  const { services } = studio
  const demos = createDemos(studio)
  // The example direction is offered once in the life of this object, to the first choices that
  // are built.
  let isFirst = true

  // Stored choices are spread over the defaults, so a field that was never stored still has a
  // value, and a stored direction wins over the example. `projectId` is captured here, so a save
  // goes to the project the choices belong to even if another is open by then.
  const own = studio.kept(() => {
    const { projectId, data } = studio
    const choices = { ...newChoices(isFirst), ...data.choices }
    isFirst = false
    return { choices, error: '', save: latest(async () => void (await services.saveChoices(projectId, choices))) }
  })
  const choices = () => own().choices
  // The way handlers change choices. The object is changed in place because `save` closed over
  // that very object; a new one would never be stored. Any change also clears the last error,
  // since it may have been about the value just filled in. The save isn't awaited, so the page
  // redraws at once and a failure is told separately.
  const set = (change: Partial<QuickChoices>) => {
    const now = own()
    Object.assign(now.choices, change)
    now.error = ''
    now.save().catch(studio.tell)
    studio.show()
  }
  // Worked out afresh on each call and never stored, so it follows changes in the list. If the
  // chosen id is gone, `vcSelected` falls back to the first presenter and their first appearance.
  const now = () => vcSelected(studio.data.people, choices())
  // Clears the voice, because one chosen by hand would outrank the default of the newly picked
  // presenter or appearance in `voiceOf`. With no appearance given, the presenter's first one is
  // used.
  const pick = (person: string, appearance = '') => set({ person, appearance, voice: '' })

  // ----- people

  const addAppearance = () => {
    // An appearance needs someone to belong to, so with no presenter this begins with `create`.
    // That one comes back here after saving, when `now` finds the person.
    const { p } = now()
    if (!p) return create()
    vcOpenAppearance(studio, p.id, appearance => pick(p.id, appearance))
  }
  const create = () =>
    vcOpenPerson(studio, undefined, person => {
      // The new person must be picked first: `addAppearance` asks `now` whom the video is for, and
      // would otherwise take the presenter chosen before.
      pick(person.id)
      addAppearance()
    })
  const edit = () => {
    const { p } = now()
    // The choices refer to the person by id, so an edit needs no new pick, just a redraw.
    if (p) vcOpenPerson(studio, p, () => studio.show())
  }
  // Goes round in a circle. The length is added because `%` keeps the sign in JavaScript: with
  // three appearances, going back from the first gives (0 - 1 + 3) % 3 = 2, the last. The length
  // must not be 0; the arrows are disabled below two appearances.
  const turn = (by: number) => () => {
    const { p, a } = now()
    const { appearances = [] } = p ?? {}
    const next = (appearances.indexOf(a!) + by + appearances.length) % appearances.length
    pick(p!.id, appearances[next]!.id)
  }
  const remove = async () => {
    const { p } = now()
    const { response } = await kestoConfirm({
      title: '从工程移除人物？',
      message: `将移除“${p!.name}”与工程的关联，原始视频与已生成作品保留。`,
      buttons: ['取消', '移除人物'],
      type: 'warning',
    })
    // The answer is an index into `buttons`, so 1 is the removal and everything else leaves the
    // project as it is.
    if (response !== 1) return
    const { projectId, data } = studio
    await studio.mine(
      services.savePeople(
        projectId,
        data.people.filter(({ id }) => id !== p!.id),
      ),
    )
    await studio.refresh()
  }

  const person = ({ id, name, appearances }: Presenter, isChosen: boolean) =>
    html`<li><button type="button" class="setting" aria-pressed=${isChosen} @click=${() => pick(id)}>${face(appearances[0])}<span><b>${name}</b><small>${appearances.length} 个形象</small></span>${icon('check')}</button></li>`
  const vcPersonView = (): TemplateResult => {
    const { people } = studio.data
    const { p, a } = now()
    // Nothing below runs without a presenter, so the rest of the view can use `p` freely. `a` may
    // still be missing, and each use of it has a fallback.
    if (!p)
      return kestoUI.empty({
        title: '添加第一位出镜人物',
        description: '创建人物并上传参考视频，建立可复用的视频形象。',
        action: 'person-new',
        label: '创建人物',
      })
    const { appearances } = p
    // Counts from 1. With no appearance `indexOf` gives -1, so the sum is 0 and is raised to 1;
    // the counter then reads "1 / 1".
    const place = Math.max(1, appearances.indexOf(a!) + 1)
    // This is the person's own default, whatever voice is chosen for the current video. An id that
    // isn't in the loaded voices gives no name, and the view says 待设置.
    const voice = studio.voices.find(({ id }) => id === p.voice)?.name
    // Both arrows share this; the sign of `by` decides the direction and the icon.
    const arrow = (name: string, by: number) =>
      html`<button type="button" class="plain icon-only" aria-label=${name} title=${name} ?disabled=${appearances.length < 2}
        @click=${turn(by)}>${icon(by < 0 ? 'chevron-left' : 'chevron-right')}</button>`
    return html`<div class="line"><p>统一准备出镜形象、音色与创作素材。</p><span class="end"></span>${actionButton('person-new', '创建人物', { kind: 'primary' })}</div>
      <div class="studio-people"><section><h2>工程人物 · ${people.length}</h2><ul>${people.map(one => person(one, one === p))}</ul></section>
      <section>${
        a?.video
          ? videoStage({
              label: a.name,
              url: a.video,
              poster: a.poster,
              width: a.width,
              height: a.height,
            })
          : html`<div class="ui-empty"><h2>还没有视频形象</h2><button type="button" class="primary" @click=${addAppearance}>上传人物视频</button></div>`
      }<div class="line centred">${arrow('上一个形象', -1)}<output>${place} / ${Math.max(1, appearances.length)}</output>${arrow('下一个形象', 1)}</div></section>
      <section><h2>${p.name}</h2><div class="line"><span class="chip">${a?.name ?? '未添加形象'}</span>${a ? html`<span class="chip">${frame(a)}</span>` : nothing}</div>
        <p>${p.description || '为人物添加介绍，帮助创作时选择。'}</p><h3>形象描述</h3><p>${a?.description || '上传视频后，可以填写服装、场景与适用内容。'}</p>
        <dl><dt>默认音色</dt><dd>${voice ?? '待设置'}</dd><dt>参考视频</dt><dd>${a ? `${a.duration.toFixed(1)} 秒` : '未上传'}</dd><dt>输出画幅</dt><dd>根据形象自动匹配标准画布</dd></dl>
        <div class="line"><button type="button" class="primary" @click=${() => studio.go('quick')}>用此形象创作</button><button type="button"
          @click=${addAppearance}>添加形象</button><button type="button" @click=${edit}>编辑人物</button><button type="button"
          class="plain icon-only danger" aria-label="移除人物" title="移除人物" @click=${() => studio.run(remove)}>${icon('trash-2')}</button></div></section></div>`
  }

  // ----- one video

  const write = async () => {
    // Read before the question, so the text put in is the one that was compared.
    const { script, direction } = choices()
    // Throws on an empty direction before anything is asked or replaced.
    const text = vcWrite(direction)
    // Asks only when something would be lost: an empty script, or one that already equals the new
    // text, is replaced without a question.
    if (script.trim() && script.trim() !== text) {
      const { response } = await kestoConfirm({
        title: '替换现有文案？',
        message: '将按创作方向重新生成文案，现有文案会被替换。',
        buttons: ['取消', '替换文案'],
        type: 'warning',
      })
      if (response !== 1) return
    }
    // Switches to the fine mode, because the script's field is shown there and nowhere else.
    set({ script: text, mode: 'fine' })
    status('文案已生成，可继续修改', 'done')
  }
  const generate = () => {
    // One demonstration at a time across all projects, as `isMaking` doesn't look at the project.
    if (demos.isMaking()) return
    try {
      // Arguments are evaluated first, so if something is missing `quickSnapshot` throws and
      // `make` never starts; the empty address is therefore never rendered. The promise isn't
      // awaited, since a failed rendering ends in its record and not here.
      demos.make(now().a?.video ?? '', quickSnapshot(choices(), now()))
    } catch (failure) {
      // Kept with the project's choices, where the view reads it and the next `set` clears it.
      own().error = (failure as Error).message
      studio.show()
    }
  }
  // Held between calls so that a second press stops the first sample and two voices don't sound
  // together.
  let sample: HTMLAudioElement | undefined
  const audition = async () => {
    sample?.pause()
    // Plays the voice that would be used, which may be the default of the appearance or presenter
    // and not one chosen by hand.
    const voice = studio.voices.find(({ id }) => id === voiceOf(choices(), now()))
    if (!voice?.url) throw new Error('此音色暂时无法试听')
    sample = new Audio(voice.url)
    await sample.play()
    status('正在试听', 'note')
  }

  const templates = (filter: string): TemplateResult => {
    const { people } = studio.data
    const { a } = now()
    // One entry for each appearance, paired with its presenter. Someone without appearances adds
    // nothing, so the list can be empty although there are presenters.
    const listed = people
      .filter(({ id }) => filter === 'all' || id === filter)
      .flatMap(p => p.appearances.map(appearance => ({ p, appearance })))
    // The pressed card is found by comparing objects, which works because `now` returns an element
    // of the same lists that are shown here.
    return html`<section><div class="line"><h2>出镜形象模板</h2><small class="end">${listed.length} 个可用形象</small></div>${segmented(
      {
        name: '按人物筛选',
        items: [['all', '全部人物'], ...people.map(({ id, name }) => [id, name] as const)],
        chosen: filter,
        choose: filterPerson => set({ filterPerson }),
      },
    )}<div class="choices">${
      listed.length
        ? listed.map(
            ({ p, appearance }) =>
              html`<button type="button" class="card" aria-pressed=${appearance === a} @click=${() => pick(p.id, appearance.id)}>${face(appearance)}<span><b>${appearance.name}</b><small>${p.name} · ${
                appearance.description || p.description
              }</small></span>${icon('check')}</button>`,
          )
        : html`<p>还没有可用形象</p>`
    }</div><button type="button" class="link" @click=${() => studio.go('people')}>管理出镜形象</button></section>`
  }
  // A failure's text takes the place of the stage. The button appears once there is a video, which
  // `vcResult` needs.
  const demo = (one: Demo) =>
    html`<li><div><b>${one.title}</b><small>${one.error ?? one.stage}</small></div>${
      one.video ? html`<button type="button" @click=${() => vcResult(one)}>查看演示</button>` : nothing
    }</li>`
  const vcAIView = (): TemplateResult => {
    // Without presenters there is nobody to choose, so the view leads to the page where they are
    // made.
    if (!studio.data.people.length)
      return kestoUI.empty({
        title: '先准备出镜人物',
        description: '上传人物视频形象，并设置默认音色。',
        action: 'go-people',
        label: '准备人物',
      })
    const chosen = choices()
    const { mode, direction, script, subtitle, filterPerson } = chosen
    const { p, a } = now()
    const isFine = mode === 'fine'
    const isMaking = demos.isMaking()
    const voice = voiceOf(chosen, { p, a })
    // What the voice would be with nothing chosen by hand; that entry is marked as the default in
    // the list. An appearance's `voiceId` counts before the person's voice, as in `voiceOf`.
    const usual = a?.voiceId ?? p?.voice
    const voices = studio.voices.map(({ id, name }) => ({ id, name: id === usual ? `${name} · 人物默认` : name }))
    // Spreading counts code points, so a character stored as two UTF-16 units counts once. The
    // reading time below assumes four a second: 90 characters give 22.5, shown as 23 seconds, and
    // an empty script shows 1.
    const words = [...script].length
    const made = demos.of(studio.projectId)
    // Text fields call `set` on every input, which redraws them while the user types. `live`
    // compares with what the field really holds, so the text is written only where it differs. The
    // list of voices gets an empty first entry just while no voice is set, so that the first real
    // one doesn't look chosen.
    return html`<div class="line"><p>选择出镜形象和创作方向，生成这个人物讲述的演示视频。</p><span class="end"></span>${segmented(
      {
        name: '创作方式',
        items: [
          ['batch', '一键创作'],
          ['fine', '精细创作'],
        ],
        chosen: mode,
        choose: mode => set({ mode }),
      },
    )}</div><div class="studio-columns">${templates(filterPerson)}<section>
      <div class="line"><h2>${isFine ? '口播内容' : '创作方向'}</h2><button type="button" class="plain help" aria-label="口播生成说明" aria-expanded="false"
        data-help=${HELP}>${icon('circle-help')}</button></div>
      ${a ? html`<p><b>${p!.name} · ${a.name}</b><small> ${frame(a)} · 自动适配输出画幅</small></p>` : nothing}
      ${
        isFine
          ? html`${field(
              '口播文案',
              html`<textarea id="vc-script" rows="7" maxlength="2000" placeholder="输入需要人物讲述的内容" .value=${live(script)}
                @input=${(event: Event) => set({ script: typed(event) })}></textarea>`,
              { count: '可以直接修改' },
            )}<button type="button" class="kx-ai-action" @click=${() => studio.run(write)}>${icon('sparkles')}按方向生成文案</button>`
          : nothing
      }${field(
        isFine ? '创作方向（用于生成文案）' : '这次想讲什么？',
        html`<textarea id="vc-direction" rows="3" maxlength="1000" placeholder="例如：介绍鲜花日常养护的三个小技巧" .value=${live(direction)}
          @input=${(event: Event) => set({ direction: typed(event) })}></textarea>`,
      )}<div class="pairs">${choice('口播音色', voice ? voices : [{ id: '', name: '请选择音色' }, ...voices], voice, voice => set({ voice }), { id: 'vc-voice' })}${choice(
        '字幕模板',
        SUBTITLES,
        subtitle,
        id => set({ subtitle: id as QuickChoices['subtitle'], color: colorOf(id) }),
        { id: 'vc-subtitle' },
      )}</div><div class="line"><button type="button" class="plain" @click=${() => studio.run(audition)}>试听音色</button><button type="button" class="plain"
        @click=${() => vcCaption(chosen.color, color => set({ color }))}>字幕样式</button></div>
      <small>${
        isFine
          ? `当前文案 ${words} 字 · 朗读约 ${Math.max(1, Math.ceil(words / 4))} 秒`
          : '自动组织口播文案，可在精细创作中修改后生成。'
      }</small><p class="error" id="vc-error" role="alert">${own().error}</p>
      <div class="line"><small>演示视频在本页制作，没有配音与口型</small><button type="button" class="primary kx-ai-action end" ?disabled=${isMaking}
        aria-busy=${isMaking || nothing} @click=${generate}>${isMaking ? '正在生成' : '生成演示视频'}</button></div>
      ${made.length ? html`<h3>演示任务</h3><ul class="rows">${made.map(demo)}</ul>` : nothing}</section></div>`
  }
  // The keys are the action names that the buttons and empty states above carry; renaming one
  // means renaming it there too.
  return { vcPersonView, vcAIView, actions: { 'person-new': create, 'go-people': () => studio.go('people') } }
}
