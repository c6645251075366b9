/*
 * Three dialogs for the presenter page and the creation page: one for a person, one for a video
 * that shows them, one for the caption colour. The first two collect input in local variables,
 * check it on submit inside a `working` runner, and write the whole list of presenters back
 * through `save`. Only then is the caller's `saved` callback told what was made. The caption
 * dialog stores nothing itself and hands its colour to `apply`.
 */
import { html } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { color } from '../../../page/kit/color-picker.ts'
import { vcModal } from '../../../page/kit/dialog.ts'
import { fileZone } from '../../../page/kit/file-zone.ts'
import { status } from '../../../page/kit/notice.ts'
import { readVideo } from '../../../page/kit/picked-video.ts'
import { field } from '../../../page/kit/ui-components.ts'
import { working } from '../../../page/kit/working.ts'
import { keepWith, type Studio } from '../core.ts'
import { choice, typed } from '../fields.ts'
import type { Presenter } from '../services.ts'

/** Keeps the presenters of the project as they are now, and shows them. */
async function save({ services, projectId, data, mine, refresh }: Studio, people: Presenter[]): Promise<void> {
  // The list is replaced whole, so a caller passes every presenter and not just the changed one.
  // The refresh waits for the service to have taken the list.
  data.people = people
  await mine(services.savePeople(projectId, people))
  await refresh()
}

/**
 * The footer stands outside the form, so the submit button names its form by id. Both buttons are
 * disabled while work runs.
 */
const buttons = (form: string, name: string, busy: boolean) =>
  html`<button type="button" class="plain" data-vc-close ?disabled=${busy}>取消</button><button class="primary" form=${form} ?disabled=${busy}>${name}</button>`

/** Creates a person, or changes one. `saved` is told who it is. */
export function vcOpenPerson(studio: Studio, known: Presenter | undefined, saved: (person: Presenter) => void): void {
  const { voices, data } = studio
  // A known person is copied, so typing changes the copy and cancelling leaves the project's data
  // as it was. A new one begins with the first voice in the list, or with none if the list is
  // empty.
  const person: Presenter = known
    ? { ...known }
    : { id: crypto.randomUUID(), name: '', description: '', voice: voices[0]?.id ?? '', appearances: [] }
  // `dialog` is assigned further down; the arrow reads it when the runner needs it, not here.
  const work = working(() => dialog, { holds: true })
  const submit = (event: Event) => {
    event.preventDefault()
    return work.run(async () => {
      const name = person.name.trim()
      // Thrown inside the runner, whose `error` is what the name field displays. A name of spaces
      // counts as empty.
      if (!name) throw new Error('请填写人物名称')
      const whole = { ...person, name }
      // An edited person keeps their place in the list; a new one goes to the end.
      await save(studio, known ? data.people.map(one => (one.id === known.id ? whole : one)) : [...data.people, whole])
      dialog.close()
      status(known ? '人物已保存' : '人物已创建，请添加视频形象', 'done')
      // Called after the list is saved and this dialog closed, so the callback can find the person
      // in the studio's data and open another dialog.
      saved(whole)
    })
  }
  const dialog = vcModal(
    known ? '编辑人物' : '创建人物',
    () =>
      html`<form id="vc-person" @submit=${submit}>${field(
        '人物名称',
        html`<input id="vc-person-name" maxlength="30" placeholder="例如：苏晴" .value=${live(person.name)}
        @input=${(event: Event) => (person.name = typed(event))}>`,
        { error: work.error },
      )}${field(
        '人物介绍',
        html`<textarea id="vc-person-description" rows="3" maxlength="500" placeholder="介绍人物身份与适合的内容" .value=${live(person.description)}
        @input=${(event: Event) => (person.description = typed(event))}></textarea>`,
      )}${choice('默认音色', voices, person.voice, voice => (person.voice = voice), { id: 'vc-person-voice' })}</form>${
        known ? '' : html`<small>创建后上传人物视频，可为一个人物添加多个形象。</small>`
      }`,
    () => buttons('vc-person', known ? '保存人物' : '创建人物', !!work.now),
  )
  keepWith(studio, dialog).querySelector('input')!.focus()
}

/** What went wrong with a file, in the words of this form. */
const unreadable = (failure: Error) => {
  // Always throws, so the caller's `await` never gets a value from it. A message containing 超时 is
  // told as a timeout, and the rest as a file that can't be played.
  throw new Error(
    failure.message.includes('超时') ? '读取视频超时，请更换文件' : '无法读取视频，请选择可播放的视频文件',
  )
}

/** Adds a video that shows a person. Its address lives as long as the page. */
export function vcOpenAppearance(studio: Studio, personId: string, saved: (id: string) => void): void {
  // These live as long as the dialog. The template reads them on each drawing, so text and file
  // survive a redraw.
  let name = ''
  let description = ''
  let file: File | undefined
  const work = working(() => dialog, { holds: true })
  const submit = (event: Event) => {
    event.preventDefault()
    return work.run(async () => {
      if (!name.trim() || !file) throw new Error('请填写形象名称并选择视频')
      // Stands before the `try`, because a failed reading leaves no address here to release.
      const { url: video, ...seen } = await readVideo(file).catch(unreadable)
      const { width, height, duration, poster } = seen
      try {
        // A size of 0 or a duration that is NaN or Infinity is refused, since the output frame and
        // the displayed seconds are derived from them.
        if (!width || !height || !Number.isFinite(duration)) throw new Error('视频尺寸或时长无法识别')
        const { people } = studio.data
        // Reading a file takes time, and the person may have been removed or the project changed
        // meanwhile. Without this check the map below would match nobody and the video would be
        // lost without a word.
        if (!people.some(({ id }) => id === personId)) throw new Error('工程或人物已变化，请重新添加')
        const made = { id: crypto.randomUUID(), name: name.trim(), description, video, poster, width, height, duration }
        const add = (one: Presenter) =>
          one.id === personId ? { ...one, appearances: [...one.appearances, made] } : one
        await save(studio, people.map(add))
        saved(made.id)
      } catch (failure) {
        // The address keeps the file's data alive until it is revoked, so a failure gives it back
        // before going on to the runner.
        URL.revokeObjectURL(video)
        throw failure
      }
      dialog.close()
      status('视频形象已添加', 'done')
    })
  }
  const dialog = vcModal(
    '添加人物视频形象',
    () =>
      html`<form id="vc-appearance" @submit=${submit}>${field(
        '形象名称',
        html`<input id="vc-appearance-name" maxlength="40" placeholder="例如：日常讲述" .value=${live(name)} @input=${(event: Event) => (name = typed(event))}>`,
      )}${fileZone({
        label: '参考视频',
        icon: 'video',
        accept: 'video/*',
        held: file?.name,
        disabled: !!work.now,
        take([chosen]) {
          file = chosen
          work.show()
        },
      })}${field(
        '形象描述',
        html`<textarea id="vc-appearance-description" rows="3" maxlength="500" placeholder="例如：正面半身，浅色服装，适合日常分享。"
        .value=${live(description)} @input=${(event: Event) => (description = typed(event))}></textarea>`,
      )}</form><p class="error" role="alert">${work.error}</p>`,
    () => buttons('vc-appearance', work.now ? '正在读取' : '添加形象', !!work.now),
  )
  keepWith(studio, dialog)
}

/**
 * Changes a local copy until the apply button is pressed, so cancelling keeps the former colour.
 * The colour input works with lower case and the choices hold upper case: '#F4E5BD' goes in as
 * '#f4e5bd' and comes back as '#F4E5BD'.
 */
export function vcCaption(chosen: string, apply: (color: string) => void): void {
  let now = chosen
  const dialog = vcModal(
    '字幕样式',
    () =>
      html`${field(
        '字幕颜色',
        color(
          html`<input type="color" id="vc-caption-color" .value=${now.toLowerCase()} @input=${(event: Event) => (now = typed(event).toUpperCase())}>`,
        ),
      )}<small>选择完整色域或输入 HEX，颜色仅影响字幕。</small>`,
    html`<button type="button" class="plain" data-vc-close>取消</button><button type="button" class="primary" @click=${() => {
      apply(now)
      dialog.close()
      status('字幕样式已应用', 'done')
    }}>应用</button>`,
  )
}
