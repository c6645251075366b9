/*
 * Opens a small menu beside the button of a piece of music and carries out what is chosen in it.
 * Renaming has no step of its own: the button and the keys merely close the menu, and the name is
 * saved when its field loses the focus. Using and removing close the menu first and then do their
 * work.
 */
import { render as draw, html } from 'lit-html'
import { render } from '../../../frame/render.ts'
import { beside } from '../../../frame/run.ts'
import { kesto } from '../../../host/adapter.ts'
import { actionButton } from '../../../kit/component-runtime.ts'
import { kestoConfirm } from '../../../kit/confirm.ts'
import { $ } from '../../../kit/html.ts'
import { icon } from '../../../kit/icon-runtime.ts'
import { endedByKey, takenByLeaving } from '../../../kit/name-in-place.ts'
import { status } from '../../../kit/notice.ts'
import { openedPopup, openPopup, placeBeside } from '../../../kit/popup.ts'
import { field } from '../../../kit/ui-components.ts'
import { dropMedia } from '../../../player/video-stage.ts'
import { vocaretLocal } from '../../../state/store.ts'
import { useMusic } from '../../creator/list/use-music.ts'
import { titleOf } from '../project-assets.ts'
import { isBuiltIn } from './music-list.ts'

// What can be done with a piece of music. What ships keeps its name and stays.

function openMusicMenu(id: string, anchor: HTMLElement) {
  const open = openedPopup()
  // A second click on the same button closes the menu; a menu that belongs to another button does
  // not count.
  if (open?.anchor === anchor) return open.close(true)
  const asset = vocaretLocal.asset(id)
  if (!asset) return
  const menu = document.createElement('div')
  menu.className = 'menu music-menu'
  menu.role = 'dialog'
  menu.ariaLabel = '音乐操作'
  const name = titleOf(asset)
  const keys = endedByKey(keep => {
    // When the name is not to be kept, the old one is put back before closing, so that `rename`
    // finds nothing changed and saves nothing.
    if (!keep) menu.querySelector('input')!.value = name
    close()
  })
  const use = html`<button type="button" data-action="bgm-use" data-id=${id}>${icon('sparkles')}用于创作</button>`
  const own = html`${field(
    '音乐名称',
    html`<input id="music-rename-${id}" maxlength="80" .value=${name} @keydown=${keys}>`,
  )}${actionButton('music-rename', '重命名', { id })}${use}<button type="button" class="danger" data-action="bgm-remove"
    data-id=${id}>${icon('trash-2')}移除音乐</button>`
  draw(isBuiltIn(asset) ? use : own, menu)
  // The field is read on leaving, not now. The menu of a built-in piece has no field, so `rename`
  // gets no name and does nothing.
  const leave = takenByLeaving('.music-menu', () => rename(id, menu.querySelector('input')?.value.trim()))
  menu.addEventListener('focusout', leave)
  openPopup(anchor, menu, {
    place: (box, size, window) => placeBeside(box, size, window, { align: 'right', gap: 8, edge: 12, room: 20 }),
  })
  // Takes the first match in the menu: the name field, or for a built-in piece its only button.
  menu.querySelector<HTMLElement>('input, button')!.focus({ preventScroll: true })
}

/** Whoever closes the menu leaves its field. */
const close = () => openedPopup()?.close(true)

function rename(id: string, name?: string): void {
  // A missing, blank or unchanged name is ignored. `name` has been trimmed by the caller.
  if (!name || name === titleOf(vocaretLocal.asset(id)!)) return
  beside(async () => {
    await kesto.saveAsset(id, { name, title: name })
    render()
  })
}

async function remove(id: string): Promise<void> {
  const asset = vocaretLocal.asset(id)
  openedPopup()?.close()
  if (!asset) return
  const { response } = await kestoConfirm({
    title: '移除音乐？',
    message:
      asset.category === 'AI 配乐'
        ? `“${titleOf(asset)}”由 AI 生成，删除后不能恢复。已保存的作品不受影响。`
        : `“${titleOf(asset)}”会从当前工程移除。电脑上的原文件和已保存的作品不受影响。`,
    buttons: ['取消', '移除'],
    type: 'warning',
  })
  if (response !== 1) return
  // The row is found through its preview button. The id is escaped, as a quote or backslash in it
  // would break the selector.
  const row = $(`[data-voice-preview="${CSS.escape(id)}"]`)?.closest('li')
  // The row lets go of its media before the file is removed. If that fails, the media is given
  // back and the error goes on to the caller.
  const giveBack = row && dropMedia(row)
  await kesto.removeAsset(id).catch(error => {
    giveBack?.()
    throw error
  })
  render()
  status('音乐已移除', 'done')
}

async function use(id: string): Promise<void> {
  openedPopup()?.close()
  await useMusic(id)
  status('背景音乐已选好', 'done')
}

/**
 * The keys are the `data-action` values of the buttons. `libraryAction` hands over the id and the
 * button, and the button becomes the menu's anchor.
 */
export const musicMenuActions = {
  'music-menu': openMusicMenu,
  'music-rename': close,
  'bgm-use': use,
  'bgm-remove': remove,
}
