/*
 * Builds the two halves of the digital-person dialog as lit-html templates: the portrait settings,
 * then the video settings with the spoken text. Both draw from the `Form` they are given, while
 * their change handlers write to the draft in the store, save it and ask the workshop to show
 * itself again. Costly steps are not run here but handed to `perform`. While work is under way the
 * portrait form refuses changes, and the video form turns into a plain list of its values.
 */
import { html, nothing, type TemplateResult } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { avatarRatios } from '../../../../shared/library/avatar.ts'
import {
  applyAvatarField,
  narrationLength,
  narrationLimits,
  type PersonProfile,
  profileFields,
} from '../../../../shared/library/avatar-profile.ts'
import { icon } from '../../../kit/icon-runtime.ts'
import { type Choice, options, select } from '../../../kit/select.ts'
import { field, segmented } from '../../../kit/ui-components.ts'
import type { AvatarDraft } from '../../../state/types.ts'
import { perform } from './actions.ts'
import { creditWords, isAffordable, suggestionCredits } from './prices.ts'
import { switchMode, type VideoTask } from './settings.ts'
import { isActive, isDone } from './tasks.ts'
import { avatarDraft, comparePicture, type Followed, isLocked, saveDraft, type Workshop } from './workshop.ts'

// What the user sets for a digital person: first who it is, then what they say.

type Field = HTMLInputElement | HTMLSelectElement | HTMLTextAreaElement

/**
 * `currentTarget` is the element that carries the listener, so the cast holds as long as this is
 * bound directly to a form control. It is set only while the event is being dispatched, so read it
 * at once.
 */
const chosenIn = (event: Event) => (event.currentTarget as Field).value

interface Form {
  shop: Workshop
  draft: AvatarDraft
  followed: Followed
}

/** Keeps a change; the picture may be an old one by it. */
const keep = ({ shop }: Form, change: (draft: AvatarDraft) => void) => {
  // The order matters: the comparison needs the changed values, and saving comes after it so that
  // the new `portraitDirty` is stored along with them. The draft is looked up when the event
  // happens, not taken from the form that was drawn earlier.
  change(avatarDraft())
  comparePicture()
  saveDraft()
  shop.show()
}

const list = (name: string, choices: Choice[], value: string, disabled: boolean, choose: (value: string) => void) =>
  select(
    html`<select aria-label=${name} ?disabled=${disabled} @change=${(event: Event) => choose(chosenIn(event))}>${options(choices, value)}</select>`,
  )

/**
 * For values that are their own label, such as ratios and resolutions.
 */
const plain = (values: readonly string[]): Choice[] => values.map(value => ({ id: value, name: value }))

// ----- who it is

const WAYS = [
  ['text', '文字创建形象'],
  ['reference', '上传人物图片'],
] as const

export function portraitForm(form: Form): TemplateResult {
  const { shop, draft, followed } = form
  const { mode, ratio, referenceId } = draft
  const locked = isLocked(followed)
  const change = (way: AvatarDraft['mode']) => {
    // The segmented control is given no disabled flag, so the lock has to be enforced in its
    // handler.
    if (locked) return
    // Unlike `keep`, this needs no `comparePicture`: each way has its own picture and its own
    // `portraitDirty`, and `switchMode` swaps them together.
    switchMode(avatarDraft(), way)
    saveDraft()
    shop.show()
  }
  // With an uploaded picture the ratio is only told, since the video keeps it; with text it can be
  // chosen. Before a reference is there the expression is falsy, and `shape || nothing` then draws
  // nothing.
  const shape =
    mode === 'reference'
      ? referenceId && html`<small class="end">图片画幅 ${ratio} · 视频保持相同比例</small>`
      : html`<div class="line end quiet"><span>图片画幅</span>${list(
          '图片画幅',
          plain(avatarRatios),
          ratio,
          locked,
          value =>
            keep(form, now => {
              now.ratio = value
            }),
        )}</div>`
  return html`<section>
    <div class="line">${segmented({ name: '创建方式', items: WAYS, chosen: mode, choose: change })}${shape || nothing}</div>
    ${isDone(followed.picture) ? portraitNote(draft) : nothing}
    ${
      mode === 'text'
        ? personForm(form, locked)
        : html`<p>拖入人物图片，确认形象与画幅。</p><small>请使用本人或已获授权的人物图片。</small>`
    }
  </section>`
}

/**
 * Shown only for a finished picture. A dirty one gets a warning in place of the confirmation,
 * because the video would inherit a picture that no longer fits the settings.
 */
const portraitNote = ({ portraitDirty }: AvatarDraft) =>
  portraitDirty
    ? html`<p class="warning" data-avatar-portrait-note>设定已修改，需重新生成图片。</p>`
    : html`<p class="done" data-avatar-portrait-note>${icon('circle-check')}<span>人物图片已生成<small>请确认左侧人物图片。视频将继承这张图片的画幅与构图。</small></span></p>`

/**
 * Serves both as a label and as the id of a choice, so no suggested scene may have the same text.
 */
const OWN_SCENE = '自定义场景'

function personForm(form: Form, locked: boolean): TemplateResult {
  const { shop, draft, followed } = form
  const { person } = draft
  const fee = suggestionCredits(shop.offer)
  const asked = followed.profile
  const suggesting = isActive(asked)
  const set = (key: string, value: string) =>
    keep(form, now => {
      now.person[key as keyof PersonProfile] = value
    })
  const row = ({ key, label, options: values, suggestions }: (typeof profileFields)[number]) => {
    const value = person[key as keyof PersonProfile]
    // A field brings either id and name pairs or plain suggestions; with neither, `plain` would
    // throw. `description` is filtered out before it gets here and has a textarea of its own.
    const known = values?.map(([id, name]) => ({ id, name })) ?? plain(suggestions!)
    // A stored value that is not among the choices is put in front, so that the select can show
    // it: with A and B known and C stored, the list reads C, A, B.
    const choices = known.some(({ id }) => id === value) ? known : [{ id: value, name: value }, ...known]
    return html`<div class="setting"><span>${label}</span>${
      key === 'scene' ? sceneList(form, locked) : list(label, choices, value, locked, next => set(key, next))
    }</div>`
  }
  // A suggestion whose outcome is unknown blocks the button just as a running one does. So does a
  // price that has not been read yet, because `isAffordable(null)` is false. The text fields use
  // `live`, which compares with what the field holds now and not with what was drawn last.
  return html`<header class="line"><h3>人物设定</h3><button type="button" class="plain end kx-ai-action" data-avatar-suggest
      ?disabled=${shop.busy || locked || asked?.status === 'unknown' || !isAffordable(fee)} aria-busy=${suggesting || nothing}
      @click=${() => perform(shop, 'suggest')}>${icon('shuffle')}AI 随机填写<span class="cost">· ${creditWords(fee)}</span></button></header>
    <div class="settings sheet">${profileFields.filter(({ key }) => key !== 'description').map(row)}</div>
    ${
      isOwnScene(draft)
        ? field(
            OWN_SCENE,
            html`<input maxlength="200" placeholder="例如：海边咖啡露台，远处能看到海面" data-avatar-person="scene" ?disabled=${locked}
              .value=${live(person.scene)} @input=${(event: Event) => set('scene', chosenIn(event))}>`,
          )
        : nothing
    }
    ${field(
      '补充要求',
      html`<textarea rows="2" maxlength="200" placeholder="选项之外的人物特征或画面要求" data-avatar-person="description" ?disabled=${locked}
        .value=${live(person.description)} @input=${(event: Event) => set('description', chosenIn(event))}></textarea>`,
    )}`
}

/**
 * Read once when the module loads, which fails unless the profile has a `scene` field with
 * suggestions.
 */
const SCENES = profileFields.find(({ key }) => key === 'scene')!.suggestions!

/**
 * The flag keeps the free input open even when the typed text happens to equal a suggested scene.
 * Without the flag, a scene that is not in the list still counts as the user's own, for example
 * one that came with an AI suggestion.
 */
const isOwnScene = ({ sceneCustom, person }: AvatarDraft) => sceneCustom || !SCENES.includes(person.scene)

function sceneList(form: Form, locked: boolean) {
  const { draft } = form
  const chosen = isOwnScene(draft) ? OWN_SCENE : draft.person.scene
  return list('场景', plain([...SCENES, OWN_SCENE]), chosen, locked, value => {
    const own = value === OWN_SCENE
    // Flag and scene change in one step, so they are compared and saved together. Choosing an own
    // scene drops the suggested one.
    keep(form, now => {
      now.sceneCustom = own
      now.person.scene = own ? '' : value
    })
    // The input is drawn only for an own scene, so the focus has to wait until `keep` has shown
    // the form again.
    if (own) document.querySelector<HTMLElement>('[data-avatar-person=scene]')?.focus()
  })
}

// ----- what they say

const MOTIONS = [
  { id: 'LOW', name: '少量 · 轻微手势' },
  { id: 'MEDIUM', name: '适中 · 自然讲述' },
  { id: 'HIGH', name: '丰富 · 更多表达' },
]
/**
 * The narration limits decide which lengths can be chosen, so a new limit adds a choice. Object
 * keys are strings, which is why the form passes `String(duration)` as the chosen value.
 */
const DURATIONS = Object.keys(narrationLimits).map(seconds => ({ id: seconds, name: `${seconds} 秒` }))

/**
 * A text of exactly the limit still passes. `duration` must be a key of `narrationLimits`:
 * compared with undefined, no text would ever count as too long.
 */
export const isTooLong = ({ narration, duration }: AvatarDraft) =>
  narrationLength(narration) > narrationLimits[duration]!

export function videoForm(form: Form): TemplateResult {
  const { shop, draft, followed } = form
  const { ratio, resolution, duration, handMotion, narration } = draft
  const head = html`<header class="line"><h3>视频设置</h3><small class="end">画幅 ${ratio} · 跟随已确认图片</small></header>`
  const { video } = followed
  const voice = voiceNote(shop, video)
  // Until the offer has been read, these two resolutions stand in, so that the select is not
  // empty.
  const offered = shop.offer?.video?.resolutions?.map(({ id }) => id) ?? ['768P', '2K']
  // A video that runs, or whose outcome is unknown, was made from these settings, so they are only
  // shown. After a success or a failure the form can be edited again.
  if (isActive(video) || video?.status === 'unknown')
    return html`<section>${head}<dl><dt>视频清晰度</dt><dd>${resolution}</dd><dt>视频时长</dt><dd>${duration} 秒</dd>
      <dt>手部动作</dt><dd>${MOTIONS.find(({ id }) => id === handMotion)!.name}</dd><dt>口播旁白</dt><dd>${narration}</dd></dl>${voice}</section>`

  // Takes the field name first and gives back the handler that `list` expects. Controls deliver
  // strings, so a duration arrives as text such as "10" and is left to `applyAvatarField`.
  const set = (name: string) => (value: string) => keep(form, now => applyAvatarField(now, name, value))
  const long = isTooLong(draft)
  const count = `${narrationLength(narration)} / ${narrationLimits[duration]} 字${long ? ' · 请缩短旁白或增加时长' : ''}`
  return html`<section>${head}
    <div class="thirds">${field('视频清晰度', list('视频清晰度', plain(offered), resolution, shop.busy, set('resolution')))}${field(
      '视频时长',
      list('视频时长', DURATIONS, String(duration), shop.busy, set('duration')),
    )}${field('手部动作', list('手部动作', MOTIONS, handMotion, shop.busy, set('handMotion')))}</div>
    ${field(
      '口播旁白',
      html`<textarea class="script" rows="3" placeholder="填写这段视频中人物说的话" data-avatar-field="narration" aria-invalid=${long || nothing}
        .value=${live(narration)} @input=${(event: Event) => set('narration')(chosenIn(event))}></textarea>`,
      { count, over: long },
    )}
    ${voice}</section>`
}

/** What becomes of the voice that is heard in the video. */
function voiceNote(shop: Workshop, video: VideoTask | undefined): TemplateResult {
  const { status } = video?.voiceExtraction ?? {}
  if (!video || !isDone(video)) return html`<small>视频完成后自动提取原声，加入音色库并绑定形象。</small>`
  if (status === 'succeeded') return html`<small>原声音色已加入音色库，保存形象后自动绑定。</small>`
  if (status === 'extracting') return html`<small role="status">正在提取原声音色…</small>`
  // Reached by a failed extraction and by a finished video with no known extraction state; both
  // offer the same retry, only the reason differs.
  const why = status === 'failed' ? '原声音色提取未完成，视频可继续使用。' : '可从这段视频提取原声音色。'
  return html`<small>${why}<button type="button" class="link" ?disabled=${shop.busy} @click=${() => perform(shop, 'resume')}>重试提取原声</button></small>`
}
