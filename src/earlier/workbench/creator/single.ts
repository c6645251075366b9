/*
 * Draws the editor for one narration video and carries out its `sc-` actions, from the script to
 * the exported file. It works on the shared `draft` and on `library`, and keeps for itself only
 * the running generation, the last message and the playing audition. Pressed buttons come in
 * through `handle`, while typing and the caption list arrive through listeners on the document.
 * Changes are mostly stored and then drawn by `host.render`; `typed` instead patches the page in
 * place. `generate` hands a copy of the snapshot to `host.onGenerate` and shows the returned task
 * in a dialog.
 */
import { html, nothing } from 'lit-html'
import { presets } from '../../../shared/video/subtitle-styles.ts'
import type { SingleProblem, SingleSnapshot } from '../../shared/single-creation-model.ts'
import { type Actions, act } from '../actions.ts'
import type { WorkbenchDraft } from '../draft.ts'
import { button, type Dialog, field, type Markup, onAction, statusMark, textOf } from '../kit.ts'
import type { LibraryController } from '../library/controller.ts'
import type { ProductionTask } from '../production/tasks.ts'
import type { Appearance } from './resources.ts'

// One narration video: what is said, who says it with which voice, and how it looks.

export interface SingleCreatorHost {
  draft: WorkbenchDraft
  library: LibraryController
  render(): void
  dialog(title: string, content?: Markup, actions?: Markup): Dialog
  notify(message: string): void
  persistDraft(): boolean
  /**
   * A rejection isn't lost: its message becomes the feedback under the script.
   */
  onGenerate(snapshot: SingleSnapshot): Promise<ProductionTask>
  go(route: string): void
}

const EMPTY = '填写文案后即可生成视频。'
/**
 * Reckons four characters a second, rounded up: 41 characters give 10.25 and so 11 seconds. Spaces
 * and line breaks count too.
 */
const counter = (script: string) => `${script.length}字 · 约${Math.ceil(script.length / 4)}秒`
/**
 * Trimming comes first, so blank lines at the top don't yield an empty result: with a length of 3,
 * two blank lines followed by "Hello" give "Hel". `split` returns at least one part, even for an
 * empty text, which is what the `!` relies on.
 */
const firstLine = (text: string, length: number) => text.trim().split('\n')[0]!.slice(0, length)
/**
 * Replaces the characters that Windows refuses in file names: "a/b: c" becomes "a_b_ c".
 */
const fileName = (title: string) => title.replace(/[\\/:*?"<>|]/g, '_')

/** Saves what an address holds as a file. */
export function saveFile(url: string, name: string) {
  // The link needn't be in the document for its click to start the download. Browsers follow the
  // `download` name for addresses of the same origin and for blob and data addresses.
  Object.assign(document.createElement('a'), { href: url, download: name }).click()
}

/**
 * To be called once for a page: it adds listeners to the document and the window and never removes
 * them, so a second creator would answer each input as well.
 */
export function createSingleCreator(host: SingleCreatorHost) {
  // Taken once. The host has to keep changing these same objects; a draft put in their place later
  // wouldn't be seen here.
  const { draft, library } = host
  let busy = false
  // Outlives drawings. Typing, a picked appearance or voice, a filled-in script and a new
  // generation clear it.
  let feedback = ''
  let audition: HTMLAudioElement | undefined

  const stopAudition = () => {
    audition?.pause()
    audition = undefined
  }
  // The script and captions are in the draft, the choice of person and voice in the library's
  // project, and each has its own way to be stored.
  const storeBoth = () => {
    host.persistDraft()
    library.persist()
  }
  // A problem with the script is left out, as the hint below the editor already speaks of it. The
  // footer takes the first problem of any kind.
  const fieldError = (errors: SingleProblem[]) => errors.find(({ field }) => field !== 'script')
  const hint = () => feedback || (draft.script.trim() ? '' : EMPTY)
  // An empty result hides the caption on the stage.
  const caption = () => (draft.subtitle === 'none' ? '' : firstLine(draft.script, 20))

  function view(): Markup {
    const { appearance, person, voice, frame, errors, voiceInherited } = library.singleConfig()
    const error = fieldError(errors)
    const preset = presets.find(({ id }) => id === (draft.subtitlePreset || 'clean'))
    const isOff = draft.subtitle === 'none'
    // The script is bound to the `.value` property, since the text content of a textarea no longer
    // changes what it shows once someone has typed. `typed` finds `sc-script-count` and
    // `sc-feedback` by these ids, so they have to be renamed in both places.
    return html`<div class="sc-editor"><section>
        <header class="line"><h2>口播文案</h2><span class="end">${button('AI 帮我写', { action: 'sc-ai', small: true, variant: 'ghost', icon: 'spark' })}</span></header>
        <textarea id="sc-script" data-script-field aria-label="口播文案" placeholder="粘贴或写下你想说的话…" .value=${draft.script}></textarea>
        <small id="sc-script-count">${counter(draft.script)}</small>
        <h2>出镜形象</h2>
        <div class="line">${appearance?.posterURL ? html`<img class="thumb" src=${appearance.posterURL} alt=${appearance.appearanceName || appearance.name}>` : html`<span class="thumb"></span>`}
          <span><b>${person?.name ?? '选择出镜人物'}</b><small>${appearance ? appearance.appearanceName || appearance.name : '从人物库选择一个形象'}</small></span>
          <span class="end">${button(appearance ? '更换形象' : '选择形象', { action: 'sc-appearance', small: true })}</span></div>
        ${error ? recovery(error, appearance) : nothing}
        <div class="line"><span>声音：${voice?.name ?? '请选择音色'}</span>${voice && voiceInherited ? html`<small class="chip status">人物默认</small>` : nothing}
          <span class="end line">${button('试听', { action: 'sc-listen', small: true, variant: 'ghost', disabled: !voice, icon: 'play' })}${button('更换音色', { action: 'sc-voice', small: true, variant: 'ghost' })}</span></div>
        <details data-sc-captions><summary>字幕：${isOff ? '已关闭' : (preset?.name ?? '清爽白字')}</summary>
          <label class="field"><span>字幕模板</span><select data-sc-subtitle><option value="none" ?selected=${isOff}>关闭字幕</option>${presets.map(
            ({ id, name }) =>
              html`<option value=${id} ?selected=${!isOff && id === (draft.subtitlePreset || 'clean')}>${name}</option>`,
          )}</select></label></details>
        <p role="status" id="sc-feedback">${hint()}</p>
      </section><section>
        <header class="line"><h2>视频预览</h2><small>${frame.known ? frame.label : frame.ratio}</small></header>
        <div class="stage sc-stage" data-profile=${frame.known ? frame.profile : 'unknown'} data-padding=${frame.needsPadding} data-width=${frame.width} data-height=${frame.height}>${stage(appearance, !!frame.needsPadding)}</div>
        <p class="line"><span>${person?.name ?? '未选择人物'}${appearance ? ` · ${appearance.appearanceName || appearance.name}` : ''}</span>${frame.known ? html`<small>${frame.ratio}</small>` : nothing}</p>
      </section></div>`
  }

  // Picks the button that leads out of a problem. Any field but the appearance leads to the
  // voices. For the appearance it depends on whether one is chosen: if so its file is to be picked
  // again, otherwise the list of appearances opens.
  function recovery({ field: at, message }: SingleProblem, appearance: Appearance | null): Markup {
    const [action, name] =
      at !== 'appearance'
        ? ['sc-voice', '选择声音']
        : appearance
          ? ['sc-recover', '重新选择文件']
          : ['sc-appearance', '选择形象']
    return html`<p class="line"><span role="status" class="error">${message}</span>${button(name!, { action, small: true, variant: 'ghost' })}</p>`
  }

  function stage(appearance: Appearance | null, isPadded: boolean): Markup {
    const empty = (title: string, text: string, name: string, action: string) =>
      html`<div class="ui-empty"><h3>${title}</h3><p>${text}</p>${button(name, { action, small: true })}</div>`
    if (!appearance) return empty('选择一个出镜形象', '右侧会显示当前形象的视频。', '选择形象', 'sc-appearance')
    const { url, posterURL, state } = appearance
    // An address alone isn't enough; a resource in any state but 'ready' is held back as well.
    if (!url || state !== 'ready')
      return empty('视频暂不可用', '重新选择文件后继续创作。', '重新选择文件', 'sc-recover')
    // The backdrop needs both a frame to be padded and a poster. The caption is drawn even when
    // empty, merely hidden, so that `typed` has an element to fill with the first letter.
    return html`${isPadded && posterURL ? html`<img class="sc-backdrop" src=${posterURL} alt="">` : nothing}
      <video controls playsinline preload="auto" src=${url} poster=${posterURL || nothing}></video>
      <p class="sc-caption swatch-${draft.subtitlePreset || 'clean'}" ?hidden=${!caption()}>${caption()}</p>`
  }

  // Only the first problem is told, but any problem disables the button. `typed` repeats both
  // rules on the live page, so a change here belongs there too.
  function footer(): Markup {
    const { errors } = library.singleConfig()
    return html`<footer class="dock sc-commandbar"><span role="status" data-sc-status>${busy ? '正在生成视频…' : (errors[0]?.message ?? '')}</span>
      <span class="end">${button(busy ? '生成中…' : '生成视频', { action: 'sc-generate', variant: 'primary', disabled: busy || errors.length > 0 })}</span></footer>`
  }

  /** Follows the script without a drawing, which would take the caret. */
  function typed(script: string) {
    // The title follows the script with each key: its first line, at most 24 characters. A title
    // set before, such as the topic from the AI dialog, is replaced by the first edit.
    Object.assign(draft, { script, title: firstLine(script, 24) })
    feedback = ''
    storeBoth()
    const { errors } = library.singleConfig()
    const show = (selector: string, text: string) => {
      // A place may be absent: without a playable video, for instance, the stage has no caption.
      // Setting `textContent` also removes lit's markers inside the element, so a later drawing
      // has to create these elements afresh rather than update them.
      const place = document.querySelector(selector)
      if (place) place.textContent = text
    }
    show('.sc-caption', caption())
    // The second argument forces the state, so repeated calls don't flip it.
    document.querySelector('.sc-caption')?.toggleAttribute('hidden', !caption())
    show('#sc-script-count', counter(script))
    show('#sc-feedback', hint())
    show('[data-sc-status]', errors[0]?.message ?? '')
    const generate = document.querySelector<HTMLButtonElement>('[data-action=sc-generate]')
    if (generate) generate.disabled = busy || errors.length > 0
  }

  /** Tries a choice; what is in the way is told. */
  function choose(dialog: Dialog, work: () => boolean) {
    try {
      // There are three ends. `false` leaves the dialog open without a word from here, an
      // exception leaves it open and is shown as a notice, and `true` goes on to store, close and
      // draw.
      if (!work()) return
    } catch (error) {
      return host.notify((error as Error).message)
    }
    host.persistDraft()
    feedback = ''
    dialog.close()
    host.render()
  }

  function openAppearance() {
    // Asked before the list is built, since `singleConfig` may itself fix a first appearance,
    // which is then the one marked as pressed.
    const chosen = library.singleConfig().appearance?.id
    const all = library.singleAppearances()
    const dialog = host.dialog(
      '更换出镜形象',
      html`${
        all.length
          ? html`<div class="choices">${all.map(
              ({ id, person, appearanceName, posterURL, state }) =>
                html`<button type="button" class="card" data-sc-appearance=${id} aria-pressed=${id === chosen}>${posterURL ? html`<img src=${posterURL} alt="">` : html`<span class="thumb"></span>`}<b>${person?.name ?? '人物'}</b><small>${appearanceName}</small>${state === 'ready' ? nothing : html`<small class="warning">需要重新选择文件</small>`}</button>`,
            )}</div>`
          : html`<h3>还没有出镜形象</h3><p>先在人物库中添加人物与形象视频。</p>`
      }${button('管理人物库', { action: 'sc-picker-library', small: true, variant: 'ghost' })}`,
    )
    toLibrary(dialog, 'sc-picker-library')
    // One listener serves all cards; `closest` finds the card also when its picture or name was
    // hit. The manage button carries no such mark and is left to `toLibrary`.
    dialog.el.addEventListener('click', ({ target }) => {
      const id = (target as Element).closest<HTMLElement>('[data-sc-appearance]')?.dataset.scAppearance
      if (id) choose(dialog, () => library.selectSingleAppearance(id))
    })
  }

  const toLibrary = (dialog: Dialog, action: string) =>
    onAction(dialog, action, () => {
      // The dialog hangs on the body, outside the page's content, so a change of route wouldn't by
      // itself take it away.
      dialog.close()
      host.go('prepare')
    })

  function openVoice() {
    const { voices, voice, voiceInherited, person } = library.singleConfig()
    // The name of the person's default voice, shown beside the choice to follow it even while
    // another voice is in use.
    const own = library.state.resources.find(({ id }) => id === person?.voiceId)?.name ?? '尚未设置默认音色'
    const option = (id: string, name: string, note: string, isChosen: boolean) =>
      html`<button type="button" class="card" data-sc-voice=${id} aria-pressed=${isChosen}><b>${name}</b><small>${note}</small></button>`
    const dialog = host.dialog(
      '选择声音',
      html`<div class="choices">${option('', '跟随人物默认', person ? own : '请先选择人物', voiceInherited)}${voices.map(({ id, name }) => option(id, name, '', !voiceInherited && id === voice?.id))}</div>
        <label class="field"><span>添加声音文件</span><input type="file" accept="audio/*"></label><p role="status" class="error"></p>
        ${button('管理音色库', { action: 'sc-voice-library', small: true, variant: 'ghost' })}`,
    )
    toLibrary(dialog, 'sc-voice-library')
    dialog.el.addEventListener('click', ({ target }) => {
      const id = (target as Element).closest<HTMLElement>('[data-sc-voice]')?.dataset.scVoice
      // Compared with `undefined` and not tested for truth: the choice to follow the person
      // carries an empty id, whereas a click beside the cards gives `undefined`.
      if (id !== undefined) choose(dialog, () => library.setSingleVoice(id))
    })
    const input = dialog.el.querySelector<HTMLInputElement>('[type=file]')!
    input.addEventListener('change', async () => {
      if (!input.files?.[0]) return
      // Blocks a second import while this one runs. After a failure the input is enabled again and
      // the dialog stays open with the message; after success the dialog is gone anyway.
      input.disabled = true
      try {
        // Doesn't go through `choose`, whose work has to answer at once and not with a promise.
        await library.importSingleVoice(input.files[0])
        host.persistDraft()
        dialog.close()
        host.render()
      } catch (error) {
        input.disabled = false
        dialog.el.querySelector('[role=status]')!.textContent = (error as Error).message
      }
    })
  }

  // Fills in a fixed pattern, no model is asked: the topic becomes the opening sentence and two
  // standing paragraphs follow.
  function openAI() {
    const dialog = host.dialog(
      'AI 帮我写',
      html`${field({ id: 'sc-ai-topic', label: '想讲什么', placeholder: '例如：鲜花买回家，怎样养得更久' })}<p role="status" class="error"></p>`,
      button('填入文案', { action: 'sc-ai-fill', variant: 'primary' }),
    )
    onAction(dialog, 'sc-ai-fill', () => {
      const topic = textOf('#sc-ai-topic', dialog.el).trim()
      if (!topic) {
        dialog.el.querySelector('[role=status]')!.textContent = '先写下想讲的主题。'
        return
      }
      // Taken from the topic itself, so the title lacks the full stop that the first line of the
      // script gets.
      draft.title = topic.slice(0, 24)
      draft.script = [
        `${topic}。`,
        '今天想和你分享一些实用的经验。先从一个小问题开始，结合自己的感受把它讲清楚。',
        '希望这段分享对你有帮助，也欢迎说说你的想法。',
      ].join('\n\n')
      feedback = ''
      storeBoth()
      dialog.close()
      host.render()
      // Only after the drawing, because a field focused earlier could be replaced by it.
      document.getElementById('sc-script')?.focus()
    })
  }

  async function generate(): Promise<void> {
    // The button is disabled as well, but only by a drawing or by `typed`; this check holds for
    // every way in.
    if (busy) return
    const { errors, snapshot } = library.singleSnapshot()
    if (!snapshot) {
      // Here all problems are told, joined in one line, and not just the first as in the footer.
      feedback = errors.map(({ message }) => message).join('；')
      return host.render()
    }
    busy = true
    feedback = ''
    host.render()
    try {
      // The copy keeps edits made during the wait out of the work under way. `snapshot` itself is
      // kept for the comparison below.
      const task = await host.onGenerate(structuredClone(snapshot))
      busy = false
      host.render()
      // The user may have moved to another project in the meantime. A result dialog would then
      // show a foreign work, so a notice has to do.
      if (draft.projectId === snapshot.projectId) showResult(task)
      else host.notify('视频已保存到原工程的作品')
    } catch (error) {
      busy = false
      // Covers an error with an empty message too, which would otherwise fall back to the usual
      // hint and look as if nothing had happened.
      feedback = (error as Error).message || '生成未完成，请重试。'
      host.render()
    }
  }

  function showResult(task: ProductionTask) {
    const { snapshot, outputURL } = task
    // The shape of the stage comes from the frame that was really produced, then from the ratio
    // asked for, and is upright if neither is known.
    const dialog = host.dialog(
      '视频已就绪',
      html`<p>${statusMark('演示', 'info')} 画面和字幕在浏览器里合成，没有配音。</p>
        <div class="stage sc-stage" data-profile=${snapshot.outputFrame?.profile ?? snapshot.ratio ?? 'portrait'}><video controls playsinline preload="auto" src=${outputURL ?? nothing}></video></div>`,
      html`${button('查看我的作品', { action: 'sc-result-works', small: true, variant: 'ghost' })}${button('导出视频', { action: 'sc-result-export', variant: 'primary', icon: 'download' })}`,
    )
    // Holds the id of the task, whatever the attribute's name suggests.
    dialog.el.dataset.snapshotId = task.id
    onAction(dialog, 'sc-result-works', () => {
      dialog.close()
      host.go('works')
    })
    // The dialog stays open after an export, unlike after the way to the works.
    onAction(dialog, 'sc-result-export', () => download(task))
  }

  function download({ outputURL, title, outputExtension }: ProductionTask) {
    if (!outputURL) return host.notify('视频文件不可用，请重新生成')
    // A task titled "a/b" with the extension "mp4" is saved as "a_b.mp4"; without title and
    // extension it is "口播视频.webm".
    saveFile(outputURL, `${fileName(title || '口播视频')}.${outputExtension || 'webm'}`)
  }

  function listen() {
    const { voice } = library.singleConfig()
    if (!voice) return openVoice()
    // Stops the former sound first, since each press creates a new `Audio` and two would play over
    // each other.
    stopAudition()
    // Without an address for the voice a test tone is played in its place.
    audition = new Audio(library.urlFor(voice.id) ?? 'assets/test-tone.wav')
    // `play` reports a refusal or an unreadable file through its promise, so a `try` around the
    // call wouldn't catch it.
    audition.play().catch(() => host.notify('声音无法播放，请重新选择音色'))
  }

  const actions: Actions<undefined> = {
    'sc-appearance'() {
      stopAudition()
      openAppearance()
    },
    'sc-voice'() {
      stopAudition()
      openVoice()
    },
    'sc-ai': openAI,
    'sc-recover'() {
      // With an appearance its file is asked for again; without one there is nothing to recover
      // and the list opens instead.
      const { appearance } = library.singleConfig()
      if (appearance) library.recoverSingleAppearance(appearance.id)
      else openAppearance()
    },
    'sc-library': () => host.go('prepare'),
    'sc-listen': listen,
    'sc-generate'() {
      stopAudition()
      generate()
    },
  }

  // Listens on the document, not on the field, so it goes on working when a drawing replaces the
  // textarea.
  document.addEventListener('input', ({ target }) => {
    if ((target as Element).id === 'sc-script') typed((target as HTMLTextAreaElement).value)
  })
  document.addEventListener('change', ({ target }) => {
    const list = target as HTMLSelectElement
    // The attribute has no value, so its presence shows as an empty string. Testing for truth
    // would pass over the very list that is meant.
    if (list.dataset?.scSubtitle === undefined) return
    const isOff = list.value === 'none'
    // Read before the drawing, which can bring the section back closed; its state is put back
    // afterwards.
    const wasOpen = list.closest('details')?.open
    // Adjustments made to the former template are dropped with each choice. Switching captions off
    // leaves `subtitlePreset` as it was.
    Object.assign(draft, { subtitle: isOff ? 'none' : 'template', subtitleCustom: {} })
    if (!isOff) draft.subtitlePreset = list.value
    storeBoth()
    host.render()
    const section = document.querySelector<HTMLDetailsElement>('[data-sc-captions]')
    if (section) section.open = !!wasOpen
  })
  document.addEventListener('visibilitychange', () => document.hidden && stopAudition())
  addEventListener('hashchange', stopAudition)

  return {
    view,
    footer,
    showResult,
    download,
    // A getter, since a plain property would keep the `false` from the moment of creation.
    get busy() {
      return busy
    },
    /** Takes every action of its own, also one that it doesn't know. */
    handle(action: string, pressed: HTMLElement): boolean {
      // `false` tells the caller that the action isn't meant for this part and may be offered to
      // another.
      if (!action.startsWith('sc-')) return false
      act(actions, undefined, action, pressed)
      return true
    },
  }
}

export type SingleCreator = ReturnType<typeof createSingleCreator>
