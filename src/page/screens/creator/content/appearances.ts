import { html, nothing } from 'lit-html'
import { shapeOf } from '../../../../shared/narration/talk-format.ts'
import { type Presenter, projectPresenters } from '../../../frame/product.ts'
import { host } from '../../../host/bridge.ts'
import { vocaretLive } from '../../../host/live.ts'
import { icon } from '../../../kit/icon-runtime.ts'
import { status } from '../../../kit/notice.ts'
import { openPicker } from '../../../kit/picker.ts'
import type { Appearance, Person } from '../../../state/types.ts'
import { choose, chosen, draft } from '../draft.ts'
import { libraryButton } from '../library-button.ts'
import { session } from '../session.ts'
import { creator, messageOf, whileOpen } from '../state.ts'
import { isLocked, pendingStandardMigration } from './quality.ts'

/** How long a presenter's video is, its shape and its size. */
export function appearanceMetadata({ duration = 0, width = 0, height = 0 }: Partial<Appearance>): string {
  const time = duration > 0 ? `${duration.toFixed(1)} 秒` : '时长待读取'
  const known = [width, height].every(side => Number.isInteger(side) && side > 0)
  return [time, known ? `${shapeOf(width, height)} · ${width} × ${height}` : '尺寸待读取'].join(' · ')
}

/**
 * Another presenter speaks with a voice of their own, unless the user has chosen one, or has a narration already. Videos
 * of the last one are not this creation's any more.
 */
export function selectAppearance(person: Person, appearance: Appearance): void {
  const choices = draft()
  if (choices.person === person.id && choices.appearance === appearance.id) return
  const voice = session().voiceURL ? chosen().voice : choices.voice
  choose({ person: person.id, appearance: appearance.id, voice, appearanceChangedAt: Date.now(), step: 0 }, 'main')
}

/** Whoever of the open project can be filmed. */
export const candidates = (): Presenter[] => projectPresenters().filter(({ appearance }) => appearance.video)

export function chooseAppearance(): void {
  if (pendingStandardMigration()) return
  const isOpen = whileOpen()
  const importMore = async () => {
    try {
      const { count, refused } = await vocaretLive.importCharacters()
      if (refused) status(refused)
      if (!count) return
      dialog.close()
      if (isOpen()) chooseAppearance()
    } catch (error) {
      status(messageOf(error))
    }
  }
  const dialog = openPicker<Presenter>({
    title: '选择出镜形象',
    name: '出镜形象',
    placeholder: '搜索形象、人物或描述',
    none: '没有匹配的形象，换个关键词试试。',
    find: text =>
      candidates().filter(({ person, appearance }) =>
        [appearance.name, person.name, appearance.description, person.description].some(words =>
          words.toLocaleLowerCase().includes(text),
        ),
      ),
    isChosen: ({ appearance }) => appearance.id === draft().appearance,
    choose: ({ person, appearance }) => isOpen() && selectAppearance(person, appearance),
    row: ({ appearance }, pick) =>
      html`<button type="button" class="card" ${pick}>${
        appearance.poster ? html`<img src=${appearance.poster} alt="" loading="lazy">` : icon('user')
      }<span class="cut">${appearance.name}</span><small>${appearanceMetadata(appearance)}</small>${icon('check')}</button>`,
    actions: html`${
      host.live ? html`<button type="button" class="plain" @click=${importMore}>从文件夹选择</button>` : nothing
    }${libraryButton('people')}<button type="button" data-vc-close>关闭</button>`,
  })
}

/**
 * A presenter was chosen elsewhere, such as in the library, while a creation is open. One that has its video already keeps
 * it, and gives way to the list, where the next one begins with them.
 */
export function takePresenter(person: Person, appearance?: Appearance): void {
  if (!creator.creationId || creator.showList || !appearance) return
  if (isLocked() || session().main) creator.showList = true
  else selectAppearance(person, appearance)
}
