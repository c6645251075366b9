/*
 * Offers the dialogs for subtitles, background music and sound effects. Subtitles and music take
 * effect in the draft as soon as an entry is picked, while sound effects are edited in local
 * copies and written together on apply. Choices go through choose under the 'packaging' label; the
 * music volume is the exception and is written straight into the draft. The functions take an
 * isOpen check when they start and ask it again before writing, so a late click changes nothing
 * once it says no.
 */
import { html } from 'lit-html'
import type { SubtitlePreset } from '../../../../shared/video/subtitle-types.ts'
import { render } from '../../../frame/render.ts'
import { redraw, vcModal } from '../../../kit/dialog.ts'
import { clock } from '../../../kit/format.ts'
import { icon } from '../../../kit/icon-runtime.ts'
import { openPicker } from '../../../kit/picker.ts'
import { slider } from '../../../kit/ui-components.ts'
import { voicePlayer } from '../../../kit/voice-player.ts'
import { shell } from '../../../state/shell-state.ts'
import { vocaretLocal } from '../../../state/store.ts'
import type { Asset, CreatorDraft } from '../../../state/types.ts'
import { choose, draft, saveSoon } from '../draft.ts'
import { reconsider } from '../invalidation.ts'
import { libraryButton } from '../library-button.ts'
import { whileOpen } from '../state.ts'
import { captions, musicList } from './packaging.ts'
import { captionSample } from './style-samples.ts'

// Subtitles, music and sound effects of a video.

const fitting = (text: string, ...words: (string | undefined)[]) => words.join(' ').toLocaleLowerCase().includes(text)

/** Subtitles are one of the elements of a look: there they are switched on and off. */
function withCaption({ visualElements }: CreatorDraft, id: string, color?: string): Partial<CreatorDraft> {
  // The colour is included only if the preset brings one. Choosing "none" brings none, so the
  // draft's colour stays.
  const chosen = { subtitle: id, ...(color && { color }) }
  // A draft without visual elements stores just the subtitle and perhaps a colour; its style is
  // not switched to 'elements'.
  if (!visualElements) return chosen
  // Taking 'subtitles' out first keeps it from appearing twice. With ['a', 'subtitles'], picking a
  // preset gives ['subtitles', 'a'] and picking "none" gives ['a'].
  const others = visualElements.information.filter(kind => kind !== 'subtitles')
  const information = id === 'none' ? others : (['subtitles', ...others] as const)
  return { ...chosen, visualElements: { ...visualElements, information: [...information] }, style: 'elements' }
}

export function chooseCaption(): void {
  const isOpen = whileOpen()
  const none = { id: 'none', name: '不添加字幕' }
  openPicker<Pick<SubtitlePreset, 'id' | 'name'> & Partial<SubtitlePreset>>({
    title: '选择字幕模板',
    name: '字幕模板',
    placeholder: '搜索名称',
    none: '没有匹配的选项',
    // The "none" entry is searched by its name like the rest, so it disappears when the text
    // doesn't fit it.
    find: text => [none, ...captions()].filter(({ name }) => fitting(text, name)),
    isChosen: ({ id }) => id === draft().subtitle,
    choose: ({ id, color }) => isOpen() && choose(withCaption(draft(), id, color), 'packaging'),
    // Comparing by identity works because find hands on the same "none" object that was created
    // when the picker opened.
    row: (preset, pick) =>
      html`<button type="button" class="card caption" ${pick}><span class="swatch">${
        preset === none ? none.name : captionSample(preset)
      }</span>${preset.name}${icon('check')}</button>`,
  })
}

/** The example is to be understood at a glance: it comes without. */
const noMusic = () =>
  shell.projectId === vocaretLocal.state.exampleProjectId
    ? '示例工程不含音乐。新建的工程带有预置配乐，也可以在素材库添加自己的音乐。'
    : '当前工程还没有音乐，可以在素材库添加。'

export function chooseMusic(): void {
  const isOpen = whileOpen()
  const none: Partial<Asset> & { id: string } = { id: '', name: '不添加音乐' }
  // Since this bypasses choose, it must do the follow-up work itself: reconsider what the old
  // volume led to, schedule the save and render. Leaving out one of them would let the stored
  // draft or the page lag behind the slider.
  const setVolume = (volume: number) => {
    if (!isOpen()) return
    draft().volume = volume
    reconsider('packaging')
    saveSoon()
    render() // the next composition has a price again
  }
  openPicker<typeof none>({
    title: '选择背景音乐',
    name: '背景音乐',
    placeholder: '搜索音乐名称或风格',
    none: '没有匹配的音乐',
    // Evaluated as a function, so it reads the current music list and volume. The slider ends at
    // 50, and without music an explanation takes its place.
    above: () =>
      musicList().length
        ? slider({ name: '背景音量', value: draft().volume, max: 50, change: setVolume })
        : html`<p>${noMusic()}</p>`,
    actions: html`${libraryButton('bgm')}<button type="button" data-vc-close>关闭</button>`,
    // Name, title, category and tags are joined into one text before the search. Missing ones
    // become empty strings in the join, so "none", which has just a name, needs no special case.
    find: text =>
      [none, ...musicList()].filter(({ name, title, category, tags = [] }) =>
        fitting(text, name, title, category, ...tags),
      ),
    isChosen: ({ id }) => id === draft().music,
    choose: ({ id }) => isOpen() && choose({ music: id }, 'packaging'),
    row: (song, pick) => {
      // The label falls back to the title only if the name is null or undefined; an empty name is
      // kept.
      const name = song.name ?? song.title ?? ''
      const about = [song.category, clock(song.metadata?.duration ?? 0)].filter(Boolean).join(' · ')
      // The player and the line about category and length depend on a url, which "none" doesn't
      // have.
      return html`<div class="setting song"><button type="button" class="plain" aria-label="选择${name}" ${pick}>${icon('check')}<span>${name}${
        song.url ? html`<small>${about}</small>` : ''
      }</span></button>${song.url ? voicePlayer({ id: song.id, name, url: song.url, volume: 0.7 }) : ''}</div>`
    },
  })
}

const SOUNDS = [
  ['off', '关闭', ''],
  ['light', '轻量', '关键转场和重点提示'],
  ['rich', '丰富', '增加卡片与文字进入音效'],
] as const

export function chooseSounds(): void {
  const isOpen = whileOpen()
  // Local copies that the dialog changes; closing it without applying drops them.
  let { soundMode, soundVolume } = draft()
  const apply = () => {
    dialog.close()
    if (isOpen()) choose({ soundMode, soundVolume }, 'packaging')
  }
  const option = ([mode, name, about]: (typeof SOUNDS)[number]) =>
    html`<button type="button" class="setting" aria-pressed=${mode === soundMode} @click=${() => {
      soundMode = mode
      redraw(dialog)
    }}><span>${name}<small>${about}</small></span>${icon('check')}</button>`
  // Switching the mode redraws, because the pressed option and the slider's disabled state depend
  // on it. Moving the slider just records the number. The volume survives "off", so turning sounds
  // on again finds the earlier value.
  const dialog = vcModal(
    '音效设置',
    () =>
      html`<div class="settings" role="group" aria-label="音效设置">${SOUNDS.map(option)}</div>${slider({
        name: '音效音量',
        value: soundVolume,
        disabled: soundMode === 'off',
        change: volume => {
          soundVolume = volume
        },
      })}`,
    html`<button type="button" class="plain" data-vc-close>取消</button><button type="button" class="primary" @click=${apply}>应用</button>`,
  )
}
