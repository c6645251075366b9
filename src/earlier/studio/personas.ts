/*
 * Draws the persona page of a studio project and the dialog that creates or edits a persona. The
 * view reads studio.persona and studio.data afresh each time it is drawn, so a step that changes
 * something writes through studio.services and then refreshes the studio. Buttons of the page hand
 * such steps to studio.run, while the dialog runs its own through one shared work object. The
 * dialog edits a draft, and the project learns of it when the form is submitted.
 */
import { html, type TemplateResult } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { actionButton } from '../../page/kit/component-runtime.ts'
import { redraw, vcModal } from '../../page/kit/dialog.ts'
import { status } from '../../page/kit/notice.ts'
import { field, kestoUI, pager } from '../../page/kit/ui-components.ts'
import { working } from '../../page/kit/working.ts'
import { keepWith, playable, type Studio } from './core.ts'
import { choice, typed } from './fields.ts'
import type { Persona } from './services.ts'

// As whom a project speaks: a name, five traits, and the voice that goes with them.

const TRAITS = {
  position: '身份定位',
  audience: '目标受众',
  direction: '内容方向',
  tone: '表达语气',
  avoid: '需要避开的内容',
}
/**
 * The order of TRAITS is also the order of the details and of the form's inputs.
 */
const names = Object.entries(TRAITS) as [keyof typeof TRAITS, string][]

/**
 * Read at each drawing, so a change of the window's height counts from the next one: 799 gives 6
 * to a page, 800 gives 8.
 */
const pageSize = () => (innerHeight < 800 ? 6 : 8)
/**
 * Spreading the name takes its first whole code point, where name[0] could cut an emoji in half.
 */
const initial = ({ name }: Persona) => html`<span class="avatar" aria-hidden="true">${[...name][0]}</span>`

/** `create` begins a video in the name of the current persona. */
export function createPersonas(studio: Studio, create: () => unknown) {
  // -1 says that no page was chosen yet; the list then puts the page of the current persona in its
  // place.
  const page = studio.kept(() => ({ now: -1 }))
  /** Materials were brought in for this persona, and their video waits to be begun. */
  const imported = studio.kept(() => ({ any: false }))

  // The saved name serves while the bound voice is absent from studio.voices, for example before
  // the voices are loaded.
  const voiceOf = ({ voice, voiceName }: Persona) =>
    studio.voices.find(({ id }) => id === voice)?.name ?? voiceName ?? (voice ? '已绑定音色' : '未绑定音色')
  // Choosing the persona that is already current ends here, without a request or a message.
  const select = async (id: string) => {
    if (id === studio.persona?.id) return
    await studio.mine(studio.services.selectPersona(studio.projectId, id))
    // Awaited before the message, so a refresh that fails is not followed by word of success.
    await studio.refresh()
    status('已选择当前人设，AI 创作将默认使用绑定音色', 'done')
  }
  // Throws when nothing is playable, before any voices are fetched. A failed loading of the voices
  // also keeps `create` from being called.
  const begin = async () => {
    if (!playable(studio).length) throw new Error('暂无可用视频，请重新导入素材')
    if (!studio.voices.length) await studio.loadVoices()
    create()
  }
  const bring = async () => {
    const { imported: count } = await studio.mine(studio.services.importMaterials(studio.projectId))
    // Nothing brought in leaves the page and the flag as they were.
    if (!count) return
    await studio.refresh()
    // Asked after the refresh, and not taken from the count, because a material that was brought
    // in need not be playable.
    imported().any = playable(studio).length > 0
    studio.show()
  }

  const list = (current: Persona) => {
    const { personas } = studio.data
    const size = pageSize()
    const pages = Math.ceil(personas.length / size)
    const shown = page()
    // indexOf compares objects, so `current` has to be the very one in the list. At 8 to a page,
    // index 10 opens page 1, the second.
    if (shown.now < 0) shown.now = Math.floor(personas.indexOf(current) / size)
    // The kept page may lie past the end once the window has grown: 13 personas fill pages 0 to 2
    // at 6 each, but only 0 and 1 at 8 each, so page 2 becomes 1.
    shown.now = Math.min(shown.now, pages - 1)
    const turn = (to: number) => {
      shown.now = to
      studio.show()
    }
    return html`<section><h2>工程人设 <small>${personas.length}</small></h2><ul class="rows">${personas
      .slice(shown.now * size, (shown.now + 1) * size)
      .map(
        one => html`<li>${initial(one)}<button type="button" class="plain" aria-pressed=${one === current}
          @click=${() => studio.run(() => select(one.id))}>${one.name}<small>${voiceOf(one)}</small></button>${
            one === current ? html`<small class="end">当前</small>` : ''
          }</li>`,
      )}</ul><div class="line centred">${pager(shown.now, pages, turn)}</div></section>`
  }
  // The one button at the foot depends on the materials: just imported ones offer to begin with a
  // chip naming the persona, other playable ones offer to begin, and with none it offers the
  // import. An empty trait shows a placeholder.
  const details = (one: Persona): TemplateResult => html`<section><small>当前工程的人设</small>
    <div class="line">${initial(one)}<h2>${one.name}</h2><small>配音音色 · ${voiceOf(one)}</small><button type="button" class="end"
      @click=${() => openPersona(studio, one)}>编辑人设</button></div>
    <dl>${names.map(([trait, name]) => html`<dt>${name}</dt><dd>${one[trait] || '暂未填写'}</dd>`)}</dl>${
      imported().any
        ? html`<div class="line"><span class="chip">人设 · ${one.name}</span><button type="button" class="primary" @click=${() => studio.run(begin)}>开始创作</button></div>`
        : playable(studio).length
          ? html`<div class="line"><button type="button" class="primary" @click=${() => studio.run(begin)}>使用此人设创作 →</button></div>`
          : html`<div class="line"><button type="button" class="primary" @click=${() => studio.run(bring)}>导入素材</button></div>`
    }</section>`

  const view = (): TemplateResult => {
    const { persona } = studio
    return html`<div class="line"><p>为当前工程设置不同的身份、内容方向与表达风格。</p><span class="end"></span>${actionButton('persona-new', '新建人设')}</div>${
      persona
        ? html`<div class="studio-columns">${list(persona)}${details(persona)}</div>`
        : kestoUI.empty({
            title: '为这个工程创建第一份人设信息',
            description: '音色可选；同一个音色可以绑定多个人设。',
            action: 'persona-new',
            label: '新建人设',
          })
    }`
  }
  // The wrapper drops whatever the action is called with, so the dialog opens without a persona
  // and makes a new one.
  return { view, actions: { 'persona-new': () => openPersona(studio) } }
}

/**
 * Opens the form for the given persona, or for a new one when there is none. It appears at once
 * and does not wait for the voices.
 */
function openPersona(studio: Studio, persona?: Persona): void {
  const { services, projectId } = studio
  // A copy, so typing does not alter the persona the page is showing, and closing the dialog drops
  // the changes.
  const draft: Omit<Persona, 'id'> & { id?: string } = { ...persona, name: persona?.name ?? '' }
  let prompt = ''
  // Passed as a function because `dialog` gets its value only further down.
  const work = working<'generate' | 'save'>(() => dialog)
  const generate = () => {
    if (!prompt.trim()) return status('请先填写人设描述')
    return work.run(async wait => {
      // Overwrites just the fields the answer carries; the rest of the draft, and its id if it has
      // one, stay.
      Object.assign(draft, await wait(studio.mine(services.generatePersona(projectId, prompt))))
      status('人设信息已生成，可继续修改，保存后才生效', 'done')
    }, 'generate')
  }
  const save = (event: Event) => {
    // Keeps the browser from sending the form itself and leaving the page.
    event.preventDefault()
    return work.run(async () => {
      const voiceName = studio.voices.find(({ id }) => id === draft.voice)?.name ?? draft.voiceName
      const id = await studio.mine(services.savePersona(projectId, { ...draft, voiceName }))
      // A new persona becomes the current one; editing leaves the selection alone.
      if (!persona) await studio.mine(services.selectPersona(projectId, id))
      // Reached only when the requests above succeeded, so after a failure the form stays open
      // with what was typed.
      dialog.close()
      await studio.refresh()
      status('人设信息已保存，后续创作将使用这份人设信息', 'done')
    }, 'save')
  }
  // `live` compares with what the input holds now, not with what was last drawn; without it a
  // generated value equal to the last drawn one would not replace typed text.
  const input = (key: 'name' | keyof typeof TRAITS, label: string) =>
    field(
      label,
      html`<input ?required=${key === 'name'} .value=${live(draft[key] ?? '')} @input=${(event: Event) => (draft[key] = typed(event))}>`,
    )
  // A bound voice that is not in the list gets an entry of its own at the end, so the field can
  // still show it and saving does not silently unbind it.
  const offered = () => {
    const { voice, voiceName = '原绑定音色（当前不可用）' } = draft
    const isListed = !voice || studio.voices.some(({ id }) => id === voice)
    return [
      { id: '', name: '不绑定，创作时选择' },
      ...studio.voices,
      ...(isListed ? [] : [{ id: voice, name: voiceName }]),
    ]
  }
  // The save button stands outside the form element and submits it through form="persona", so that
  // name must match the form's id.
  const dialog = vcModal(
    persona ? '编辑人设信息' : '新建人设信息',
    () =>
      html`<form id="persona" @submit=${save}>${field(
        '人设描述',
        html`<textarea rows="2" @input=${(event: Event) => (prompt = typed(event))}></textarea>`,
      )}<button type="button" class="kx-ai-action" data-action="persona-generate" ?disabled=${!!work.now} @click=${generate}>${
        work.now === 'generate' ? '生成中…' : '生成人设信息'
      }</button>${input('name', '人设名称')}${names.map(([trait, name]) => input(trait, name))}${choice(
        '配音音色',
        offered(),
        draft.voice ?? '',
        voice => (draft.voice = voice),
      )}<p class="error" role="alert">${work.error}</p></form>`,
    () =>
      html`<button type="button" class="plain" data-vc-close>取消</button><button class="primary" form="persona" ?disabled=${!!work.now}>保存人设</button>`,
  )
  keepWith(studio, dialog)
  if (studio.voices.length) return
  // Drawn again once the voices arrive; until then the field offers no voice or the one already
  // bound.
  studio.loadVoices().then(
    () => redraw(dialog),
    () => {}, // a persona does without
  )
}
