/*
 * Draws the styling step: a player beside an editor whose cards show the current choices in words,
 * each opening a dialog. Cards carry their action as data-creator and, for visual elements, a
 * data-key; styleActions maps those action names to the functions that do the work. Values are
 * read from the draft and session at each drawing and nothing is kept here, so a change shows up
 * once the page is rendered again.
 */
import { html, nothing } from 'lit-html'
import { materialPresentationEnabled, visualElementGroups } from '../../../../shared/video/visual-elements.ts'
import { type IconName, icon } from '../../../kit/icon-runtime.ts'
import { draft } from '../draft.ts'
import { cost, packagingFee } from '../fees.ts'
import { footer, playerMarkup, stepPage } from '../frame-parts.ts'
import { generationPage } from '../making/waiting-room.ts'
import { session } from '../session.ts'
import { elementLabel } from './element-choice.ts'
import { openElementPicker } from './element-picker.ts'
import { chooseMaterials } from './material-picker.ts'
import { analysedMaterials, captionOf, elementSelection, musicList } from './packaging.ts'
import { chooseCaption, chooseMusic, chooseSounds } from './pickers.ts'
import { captionSample, themeSample } from './style-samples.ts'
import { chooseTheme } from './theme-picker.ts'
import { tryStyle } from './try-out.ts'

/** The second step: what the talking video is turned into. */
export function stylePage() {
  const { main, busy, packagingPreview, compareOriginal } = session()
  // Without a talking video, or while one is being made, the generation page stands in. All that
  // follows can rely on main being there.
  if (!main || busy === 'main') return generationPage()
  const editor = html`<section class="editor" aria-labelledby="style-title">
    <header class="line"><h2 id="style-title">风格设定</h2><button type="button" class="plain end kx-ai-action" data-creator="try-style"
      ?disabled=${!!busy}>${icon('play')}试看片段${cost(packagingFee())}</button></header>
    <div class="settings">${elementCards()}</div>
    <div class="settings">${otherCards()}</div>
  </section>`
  // The styled preview replaces the talking video unless the user is comparing with the original.
  // The size is taken from main in both cases, so switching between them doesn't change the size
  // given to the player.
  const shown = packagingPreview && !compareOriginal ? packagingPreview : main
  return stepPage(playerMarkup({ label: '口播视频', url: shown.url, size: main }), editor, footer())
}

/**
 * The action has to be a key of styleActions. The key is needed only where several cards share one
 * action, as the element cards do; without it the data-key attribute is left out.
 */
interface Card {
  action: string
  key?: string
  picture: IconName
  name: string
  value: string
  sample?: unknown
}

/** Opens a dialog with the choices behind it. */
const card = ({ action, key, picture, name, value, sample }: Card) =>
  html`<button type="button" class="setting" data-creator=${action} data-key=${key ?? nothing} title=${value}
    aria-haspopup="dialog">${icon(picture)}<span>${name}<small>${value}</small></span>${sample ?? nothing}${icon('chevron-right')}</button>`

/**
 * The theme card has a swatch only for a concrete theme: "smart" has no colours of its own to
 * show, and themeSample paints ids it doesn't know as sage.
 */
function elementCards() {
  const selection = elementSelection()
  return visualElementGroups.map(group =>
    card({
      action: 'element',
      key: group.key,
      picture: group.icon as IconName,
      name: group.name,
      value: elementLabel(group, selection),
      sample: group.key === 'theme' && selection.theme !== 'smart' ? themeSample(selection.theme) : nothing,
    }),
  )
}

const SOUNDS = { off: '关闭', light: '轻量音效', rich: '丰富音效' }

/**
 * Caption and song are looked up by id, so an id that is no longer in its list reads the same as
 * having chosen none. The sound card adds the volume unless sounds are off: light at 50 reads
 * "轻量音效 · 音量 50%".
 */
function otherCards() {
  const { music, soundMode, soundVolume } = draft()
  const caption = captionOf()
  const song = musicList().find(({ id }) => id === music)
  return [
    card({
      action: 'choose-caption',
      picture: 'captions',
      name: '字幕',
      value: caption?.name ?? '不添加字幕',
      sample: caption && captionSample(caption),
    }),
    card({
      action: 'choose-music',
      picture: 'music',
      name: '背景音乐',
      value: song ? (song.name ?? song.title ?? '') : '不添加音乐',
    }),
    card({ action: 'choose-materials', picture: 'folder', name: '插入素材', value: materialsInWords() }),
    card({
      action: 'choose-sound-effects',
      picture: 'volume-2',
      name: '音效',
      value: soundMode === 'off' ? SOUNDS.off : `${SOUNDS[soundMode]} · 音量 ${soundVolume}%`,
    }),
  ]
}

/**
 * The look is asked first, because it overrules the mode: with materials switched off, three
 * picked ones still read as off. Smart mode counts the analysed materials, manual mode the picked
 * ones.
 */
function materialsInWords(): string {
  const { materialMode, materials } = draft()
  if (!materialPresentationEnabled(elementSelection())) return '素材呈现已关闭'
  if (materialMode === 'smart') return `从 ${analysedMaterials().length} 条素材中匹配`
  return materials.length ? `已选 ${materials.length} 条素材` : '不插入素材'
}

/**
 * The theme has a dialog of its own. For the others the lookup must succeed, since the key was
 * written by elementCards from the same groups.
 */
function chooseElement({ dataset }: HTMLElement) {
  if (dataset.key === 'theme') chooseTheme()
  else openElementPicker(visualElementGroups.find(({ key }) => key === dataset.key)!)
}

/**
 * The names must equal the data-creator values in the markup above; rename both together.
 */
export const styleActions = {
  'try-style': tryStyle,
  element: chooseElement,
  'choose-caption': chooseCaption,
  'choose-music': chooseMusic,
  'choose-materials': chooseMaterials,
  'choose-sound-effects': chooseSounds,
}
