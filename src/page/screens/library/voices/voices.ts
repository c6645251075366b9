/*
 * Builds the voices tab: a searchable, paged list in which the user's own voices can be deleted,
 * with buttons that open the dialogs for speaking and for creating a voice. List and page total
 * both come from `found`, which filters and sorts the stored voices anew on each call. Dropping a
 * recording and pressing the create button lead to the same dialog, the first with the file
 * already in it.
 */
import { html, type TemplateResult } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import { render } from '../../../frame/render.ts'
import { kesto } from '../../../host/adapter.ts'
import { actionButton } from '../../../kit/component-runtime.ts'
import { kestoConfirm } from '../../../kit/confirm.ts'
import { listed } from '../../../kit/format.ts'
import { status } from '../../../kit/notice.ts'
import { searchBox } from '../../../kit/ui-components.ts'
import { soundRow } from '../../../kit/voice-player.ts'
import { dropMedia } from '../../../player/video-stage.ts'
import { vocaretLocal } from '../../../state/store.ts'
import type { Voice } from '../../../state/types.ts'
import { tilesThatFit } from '../page-size.ts'
import { shapeVoice } from '../people/facts.ts'
import { type LibraryTab, library, onPage } from '../tab.ts'
import { openVoiceCreation } from './create-voice.ts'
import { openSpeech } from './speech.ts'

/**
 * Taken once when the module loads, so this code counts on the state being changed in place and
 * not replaced by another object.
 */
const { state } = vocaretLocal

/**
 * Part of a name, compared with its case; empty finds all. `filter` returns a new array, so the
 * sorting in `found` does not reorder the stored voices.
 */
let wanted = ''

/** The user's own come first. */
const found = (): Voice[] =>
  state.voices
    .filter(({ name }) => name.includes(wanted))
    .sort((one, other) => Number(!!other.custom) - Number(!!one.custom))

/** The new one is seen at once, whatever was searched for. */
const create = (file?: File) => openVoiceCreation(() => (wanted = ''), file)

/**
 * Starts from page 0, since the matches of another text have pages of their own.
 */
const search = (text: string) => {
  wanted = text
  library.pages.voices = 0
  render()
}

/** Every voice that a narration can be spoken with. */
export const voicesTab: LibraryTab = {
  id: 'voices',
  label: '音色',
  // All voices, while the `total` of the pages counts only those found.
  count: () => state.voices.length,
  view: renderVoices,
  tools: () => searchBox({ name: '查找音色', placeholder: '音色名称', text: wanted, search }),
  pages: { action: 'voice-page', size: tilesThatFit, total: () => found().length, unit: '个音色' },
  drop: { label: '拖入参考录音', accept: 'audio/*', take: ([file]) => create(file) },
  buttons: () =>
    html`${actionButton('voice-generate', '生成配音')}${actionButton('voice-create', '创建我的音色', { kind: 'primary' })}`,
  actions: {
    'voice-generate': () => openSpeech(),
    'voice-create': () => create(),
    'voice-remove': remove,
  },
}

function renderVoices(): TemplateResult {
  const voices = onPage(voicesTab, found())
  if (!voices.length) return html`<p class="ui-empty scroll">暂无音色</p>`
  return html`<ul class="sounds scroll">${repeat(voices, ({ id }) => id, row)}</ul>`
}

/**
 * Only a custom voice gets a bin. One without a `url` has lost its recording; it is marked so but
 * keeps the bin, as deleting it is the way to start over.
 */
function row({ id, name, url, custom }: Voice): TemplateResult {
  if (!custom) return soundRow({ id, name, url })
  const bin = actionButton('voice-remove', '', { id, kind: 'plain', title: `删除 ${name}` })
  const lost = html`<span class="status" data-status="failed" title="参考录音已失联，可删除后重新创建">录音已失联</span>`
  return soundRow({ id, name, url, about: '我的音色', end: url ? bin : html`${lost}${bin}` })
}

/** The presenters that speak with it, in all projects. */
const speakers = (id: string): string[] =>
  state.people.flatMap(person =>
    person.appearances.filter(appearance => shapeVoice({ person, appearance }) === id).map(({ name }) => name),
  )

async function remove(id: string, button: HTMLButtonElement): Promise<void> {
  const voice = state.voices.find(voice => voice.id === id)
  // Gathered before the question, so that the user sees which presenters will need another voice.
  // With none, the message is its first sentence alone.
  const speaking = speakers(id)
  const { response } = await kestoConfirm({
    title: '删除这个音色？',
    subject: voice?.name,
    message: [
      voice?.avatarTaskId
        ? '这个音色取自数字人的视频，删除后不能恢复。已生成的配音会保留。'
        : '本地参考录音将从音色库移除，已生成的配音和原始录音会保留。',
      ...(speaking.length ? ['以下出镜形象正在使用它，删除后需要重新绑定音色：'] : []),
      ...listed(speaking, '个形象'),
    ].join('\n'),
    buttons: ['取消', '删除音色'],
    type: 'warning',
  })
  // Index 1 is 删除音色; any other answer leaves the voice alone.
  if (response !== 1) return
  // The row's media is dropped before the removal and given back if the host fails. Throwing again
  // skips the render and the success notice below, and leaves the failure to whoever runs the
  // tab's actions.
  const giveBack = dropMedia(button.closest('li')!)
  await kesto.removeVoice(id).catch(error => {
    giveBack()
    throw error
  })
  render()
  status('音色已删除', 'done')
}
