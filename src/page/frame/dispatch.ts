import { status } from '../kit/notice.ts'
import type { Route } from '../state/shell-state.ts'
import { shell } from '../state/shell-state.ts'
import { vocaretDesktopReady } from './product-start.ts'
import { render } from './render.ts'
import { askToWait, run, save } from './run.ts'
import { drawing } from './screens.ts'

/** Takes an event by answering with anything but false. What it does may take its time. */
export type Taker = (target: HTMLElement, event: Event) => unknown

/** Answers true when the action is its own. */
export type ActionHandler = (
  action: string,
  id: string | undefined,
  button: HTMLButtonElement,
) => boolean | undefined | Promise<boolean | undefined>

const EVENTS = ['click', 'input', 'change', 'keydown'] as const

/** Who is asked about an event, in the order of the lists. `wiring.ts` fills them. */
export const dispatch = {
  /** Everything on the page, whether or not an operation runs. */
  click: [] as Taker[],
  input: [] as Taker[],
  change: [] as Taker[],
  keydown: [] as Taker[],
  /** Buttons with `data-action` that don't wait for a running operation. */
  direct: {} as Record<string, () => unknown>,
  /** Buttons with `data-action`: one operation at a time. */
  actions: [] as ActionHandler[],
}

/** A failure in a screen's own handler reaches the user too. */
async function report(taken: unknown) {
  try {
    await taken
  } catch (error) {
    status((error as Error).message)
  }
}

function take(event: Event): boolean {
  const target = event.target
  if (!(target instanceof HTMLElement) && !(target instanceof SVGElement)) return false
  for (const taker of dispatch[event.type as (typeof EVENTS)[number]]) {
    const taken = taker(target as HTMLElement, event)
    if (taken === false) continue
    report(taken)
    return true
  }
  return false
}

const SHOWS_AFTER = 300 // milliseconds: most operations are over before anybody wonders

/** What was pressed whose operation runs. Its button may stand for something else by now. */
let pressed = ''

function press(event: Event) {
  const button = (event.target as Element).closest('button')
  const { action, route, id } = button?.dataset ?? {}
  if (!button || button.disabled || !(action || route)) return
  if (action && dispatch.direct[action]) return void report(dispatch.direct[action]())
  event.preventDefault() // the button of a form acts here; sending the form would load the page anew
  const wanted = [action, route, id].join()
  if (shell.busy) {
    if (wanted !== pressed) askToWait()
    return
  }
  pressed = wanted
  const shows = setTimeout(() => button.toggleAttribute('data-waits', true), SHOWS_AFTER)
  run(async () => {
    if (route) return openRoute(route as Route)
    for (const handler of dispatch.actions) if (await handler(action!, id, button)) return
  }).finally(() => {
    pressed = ''
    clearTimeout(shows)
    button.removeAttribute('data-waits')
  })
}

/** Goes to a screen. A later change of route overtakes one that still waits. */
export async function openRoute(route: Route): Promise<void> {
  const navigation = ++shell.appNavigationSequence
  await save()
  if (navigation !== shell.appNavigationSequence) return
  shell.route = route
  const fetched = drawing.screens[route]?.enter?.()
  render()
  if (fetched) report(Promise.resolve(fetched).then(() => navigation === shell.appNavigationSequence && render()))
}

function saveByKey(event: KeyboardEvent) {
  if (!(event.ctrlKey || event.metaKey) || event.key.toLowerCase() !== 's') return
  event.preventDefault() // the browser would save the page as a file
  run(save)
}

/** What was pressed last before the page was ready. */
let early: HTMLButtonElement | undefined

/** The first list shows before the page has all that a press may need: it waits for that. Impatient ones count once. */
async function pressOnceStarted(event: Event) {
  event.preventDefault()
  const button = (event.target as Element).closest('button')
  if (!button) return
  early = button
  if (!(await vocaretDesktopReady) || early !== button) return
  early = undefined
  button.click()
}

export function startDispatch() {
  for (const type of EVENTS)
    addEventListener(type, event => {
      if (type === 'click' && shell.appStartupPhase === 'listed') return void pressOnceStarted(event)
      if (event.defaultPrevented || take(event)) return
      if (type === 'click') press(event)
      if (type === 'keydown') saveByKey(event as KeyboardEvent)
    })
}
