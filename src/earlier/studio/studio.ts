/*
 * Puts the parts of the studio together on one page and keeps them up to date. Each part gets the
 * same `studio` object, whose changes call `show`; that draws the header and the view of the
 * current route. Presses on buttons with a `data-action` are caught in one listener and handed to
 * a shared table of actions. A poll refreshes the data, often while a creation moves and seldom
 * otherwise, until `unmount` ends it all.
 */
import { render as draw, html, type TemplateResult } from 'lit-html'
import { poll } from '../../page/kit/poller.ts'
import { options, select } from '../../page/kit/select.ts'
import { kestoUI, tabs } from '../../page/kit/ui-components.ts'
import { keepPlayer } from '../../page/player/player.ts'
import { type CreationActions, creationBatchAction } from './actions.ts'
import { createBatch } from './batch/batch.ts'
import { createStudio, type Studio, type StudioRoute } from './core.ts'
import { typed } from './fields.ts'
import { createPersonas } from './personas.ts'
import { createQueue } from './queue/queue.ts'
import { createQuick } from './quick/quick.ts'
import { openResourcePack } from './resources/cloud-offer.ts'
import type { StudioServices } from './services.ts'
import { createWizard } from './wizard.ts'

const ROUTES: Record<StudioRoute, string> = {
  ai: 'AI 创作',
  creationQueue: '创作队列',
  persona: '人设信息',
  people: '出镜人物',
  quick: '快速创作',
}

/** What stands there while nothing can, and the first step is a project. */
const WITHOUT_PROJECT: Partial<Record<StudioRoute, [title: string, description?: string]>> = {
  ai: ['请先创建工程'],
  persona: ['还没有工程'],
  people: ['先创建一个工程', '人物与素材保存在工程中，便于后续创作。'],
  quick: ['先选择一个工程', '工程保存人物、素材与创作记录。'],
}

const QUICKLY = 1500 // ms, while a creation moves
const SLOWLY = 30_000

/** The earlier way of making videos, whole. Answers what it holds, and how to take it away. */
export async function mountStudio(place: HTMLElement, services: StudioServices, projectId: string) {
  // `show` is declared further down, so it is wrapped and looked up only when it is called.
  const studio: Studio = await createStudio(services, projectId, () => show())
  // Handed to the batch and the wizard, to be run once something is submitted. The promise of
  // `catchUp` is returned so that the caller can wait for it.
  const follow = () => {
    queue.follow()
    studio.go('creationQueue')
    return studio.catchUp()
  }
  const queue = createQueue(studio)
  const batch = createBatch(studio, follow)
  const wizard = createWizard(studio, follow)
  const quick = createQuick(studio)
  const personas = createPersonas(studio, () => {
    state.view = 'fine'
    studio.go('ai')
  })
  // One object shared with the actions: change its `view` in place, since `ai` reads it at each
  // drawing.
  const state: CreationActions['state'] = { view: 'batch' }
  const player = keepPlayer(() => place.querySelector('.stage'))

  const ai = (): TemplateResult => {
    const { persona } = studio
    if (!persona) return kestoUI.empty({ title: '请先设置人设信息', action: 'persona-setup', label: '设置人设' })
    return html`<div class="line">${tabs({
      name: '创作方式',
      items: [
        { id: 'batch', name: '一键创作' },
        { id: 'fine', name: '精细创作' },
      ],
      chosen: state.view,
      data: id => ({ action: 'creation-view', id }),
    })}<small class="end" title=${persona.name}>当前人设：${persona.name}</small></div>${state.view === 'batch' ? batch.view() : wizard.view()}`
  }
  const views: Record<StudioRoute, () => TemplateResult> = {
    ai,
    creationQueue: queue.view,
    persona: personas.view,
    people: quick.vcPersonView,
    quick: quick.vcAIView,
  }
  const view = (route: StudioRoute) => {
    const [title, description] = WITHOUT_PROJECT[route] ?? []
    // The queue has no entry in WITHOUT_PROJECT, so its title is undefined and it is shown even
    // without a project.
    if (studio.projectId || !title) return views[route]()
    return kestoUI.empty({ title, description, action: 'project-new', label: '新建工程' })
  }
  const newProject = async () => {
    const id = await studio.mine(services.newProject())
    // No id means that the user gave up, and the current project stays open.
    if (id) await studio.openProject(id)
  }
  const show = () => {
    const { route, data, projectId } = studio
    const projects = select(
      html`<select aria-label="工程" @change=${(event: Event) => studio.openProject(typed(event)).catch(studio.tell)}>${options(data.projects, projectId)}</select>`,
    )
    draw(
      html`<header class="line"><h1>工作室</h1>${tabs({
        name: '工作室',
        items: Object.entries(ROUTES).map(([id, name]) => ({ id, name })),
        chosen: route,
        choose: id => studio.go(id as StudioRoute),
      })}<span class="end"></span><button type="button" class="plain" @click=${() => openResourcePack(studio)}>本地资源</button>${projects}</header>
        ${view(route)}`,
      place,
    )
    queue.redrawDialogs()
    // Comes after the drawing, because the player looks for its `.stage` in the markup that was
    // just written.
    player.mount()
  }

  const others = { ...quick.actions, ...personas.actions, 'project-new': newProject }
  const actions: CreationActions = { studio, state, batch, queue, wizard, others, follow }
  const pressed = ({ target }: Event) => {
    // `closest` finds the button when an icon or text inside it was hit, and `:enabled` leaves out
    // those that are switched off.
    const button = (target as Element).closest<HTMLButtonElement>('button[data-action]:enabled')
    const { action = '', id = '' } = button?.dataset ?? {}
    if (button) studio.run(() => creationBatchAction(actions, action, id))
  }
  const ended = new AbortController()
  // Listens on the document, so buttons that lie outside `place` are served too; the signal
  // removes the listener on unmount.
  document.addEventListener('click', pressed, { signal: ended.signal })
  // 0 makes the first check find more than SLOWLY gone, whatever the queue does.
  let last = 0
  const stop = poll(
    async () => {
      // Noted before the refresh, so that a refresh that fails also counts and an idle page waits
      // the full 30 seconds before the next.
      last = Date.now()
      await studio.refresh()
    },
    { every: QUICKLY, needed: () => queue.isMoving() || Date.now() - last > SLOWLY },
  )
  show()
  // Not awaited: the page already stands while the voices are on their way, and a failure is only
  // told.
  studio.loadVoices().catch(studio.tell)
  return {
    studio,
    readAI: wizard.readAI,
    readPlan: wizard.readPlan,
    unmount() {
      ended.abort()
      stop()
      player.release()
      draw(html``, place)
    },
  }
}
