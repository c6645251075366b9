/*
 * Draws the current tab inside a shared frame: its tools in the header, the strip of tabs, its
 * view, an overlay while files are dragged over it, and a footer with note, pager and buttons. The
 * chosen tab and the page numbers live in `library`; drawing reads them, and the actions write
 * them and then redraw. An action is tried as a change of tab, then as a turn of a page, then as
 * an action of some tab, and the result says whether it was found.
 */
import { html, nothing, type TemplateResult } from 'lit-html'
import { keyed } from 'lit-html/directives/keyed.js'
import type { ActionHandler } from '../../frame/dispatch.ts'
import { render } from '../../frame/render.ts'
import type { Screen } from '../../frame/screens.ts'
import { signOutListeners } from '../../frame/workspace.ts'
import { host } from '../../host/bridge.ts'
import { actionButton } from '../../kit/component-runtime.ts'
import { icon } from '../../kit/icon-runtime.ts'
import { tabs } from '../../kit/ui-components.ts'
import { shell } from '../../state/shell-state.ts'
import { forgetEdits } from './captions/caption-form.ts'
import { captionsTab } from './captions/captions.ts'
import { followDigitalPeople } from './digital-person/pending.ts'
import { dropTarget } from './drop.ts'
import { followImports, imagesTab, videosTab } from './materials/materials.ts'
import { forgetMusicWish } from './music/generate.ts'
import { musicTab } from './music/music.ts'
import { peopleTab } from './people/people.ts'
import { soundsTab } from './sounds/sounds.ts'
import { type LibraryTab, library, pageCount, pageOf, type TabId } from './tab.ts'
import { forgetSpeech } from './voices/speech.ts'
import { voicesTab } from './voices/voices.ts'

// The screen "素材库": all that videos are made from, kind by kind.

/** In the order in which they are shown. */
const TABS: LibraryTab[] = [peopleTab, videosTab, imagesTab, voicesTab, musicTab, soundsTab, captionsTab]

/**
 * An id that no tab has falls back to the first tab.
 */
const current = () => TABS.find(({ id }) => id === library.tab) ?? TABS[0]!

export const libraryScreen: Screen = {
  name: '素材库',
  menu: 'main',
  icon: 'assets',
  view: renderLibrary,
  enter() {
    // `wanted` counts for one visit: it is cleared as soon as it is read, so the next entry opens
    // people unless it has been set again.
    const { wanted = 'people' } = library
    library.wanted = undefined
    return showTab(wanted)
  },
}

/** Goes to a tab; whoever calls it draws the page afterwards. */
async function showTab(id: TabId): Promise<void> {
  // The old tab leaves before `library.tab` changes, because `current()` looks the tab up anew
  // each time; below it already means the new one.
  current().leave?.()
  library.tab = id
  await current().enter?.()
}

const { over, drop, isOver } = dropTarget(() => (host.live && shell.projectId ? current().drop : undefined))

function renderLibrary(): TemplateResult {
  const tab = current()
  const items = TABS.map(({ id, label, count }) => ({ id, name: label, count: count() }))
  // Kept for the resize listener, which redraws only when the size differs from the one last
  // drawn.
  lastSize = tab.pages?.size()
  return html`<header class="head"><h1>素材库</h1>${tab.tools ? html`<div class="tools">${tab.tools()}</div>` : nothing}</header>
    <div class="list-page library" @dragenter=${over} @dragover=${over} @dragleave=${over} @drop=${drop}>
      ${tabs({ name: '素材分类', items, chosen: tab.id, data: id => ({ action: 'sound-tab', id }) })}
      ${keyed(tab.id, tab.view())}
      ${isOver() ? html`<div class="drop-zone is-over">${icon('upload')}<h2>${tab.drop!.label}</h2></div>` : nothing}
    </div>
    <footer class="dock">${tab.note ? html`<small>${tab.note}</small>` : nothing}${tab.pages ? pager(tab) : nothing}<div
      class="end">${tab.buttons?.() ?? nothing}</div></footer>`
}

function pager(tab: LibraryTab): TemplateResult {
  const { action, total, unit } = tab.pages!
  const [page, count] = [pageOf(tab), pageCount(tab.pages!)]
  // Pages count from 0 and are shown from 1. On page 0 of 3 the label reads 1 / 3, back would go
  // to -1 and is disabled, forward goes to 1.
  const turn = (name: string, to: number) =>
    actionButton(action, name, { id: String(to), kind: 'plain', disabled: to < 0 || to >= count })
  return html`<small>共 ${total()} ${unit}</small>${turn('上一页', page - 1)}<output>${page + 1} / ${count}</output>${turn('下一页', page + 1)}`
}

export const libraryAction: ActionHandler = async (action, id = '', button) => {
  if (action === 'sound-tab') {
    await showTab(id as TabId)
    render()
    return true
  }
  // A page turn is known by the action name that a tab gave its pager, and the tab's `leave` runs
  // here too, though the tab stays open.
  const turned = TABS.find(({ pages }) => pages?.action === action)
  if (turned) {
    turned.leave?.()
    library.pages[turned.id] = Number(id)
    render()
    return true
  }
  // The actions of all tabs are searched, not just the current one's; if two tabs share a name,
  // the earlier in `TABS` wins.
  const act = TABS.map(({ actions }) => actions?.[action]).find(act => act)
  await act?.(id, button)
  return !!act
}

let lastSize: number | undefined

/** A list shows as much as the window holds. */
export function startLibrary(): void {
  followDigitalPeople()
  followImports()
  signOutListeners.push(forgetMusicWish, forgetSpeech, forgetEdits)
  addEventListener('resize', () => {
    const { id, pages } = current()
    // A tab without pages has no size on either side of the comparison, so resizing does not
    // redraw it.
    if (shell.route !== 'assets' || pages?.size() === lastSize) return
    if (pages?.startsAgain) library.pages[id] = 0
    render()
  })
}
