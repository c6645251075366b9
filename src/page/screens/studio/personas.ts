/*
 * Shows the personas of a project as a paged list beside the details of the current one, and lets
 * the user choose, create and edit them. mountPersonas holds the list, the current id and the
 * page, and draws everything again through show after a change. Editing happens in a dialog on a
 * copy, which a model may fill in from a description. Only saving hands the copy to the service;
 * the full list that comes back replaces the old one.
 */
import { render as draw, html, type TemplateResult } from 'lit-html'
import { vcModal } from '../../kit/dialog.ts'
import { status } from '../../kit/notice.ts'
import { options, select } from '../../kit/select.ts'
import { field, kestoUI, pager } from '../../kit/ui-components.ts'
import { working } from '../../kit/working.ts'

// As whom a project speaks: a name, five traits, and the voice that goes with them.

const TRAITS = {
  position: '身份定位',
  audience: '目标受众',
  direction: '内容方向',
  tone: '表达语气',
  avoid: '需要避开的内容',
}

/**
 * Derived from TRAITS, so a trait added there also appears in this type, in the details and in the
 * form.
 */
type Traits = Partial<Record<keyof typeof TRAITS, string>>

export interface Persona extends Traits {
  id: string
  name: string
  voice?: string
  /**
   * Kept beside the id, so that a voice that is no longer offered can still be named.
   */
  voiceName?: string
}

export interface Voice {
  id: string
  name: string
}

export interface PersonaServices {
  voices: Voice[]
  personas: Persona[] // of the project
  /**
   * The answer may be partial, and the keys it holds overwrite those in the form.
   */
  generate(prompt: string): Promise<Traits & { name?: string }>
  /** Without an id a new one is made; it answers all of them. */
  save(persona: Omit<Persona, 'id'> & { id?: string }): Promise<Persona[]>
  select(id: string): Promise<unknown>
  /** Begins a video in this persona's name. */
  create(persona: Persona): void
}

/**
 * The cast gives back the key types that Object.entries widens to string. The order in TRAITS is
 * the order on the screen.
 */
const names = Object.entries(TRAITS) as [keyof typeof TRAITS, string][]
/**
 * Asked at each drawing, so a change of the window's height counts from the next drawing on.
 */
const pageSize = () => (innerHeight < 800 ? 6 : 8)
/**
 * Spreading splits by code points, so a name that begins with an emoji does not give half a
 * character.
 */
const initial = ({ name }: Persona) => html`<span class="avatar" aria-hidden="true">${[...name][0]}</span>`

export function mountPersonas(place: HTMLElement, services: PersonaServices): void {
  // Starts from the services' list and is replaced after each save.
  let { personas } = services
  let current = personas[0]?.id
  let page = 0

  // The listed name comes first, as it is the current one, then the name stored with the persona;
  // the last texts only tell whether a voice is bound.
  const voiceOf = ({ voice, voiceName }: Persona) =>
    services.voices.find(({ id }) => id === voice)?.name ?? voiceName ?? (voice ? '已绑定音色' : '未绑定音色')
  const choose = async (id: string) => {
    await services.select(id)
    // Set only after the service has accepted the choice, so a failure leaves the former persona
    // marked.
    current = id
    show()
    status('已选择当前人设，AI 创作将默认使用绑定音色', 'done')
  }
  const edit = (persona?: Persona) =>
    openPersona(services, persona, all => {
      // Has to compare with the old list before it is replaced. With a and b known and a, b and c
      // returned, c becomes the current one; after an edit nothing is new and the choice stays.
      const added = all.find(({ id }) => !personas.some(one => one.id === id))
      personas = all
      if (added) current = added.id
      show()
    })

  const list = () => {
    const size = pageSize()
    const pages = Math.max(1, Math.ceil(personas.length / size))
    // Keeps the page in range when the list or the window changes: 13 personas make 3 pages of 6,
    // but only 2 pages of 8, so the last page moves from 2 to 1.
    page = Math.min(page, pages - 1)
    const turn = (to: number) => {
      page = to
      show()
    }
    return html`<section><h2>工程人设 <small>${personas.length}</small></h2><ul class="rows">${personas
      .slice(page * size, (page + 1) * size)
      .map(
        one => html`<li>${initial(one)}<button type="button" class="plain" aria-pressed=${one.id === current}
          @click=${() => choose(one.id)}>${one.name}<small>${voiceOf(one)}</small></button>${one.id === current ? html`<small class="end">当前</small>` : ''}</li>`,
      )}</ul><div class="line">${pager(page, pages, turn)}</div></section>`
  }
  const shown = (one: Persona): TemplateResult => html`<section><small>当前工程的人设</small>
    <div class="line">${initial(one)}<h2>${one.name}</h2><small>配音音色 · ${voiceOf(one)}</small><button type="button" class="end"
      @click=${() => edit(one)}>编辑人设</button></div>
    <dl>${names.map(([trait, name]) => html`<dt>${name}</dt><dd>${one[trait] || '暂未填写'}</dd>`)}</dl>
    <button type="button" class="primary" @click=${() => services.create(one)}>使用此人设创作 →</button></section>`
  const show = () => {
    // Falls back to the first persona if the current id is not in the list; an empty list leads to
    // the invitation to create one.
    const now = personas.find(({ id }) => id === current) ?? personas[0]
    draw(
      html`<div class="line"><h1>人设信息</h1><button type="button" class="end" @click=${() => edit()}>＋ 新建人设</button></div>
        <p>为当前工程设置不同的身份、内容方向与表达风格。</p>${
          now
            ? html`<div class="pairs">${list()}${shown(now)}</div>`
            : kestoUI.empty({
                title: '为这个工程创建第一份人设信息',
                description: '音色可选；同一个音色可以绑定多个人设。',
              })
        }`,
      place,
    )
  }
  show()
}

function openPersona(services: PersonaServices, persona: Persona | undefined, saved: (all: Persona[]) => void): void {
  // A copy, so that closing the dialog without saving leaves the persona in the list as it was.
  const draft: Omit<Persona, 'id'> = { ...persona, name: persona?.name ?? '' }
  let prompt = ''
  // The dialog is handed over as a function because it is assigned further down, while its content
  // already reads work.
  const work = working<'generate' | 'save'>(() => dialog)
  const generate = () => {
    if (!prompt.trim()) return status('请先填写人设描述')
    return work.run(async wait => {
      // Generated fields replace what was typed in them; the chosen voice is not part of the
      // answer's type. Nothing is stored until the user saves.
      Object.assign(draft, await wait(services.generate(prompt)))
      status('人设信息已生成，可继续修改，保存后才生效', 'done')
    }, 'generate')
  }
  const save = (event: Event) => {
    // Without this the browser would submit the form itself and leave the page.
    event.preventDefault()
    return work.run(async () => {
      const voiceName = services.voices.find(({ id }) => id === draft.voice)?.name ?? draft.voiceName
      // The id is put after the spread draft: that of the edited persona, or undefined, which
      // makes a new one. The dialog closes only once saving has worked, so a failure keeps what
      // was typed.
      saved(await services.save({ ...draft, id: persona?.id, voiceName }))
      dialog.close()
      status('人设信息已保存，后续创作将使用这份人设信息', 'done')
    }, 'save')
  }
  // Typing writes straight into the draft without a redraw; saving reads it from there.
  const input = (key: 'name' | keyof typeof TRAITS, label: string) =>
    field(
      label,
      html`<input required=${key === 'name'} .value=${draft[key] ?? ''}
        @input=${(event: Event) => (draft[key] = (event.target as HTMLInputElement).value)}>`,
    )
  const isListed = services.voices.some(({ id }) => id === draft.voice)
  // A bound voice that is no longer offered gets an option of its own. Otherwise the select could
  // not show it, and the user would take another voice for the bound one.
  const bound =
    draft.voice && !isListed ? [{ id: draft.voice, name: draft.voiceName ?? '原绑定音色（当前不可用）' }] : []
  const dialog = vcModal(
    persona ? '编辑人设信息' : '新建人设信息',
    () =>
      html`<form id="persona" @submit=${save}>${field(
        '人设描述',
        html`<textarea rows="2" @input=${(event: Event) => (prompt = (event.target as HTMLTextAreaElement).value)}></textarea>`,
      )}<button type="button" class="kx-ai-action" data-action="persona-generate" ?disabled=${!!work.now} @click=${generate}>${
        work.now === 'generate' ? '生成中…' : '生成人设信息'
      }</button>${input('name', '人设名称')}${names.map(([trait, name]) => input(trait, name))}${field(
        '配音音色',
        select(
          html`<select @change=${(event: Event) => (draft.voice = (event.target as HTMLSelectElement).value)}>${options(
            [{ id: '', name: '不绑定，创作时选择' }, ...services.voices, ...bound],
            draft.voice ?? '',
          )}</select>`,
        ),
      )}<p class="error" role="alert">${work.error}</p></form>`,
    () =>
      html`<button type="button" class="plain" data-vc-close>取消</button><button class="primary" form="persona" ?disabled=${!!work.now}>保存人设</button>`,
  )
}
