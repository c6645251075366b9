/*
 * Handles the actions of the preparation screens, from turning template pages to filling in
 * dialogs. A handler gets the bench, changes its draft, session or tab, and has the result stored
 * or drawn again; several share one helper that assigns, persists and renders in that order. The
 * dialog functions build their fields from the current state and read them back in the callback of
 * the confirming button. File choices go through hidden inputs, and the playing sound is the one
 * changing value that the module keeps for itself.
 */
import { html, nothing, render } from 'lit-html'
import { speechGroups } from '../../shared/template-catalog.ts'
import type { Actions } from '../actions.ts'
import type { Workbench } from '../bench.ts'
import { initial, type MediaKind } from '../draft.ts'
import { button, field, onAction, textOf } from '../kit.ts'
import { registerMedia } from './prepared-media.ts'
import { topics } from './tasks.ts'

// The small things that are done while a creation is prepared, most of them in a dialog.

const templates = speechGroups.flatMap(({ children }) => children)
/**
 * Six templates to a page, rounded up so that a last, partly filled page can still be reached.
 */
const SPEECH_PAGES = Math.ceil(templates.length / 6)

/**
 * The change has to be in the draft before it is persisted and drawn, or both would work with the
 * old values.
 */
const saved = (bench: Workbench, change: Partial<Workbench['draft']>) => {
  Object.assign(bench.draft, change)
  bench.persistDraft()
  bench.render()
}
/**
 * Going back is written as a step of pages - 1, because the remainder of a negative number is
 * negative in JavaScript. With four subtitle pages, 0 + 3 gives 3, the last page, and 3 + 1 gives
 * 0 again. The page is drawn but not persisted by this function.
 */
const turn = (bench: Workbench, key: 'speechPage' | 'subtitlePage', by: number, pages: number) => {
  bench.draft[key] = ((bench.draft[key] ?? 0) + by) % pages
  bench.render()
}
/**
 * Passes a click on to an element that is already in the page, such as a hidden file input;
 * without that element nothing happens.
 */
const press = (id: string) => document.getElementById(id)?.click()

const NAMES: Partial<Record<MediaKind, string>> = {
  video: '人物视频',
  intro: '片头',
  insert: '插入素材',
  ending: '片尾',
}

/**
 * Takes a description typed by the user for a clip that could be read. Confirming it is what moves
 * the clip's readiness from 'understanding' to 'ready'.
 */
function understand(bench: Workbench, kind: MediaKind) {
  const media = bench.media[kind]
  if (media?.state !== 'ready') return bench.notify('请先重新选择可读取的视频')
  const dialog = bench.dialog(
    `视频理解 · ${NAMES[kind] ?? ''}`,
    html`<video controls playsinline src=${media.url}></video><p>预览视频后填写主体、场景与动作，保存为人工描述。</p>
      ${field({ id: 'asset-description', label: '主体、场景、动作与可用片段', multiline: true, value: media.description ?? '' })}`,
    button('确认人工描述', { action: 'confirm-understanding', variant: 'primary' }),
  )
  onAction(dialog, 'confirm-understanding', () => {
    const description = textOf('#asset-description', dialog.el).trim()
    if (!description) return bench.notify('请填写素材内容描述')
    // The media entry gets the confirmation that readiness looks at, while the text also goes into
    // the draft under a key made from the kind: 'intro' is stored as introDescription.
    Object.assign(media, { description, understanding: 'confirmed', analysisSource: 'manual' })
    dialog.close()
    saved(bench, { [`${kind}Description`]: description })
  })
}

/**
 * Lists the rows that block the start, each with a button that leads to the tab where it can be
 * settled.
 */
export function showMissing(bench: Workbench) {
  const dialog = bench.dialog(
    '补齐创作准备',
    html`<ul class="vc-list">${bench.library
      .readiness()
      .missing.map(
        ({ label, reason, tab }) =>
          html`<li class="vc-item line"><span><b>${label}</b><small>${reason}</small></span><span class="end">${button('去补齐', { small: true, data: { missingTab: tab } })}</span></li>`,
      )}</ul><p>可选包装关闭后不会阻止开始。当前没有创建任务。</p>`,
  )
  dialog.el.addEventListener('click', ({ target }) => {
    // One listener serves the whole list; closest finds the button even when the click landed on
    // an element inside it.
    const tab = (target as Element).closest<HTMLElement>('[data-missing-tab]')?.dataset.missingTab
    if (!tab) return
    // The tab is set before going to the page, so that the page is drawn with the right one.
    bench.preparationTab = tab as Workbench['preparationTab']
    dialog.close()
    bench.go('prepare')
  })
}

export function showPicture(bench: Workbench, title: string) {
  bench.dialog(title, html`<img src="assets/presenter.jpg" alt="人物封面">`)
}

function editPersona(bench: Workbench) {
  const { draft } = bench
  const dialog = bench.dialog(
    '项目人设',
    html`${field({ id: 'persona-name', label: '项目名称', value: draft.project })}${field({ id: 'persona-context', label: '行业、受众与表达风格', multiline: true, value: draft.direction })}`,
    button('保存人设', { action: 'persona-save', variant: 'primary' }),
  )
  onAction(dialog, 'persona-save', () => {
    // A blank project name falls back to the initial one, whereas the direction below may be
    // emptied.
    const project = textOf('#persona-name', dialog.el).trim() || initial.project
    const direction = textOf('#persona-context', dialog.el)
    dialog.close()
    saved(bench, { project, direction })
  })
}

/**
 * The name is only checked for not being blank, and the chosen file is only shown by its name:
 * neither is written to the session or the draft.
 */
function editPerson(bench: Workbench, isNew: boolean) {
  const dialog = bench.dialog(
    isNew ? '添加人物' : '编辑人物',
    html`${field({ id: 'person-name', label: '人物名称', value: isNew ? '' : '周野' })}
      ${button('选择本地人物视频', { action: 'person-file', icon: 'upload' })}<input type="file" accept="video/*" hidden><p role="status"></p>`,
    button('保存人物', { action: 'person-save', variant: 'primary' }),
  )
  const [input, line] = [
    dialog.el.querySelector<HTMLInputElement>('[type=file]')!,
    dialog.el.querySelector('[role=status]')!,
  ]
  onAction(dialog, 'person-file', () => input.click())
  input.addEventListener('change', () => {
    // Without a selected file the line is emptied, so no earlier file name or error stays behind.
    line.textContent = input.files?.[0]?.name ?? ''
  })
  onAction(dialog, 'person-save', () => {
    if (!textOf('#person-name', dialog.el).trim()) {
      line.textContent = '请填写人物名称'
      return
    }
    dialog.close()
    bench.notify('人物表单演示完成，未建立真实档案')
  })
}

/**
 * One dialog function for two uses: the background form has a file input and no text fields, the
 * other form the reverse. The save handler below serves both.
 */
function editPackaging(bench: Workbench, isBackground: boolean) {
  const { draft } = bench
  const dialog = bench.dialog(
    isBackground ? '背景素材' : 'Logo 与片尾',
    isBackground
      ? html`<label class="field"><span>选择图片或视频背景</span><input type="file" accept="image/*,video/*"></label>`
      : html`${field({ id: 'brand-name', label: 'Logo显示文字', value: draft.brandName || '花间日常' })}${field({ id: 'end-line', label: '片尾文案', value: draft.endLine || '让日常，多一点美好' })}`,
    button('保存包装配置', { action: 'packaging-save', variant: 'primary' }),
  )
  onAction(dialog, 'packaging-save', () => {
    // The form for logo and ending has no file input, so this is undefined there and no background
    // is registered.
    const file = dialog.el.querySelector<HTMLInputElement>('[type=file]')?.files?.[0]
    // An empty text keeps the value that the draft had, so these two fields cannot be cleared from
    // here.
    Object.assign(draft, {
      brandName: textOf('#brand-name', dialog.el) || draft.brandName,
      endLine: textOf('#end-line', dialog.el) || draft.endLine,
    })
    // Not awaited: the file is checked in the background while the dialog closes, and its entry in
    // the media shows how that ended.
    if (file) registerMedia(bench, 'background', file)
    bench.save()
    dialog.close()
    bench.notify('已保存本次草稿包装配置')
  })
}

/**
 * Kept outside the handlers so that a second press, or a caller elsewhere, can pause the sound
 * that was started before.
 */
let sample: HTMLAudioElement | undefined
export const stopSample = () => sample?.pause()

function enlarge(bench: Workbench) {
  const figure = document.querySelector('.vc-preview figure')
  if (!figure) return
  const { el } = bench.dialog('视频预览', nothing)
  el.classList.add('preview-enlarged')
  // A node can stand in one place only, so the dialog gets a deep copy; inserting the figure
  // itself would take it out of the preview.
  const copy = figure.cloneNode(true)
  render(html`${copy}`, el.querySelector<HTMLElement>('.ui-dialog-body')!)
}

export const preparationActions: Actions<Workbench> = {
  'subtitle-on'(bench) {
    bench.library.setCaptionEnabled(true)
    bench.save()
    bench.render()
  },
  'subtitle-none'(bench) {
    bench.library.setCaptionEnabled(false)
    bench.persistDraft()
    bench.render()
  },
  'editor-speech'(bench) {
    bench.editorTab = 'speech'
    bench.render()
  },
  'speech-next': bench => turn(bench, 'speechPage', 1, SPEECH_PAGES),
  'speech-prev': bench => turn(bench, 'speechPage', SPEECH_PAGES - 1, SPEECH_PAGES),
  'speech-free': bench => saved(bench, { speechTemplate: '' }),
  'subtitle-next': bench => turn(bench, 'subtitlePage', 1, 4),
  'subtitle-prev': bench => turn(bench, 'subtitlePage', 3, 4),
  'understand-': (bench, kind) => understand(bench, kind as MediaKind),
  'show-missing': showMissing,
  'prep-voices': bench => openTab(bench, 'voices'),
  'prep-assets': bench => openTab(bench, 'assets'),
  'demo-voice'(bench) {
    // The person's default voice only counts while the draft inherits it, so the mode is set along
    // with it.
    bench.session.person.defaultVoice = 'system'
    saved(bench, { voiceMode: 'inherit' })
  },
  'demo-video'(bench) {
    // With 'demo' as the source, readiness no longer looks at a local video; its URL and stored
    // name are cleared to match.
    bench.session.person.videoSource = 'demo'
    bench.personVideoURL = ''
    saved(bench, { localVideoName: '' })
  },
  'remove-asset-': (bench, kind) =>
    saved(bench, kind === 'background' ? { background: 'original' } : { [`${kind}Enabled`]: false }),
  'asset-': (_, kind) => press(`asset-${kind}`),
  'voice-file': () => press('voice-file'),
  'local-video': () => press('local-video'),
  listen(bench) {
    // The earlier sample is paused first, as two would otherwise sound together.
    stopSample()
    sample = new Audio('assets/test-tone.wav')
    // A browser may refuse playback or fail to load the file; play then rejects, and the user is
    // told.
    sample.play().catch(() => bench.notify('播放失败，请重试'))
    bench.notify('试听声音，非克隆语音')
  },
  'preview-expand': enlarge,
  persona: editPersona,
  'choose-person'(bench) {
    const dialog = bench.dialog(
      '选择出镜人物',
      html`<img src="assets/presenter.jpg" alt="周野"><h3>周野</h3><p>2段视频 · 人物原声</p>`,
      button('使用周野', { action: 'person-use', variant: 'primary' }),
    )
    onAction(dialog, 'person-use', () => {
      dialog.close()
      bench.notify('已选择人物周野')
    })
  },
  'add-person': bench => editPerson(bench, true),
  'edit-person': bench => editPerson(bench, false),
  'sample-script'(bench) {
    // With no template chosen, or an id that is not in the list, the sample script stands alone,
    // without a structure before it.
    const structure = templates.find(({ id }) => id === bench.draft.speechTemplate)?.structure
    bench.draft.script = structure ? `${structure}\n\n${initial.script}` : initial.script
    // Math.random stays below 1, so the index never reaches the length of the list.
    bench.draft.title = topics[Math.floor(Math.random() * topics.length)]!
    bench.save()
    bench.render()
    bench.notify('文案已更新')
  },
  'background-file': bench => editPackaging(bench, true),
  packaging: bench => editPackaging(bench, false),
  preflight: bench => bench.library.begin(),
}

function openTab(bench: Workbench, tab: Workbench['preparationTab']) {
  bench.preparationTab = tab
  bench.go('prepare')
}
