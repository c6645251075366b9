/*
 * Draws the three tabs of the creation editor and the pager below its preview. Nothing is stored
 * here: each function reads the `Editing` it is given, and the controls write to its draft inside
 * `set`, which marks the edit unsaved and draws again. Moving between shots goes through `go`,
 * which changes no content and so leaves the edit as saved as it was.
 */
import { html, type TemplateResult } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { field } from '../../../page/kit/ui-components.ts'
import { captionFields, choice, ratio, resolution, typed, volume } from '../fields.ts'
import type { CreationShot } from '../services.ts'
import { creationEditRewritePending, MOST_SHOTS, moved, newShot, subtitleOf } from './edit.ts'
import type { Editing } from './editor.ts'

// What of a creation is changed where.

const button = (label: string, name: string, disabled: boolean, act: () => void) =>
  html`<button type="button" class="plain" aria-label=${name} title=${name} ?disabled=${disabled} @click=${act}>${label}</button>`

/** Leads from shot to shot, whatever is edited of them. */
export function shotPager({ draft, shot, busy, go }: Editing): TemplateResult {
  // An empty plan reads 0 / 0 with both buttons off, since shot 0 + 1 >= 0.
  const { length } = draft.plan.shots
  return html`<footer class="line centred">${button('←', '上一镜头', busy || shot === 0, () => go(shot - 1))}<output>镜头 ${length ? shot + 1 : 0} / ${length}</output>${button(
    '→',
    '下一镜头',
    busy || shot + 1 >= length,
    () => go(shot + 1),
  )}</footer>`
}

function shotRow({ draft, shot, context, disabled, set, go }: Editing): TemplateResult {
  const { plan } = draft
  const { length } = plan.shots
  const [asset] = context.assets
  // Returns the handler without running it. The index is clamped to the new list: deleting the
  // last of 3 shots asks for 2 and gets 1, and deleting the only one gives 0.
  const change = (shots: CreationShot[], at: number) => () => {
    set(() => (plan.shots = shots))
    go(Math.max(0, Math.min(at, shots.length - 1)))
  }
  // The new shot is built on the click, not while drawing: with no assets `asset` is undefined and
  // reading its id would throw, but then the button is disabled.
  const add = () => change([...plan.shots, newShot(asset!.id)], length)()
  return html`<div class="line"><h3>镜头 ${length ? shot + 1 : 0}</h3><span class="end"></span>${button(
    '↑ 上移',
    '将当前镜头上移',
    disabled || shot === 0,
    change(moved(plan.shots, shot, -1), shot - 1),
  )}${button('↓ 下移', '将当前镜头下移', disabled || shot + 1 >= length, change(moved(plan.shots, shot, 1), shot + 1))}${button(
    '＋',
    '添加镜头',
    disabled || length >= MOST_SHOTS || !asset,
    add,
  )}${button('−', '删除当前镜头', disabled || !length, change(plan.shots.toSpliced(shot, 1), shot))}</div>`
}

/**
 * Emptying the subtitle stores an empty string, which shows none. The sync button deletes the
 * field instead, so the subtitle follows the narration again, later changes included.
 */
function shotsPanel(editing: Editing): TemplateResult {
  const { draft, shot, context, disabled, set } = editing
  const { plan } = draft
  const shown = plan.shots[shot]
  // `live` compares with what the field really holds, not with what was last drawn, so a text
  // replaced by a new plan also replaces what was typed.
  const area = (id: string, rows: number, longest: number, text: string, write: (text: string) => void, hint = '') =>
    html`<textarea id="creation-edit-${id}" rows=${rows} maxlength=${longest} placeholder=${hint} ?disabled=${disabled} .value=${live(text)}
      @input=${(event: Event) => set(() => write(typed(event)))}></textarea>`
  // The rewrite button goes by `canRewrite` and not by `disabled`, or a failed rewrite, which
  // locks the fields, could never be continued.
  return html`<section>${field(
    '创作主题',
    area('brief', 2, 4000, plan.brief, text => (plan.brief = text), '这条视频想讲什么'),
  )}<button type="button" class="kx-ai-action" id="creation-edit-rewrite" aria-label="按主题重写分镜" ?disabled=${!editing.canRewrite}
      @click=${editing.askToRewrite}>${creationEditRewritePending(context) ? '继续重写分镜' : '按主题重写分镜'}</button></section>
    <section>${shotRow(editing)}${
      shown
        ? html`${choice('视频素材', context.assets, shown.assetId, id => set(() => (shown.assetId = id)), { id: 'creation-edit-asset', disabled })}${field(
            '旁白文案',
            area('text', 3, 500, shown.text, text => (shown.text = text)),
          )}${field(
            '字幕文字',
            area(
              'subtitle',
              2,
              1000,
              subtitleOf(shown),
              text => (shown.subtitleText = text),
              '留空则不显示此镜头的字幕',
            ),
          )}<button type="button" class="link" aria-label="将旁白同步为字幕" ?disabled=${disabled}
            @click=${() => set(() => delete shown.subtitleText)}>同步旁白</button>`
        : html`<div class="ui-empty"><h2>还没有分镜</h2><p>添加镜头后选择视频和填写旁白</p></div>`
    }</section>`
}

function captionsPanel({ studio, draft, disabled, set }: Editing): TemplateResult {
  const { subtitlePresets: presets, subtitleFonts: fonts } = studio.data
  // Takes the style whole: `captionFields` has already laid the change over the old one.
  const change = (style: typeof draft.input.subtitleStyle) => set(() => (draft.input.subtitleStyle = style))
  return html`<section>${captionFields(draft.input.subtitleStyle, change, { id: 'creation-edit', disabled, presets, fonts })}</section>`
}

/** A list in which something that has gone is still to be seen as what was chosen. */
const withLost = (list: { id: string; name: string }[], id: string, name: string) =>
  id && !list.some(one => one.id === id) ? [{ id, name }, ...list] : list

function soundPanel({ studio, context, draft, disabled, set }: Editing): TemplateResult {
  const { input } = draft
  const control = (id: string) => ({ id: `creation-edit-${id}`, disabled })
  // Until the voices are loaded, a chosen one also appears under this name. It can be saved like
  // that, but making a video requires a voice from the real list.
  const voices = withLost(studio.voices, input.voice, '原配音音色（请刷新确认）')
  const music = withLost(context.musicAssets ?? [], input.bgmId, '原背景音乐已不可用')
  // Ties each control to one setting by its key, so that a volume can only be given a number and a
  // voice only a string.
  const change =
    <Key extends keyof typeof input>(key: Key) =>
    (value: (typeof input)[Key]) =>
      set(() => (input[key] = value))
  // A ratio being typed is kept with its mark, as in `custom 5:4`; `ratioOf` takes the mark off
  // for the preview, the check and the request.
  return html`<section>${choice('配音音色', voices, input.voice, change('voice'), control('voice'))}${volume(
    '旁白音量',
    input.voiceVolume,
    change('voiceVolume'),
    control('voice-volume'),
  )}${choice('背景音乐', [{ id: '', name: '不使用背景音乐' }, ...music], input.bgmId, change('bgmId'), control('bgm'))}${volume(
    '音乐音量',
    input.bgmVolume,
    change('bgmVolume'),
    control('bgm-volume'),
  )}<div class="pairs">${ratio(input.ratio, change('ratio'), control('ratio'))}${resolution(input.resolution, change('resolution'), control('resolution'))}</div></section>`
}

/**
 * The editor looks a panel up by the id of its tab, so these keys must match those of `TABS`.
 */
export const panels = { shots: shotsPanel, captions: captionsPanel, sound: soundPanel }
