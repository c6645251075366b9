/*
 * Puts a button and a popover menu next to each drop-down list under a root and keeps both in step
 * with the list. Listeners and a mutation observer notice changes and lead to refresh, which
 * enhances new lists and synchronises the known ones. A choice travels the other way: it sets the
 * list's selectedIndex, then sends input and change events from the list. The closure of
 * installCustomSelects holds the shared state: the proxies by list, the one open menu, the typed
 * search text and the key of the trigger that had focus.
 */
import { nextItem } from '../../page/kit/roving.ts'
import { selectPlace } from './select-place.ts'

// Every plain list of the page gets a button and a list in the page's look. The plain one stays in the document and keeps
// the choice: forms and listeners go on reading and writing it, and what the user chooses is written back into it.

interface SelectProxy {
  list: HTMLSelectElement
  wrapper: HTMLElement
  trigger: HTMLButtonElement
  menu: HTMLElement
  /**
   * Made by keyOf. The element ids are hashed from it, and refresh finds the trigger to focus by
   * it.
   */
  key: string
  /**
   * The options as they were last drawn, in JSON. It starts empty, which no JSON equals, so the
   * first synchronise draws the menu.
   */
  signature: string
}

export interface CustomSelects {
  refresh(): void
  close(): void
  dispose(): void
}

declare global {
  interface Document {
    __vocaretCustomSelects?: CustomSelects
  }
  interface HTMLElement {
    __vocaretCustomSelects?: CustomSelects
  }
}

const NAMELESS = '请选择'
const PAUSE = 700 // milliseconds after which typing begins a new search
const OWN = '[data-ui-select]'

/**
 * Lists with several choices or several visible rows stay plain, and so do those inside a
 * data-ui-select element. Without a size attribute, size is 0.
 */
const isEligible = (list: unknown): list is HTMLSelectElement =>
  list instanceof HTMLSelectElement && !list.closest(OWN) && !list.multiple && list.size <= 1

/** The same list, drawn again, has the same name: that is how it gets its focus back. */
export function hashOf(key: string): string {
  let state = 2166136261
  // Math.imul keeps the exact low 32 bits; a plain product would outgrow what a number holds
  // exactly.
  for (const character of key) state = Math.imul(state ^ character.charCodeAt(0), 16777619)
  // The shift makes the signed result unsigned, so no minus sign gets into an id.
  return (state >>> 0).toString(36)
}

function labelOf(list: HTMLSelectElement): string {
  // Works on a copy, because the next step removes parts. A label around its list also contains
  // the option texts and the drawn button; left in, they would make the name, and the key built
  // from it, change with the choice.
  const label = list.labels?.[0]?.cloneNode(true) as HTMLElement | undefined
  for (const part of label?.querySelectorAll('select, button, .vc-custom-select') ?? []) part.remove()
  return list.ariaLabel || label?.textContent?.trim().replace(/\s+/g, ' ') || list.name || NAMELESS
}

function element(tag: string, className: string, attributes: Record<string, string>, text = ''): HTMLElement {
  const made = document.createElement(tag)
  made.className = className
  made.textContent = text
  for (const [name, value] of Object.entries(attributes)) made.setAttribute(name, value)
  return made
}

/** Takes over an attribute of the plain list, or its absence. */
function mirror(name: string, from: Element, to: Element) {
  const value = from.getAttribute(name)
  if (value === null) to.removeAttribute(name)
  else to.setAttribute(name, value)
}

export function installCustomSelects(root: Document | HTMLElement = document): CustomSelects {
  // A second call for the same root gets the first installation, so nothing listens twice.
  if (root.__vocaretCustomSelects) return root.__vocaretCustomSelects
  const proxies = new Map<HTMLSelectElement, SelectProxy>()
  const listening = new AbortController()
  let open: SelectProxy | undefined
  let isPending = false
  let typed = ''
  let typedAt = 0
  let focused = ''

  // An id is enough. Otherwise the key joins the sorted data and name attributes, the label and
  // the position, which tells twins apart: name="a" data-b="1", labelled X, third in the root,
  // gives "data-b=1|name=a|X|2".
  const keyOf = (list: HTMLSelectElement) => {
    if (list.id) return `id:${list.id}`
    const marks = Array.from(list.attributes)
      .filter(({ name }) => name.startsWith('data-') || name === 'name')
      .map(({ name, value }) => `${name}=${value}`)
    const position = [...root.querySelectorAll('select')].filter(other => !other.closest(OWN)).indexOf(list)
    return [marks.sort().join('|'), labelOf(list), position].join('|')
  }

  // Group headings lack this attribute, so a place in this array is also the option's index in the
  // plain list.
  const optionsOf = ({ menu }: SelectProxy) => [...menu.querySelectorAll<HTMLElement>('[data-native-option]')]
  const usable = (proxy: SelectProxy) => optionsOf(proxy).filter(option => option.ariaDisabled !== 'true')
  const activeOf = ({ menu }: SelectProxy) => menu.querySelector<HTMLElement>('.is-active')

  function enhance(list: HTMLSelectElement): SelectProxy | undefined {
    if (!isEligible(list) || proxies.has(list)) return proxies.get(list)
    const key = keyOf(list)
    const id = `vc-native-select-${hashOf(key)}`
    const trigger = element('button', 'vc-select-trigger select-trigger', {
      type: 'button',
      id,
      'data-native-select-trigger': '',
      'data-native-select-key': key,
      role: 'combobox',
      'aria-haspopup': 'listbox',
      'aria-expanded': 'false',
      'aria-controls': `${id}-list`,
    }) as HTMLButtonElement
    trigger.tabIndex = list.tabIndex < 0 ? -1 : 0
    const text = element('span', 'select-value', { 'data-native-select-text': '' })
    trigger.append(text, element('span', 'vc-select-chevron select-chevron', { 'aria-hidden': 'true' }, '⌄'))
    // A manual popover lies above the page and isn't closed by the browser on an outside click, so
    // press, key and the scroll and resize listeners see to that.
    const menu = element('div', 'vc-select-menu select-menu', { id: `${id}-list`, role: 'listbox', popover: 'manual' })
    menu.hidden = true
    const wrapper = element('span', 'vc-custom-select', {})
    wrapper.append(trigger, menu)

    const hadFocus = document.activeElement === list
    list.classList.add('vc-native-select-model')
    list.dataset.nativeSelectProxy = id
    list.ariaHidden = 'true'
    list.tabIndex = -1
    list.after(wrapper)
    const proxy: SelectProxy = { list, wrapper, trigger, menu, key, signature: '' }
    proxies.set(list, proxy)
    synchronise(proxy)
    if (hadFocus) trigger.focus({ preventScroll: true })
    return proxy
  }

  // Copies the list's state to its button and menu. It may be called at any time, and an open menu
  // is placed again because its size may have changed.
  function synchronise(proxy: SelectProxy) {
    const { list, wrapper, trigger, menu } = proxy
    if (!list.isConnected || !wrapper.isConnected) {
      if (open === proxy) close()
      wrapper.remove()
      // Must come before enhance, which would otherwise hand back the old proxy. This is the way a
      // list gets a new button after a redraw of the page has dropped the old one.
      proxies.delete(list)
      if (list.isConnected) enhance(list)
      return
    }
    trigger.disabled = list.disabled
    trigger.ariaRequired = String(list.required)
    for (const name of ['aria-invalid', 'aria-describedby', 'title']) mirror(name, list, trigger)
    trigger.querySelector('[data-native-select-text]')!.textContent = list.selectedOptions[0]?.text || NAMELESS
    trigger.ariaLabel = menu.ariaLabel = labelOf(list)

    const told = ({ text, value, disabled }: HTMLOptionElement) => [text, value, disabled]
    // Text, value, disabled state and grouping decide whether the menu is redrawn. Without this
    // comparison each refresh would replace the options and lose the active one.
    const signature = JSON.stringify(
      Array.from(list.children, child =>
        child instanceof HTMLOptGroupElement
          ? [child.label, child.disabled, ...Array.from(child.children, option => told(option as HTMLOptionElement))]
          : child instanceof HTMLOptionElement && told(child),
      ),
    )
    if (signature !== proxy.signature) {
      proxy.signature = signature
      menu.replaceChildren(...drawOptions(list, trigger.id))
    }
    // Done even without a redraw, since the choice can change while the options stay the same.
    for (const [index, option] of optionsOf(proxy).entries())
      option.setAttribute('aria-selected', String(index === list.selectedIndex))
    if (open !== proxy) return
    if (list.disabled) close()
    else place()
  }

  function refresh() {
    isPending = false
    // A refresh queued before dispose still runs after it, and would enhance all the lists again.
    if (listening.signal.aborted) return
    for (const list of root.querySelectorAll('select')) enhance(list)
    // Goes through a copy, because synchronise may delete an entry and add a new one for the same
    // list.
    for (const proxy of [...proxies.values()]) synchronise(proxy)
    // Focus falls to the body when the focused button is removed from the page. In that case alone
    // it is given back, so it isn't taken from another element.
    if (!focused || document.activeElement !== document.body) return
    const again = [...proxies.values()].find(({ key, trigger }) => key === focused && trigger.isConnected)
    again?.trigger.focus({ preventScroll: true })
  }

  // Several changes in one go share a single refresh, which runs as a microtask after the current
  // code.
  function schedule() {
    if (!isPending) queueMicrotask(refresh)
    isPending = true
  }

  // Marks an option as the keyboard's position, or just clears the mark when none is given. Focus
  // itself stays on the trigger; aria-activedescendant tells assistive software which option is
  // meant.
  function activate(proxy: SelectProxy, option?: HTMLElement) {
    activeOf(proxy)?.classList.remove('is-active')
    if (!option) return
    option.classList.add('is-active')
    proxy.trigger.setAttribute('aria-activedescendant', option.id)
    option.scrollIntoView({ block: 'nearest' })
  }

  function show(proxy: SelectProxy) {
    if (proxy.list.disabled) return
    if (open === proxy) return close()
    close()
    // A script that sets a list's value causes neither an event nor a mutation, so the drawn state
    // may be behind until now.
    synchronise(proxy)
    // The order matters: place works on `open`, and a menu that is still hidden has no height to
    // measure.
    open = proxy
    proxy.menu.hidden = false
    proxy.trigger.ariaExpanded = 'true'
    proxy.menu.showPopover()
    place()
    const enabled = usable(proxy)
    activate(proxy, enabled.find(option => option.ariaSelected === 'true') ?? enabled[0])
  }

  function close(focusBack = false) {
    if (!open) return
    const { menu, trigger } = open
    activate(open)
    open = undefined
    if (menu.matches(':popover-open')) menu.hidePopover()
    menu.hidden = true
    trigger.ariaExpanded = 'false'
    trigger.removeAttribute('aria-activedescendant')
    if (focusBack && trigger.isConnected) trigger.focus({ preventScroll: true })
  }

  function place() {
    if (!open) return
    const { trigger, menu } = open
    const sides = trigger.isConnected ? trigger.getBoundingClientRect() : { left: 0, top: 0, bottom: 0, width: 0 }
    // The width is set before the height is read, because a narrower menu may wrap its texts and
    // grow taller.
    const found = selectPlace(sides, { width: innerWidth, height: innerHeight }, width => {
      menu.style.width = `${width}px`
      return menu.scrollHeight
    })
    // No place is found for a trigger outside the window, for example one at 900 in a window 800
    // high.
    if (!found) return close()
    const { left, top, maxHeight } = found
    Object.assign(menu.style, { left: `${left}px`, top: `${top}px`, maxHeight: `${maxHeight}px` })
  }

  function choose(proxy: SelectProxy, option?: HTMLElement | null) {
    if (!option || option.ariaDisabled === 'true') return
    // Chosen by index and not by value, so two options with equal values stay distinct.
    proxy.list.selectedIndex = Number(option.dataset.nativeOption)
    synchronise(proxy)
    // Focus is back on the trigger before the events go out. If a listener then redraws the page,
    // refresh can still find the new trigger by its key.
    close(true)
    // Setting selectedIndex fires nothing by itself. These events bubble, so listeners further up
    // hear of the choice as well.
    for (const type of ['input', 'change']) proxy.list.dispatchEvent(new Event(type, { bubbles: true }))
    // Listeners may have set other lists by script, which the observer doesn't see.
    schedule()
  }

  const proxyAt = (target: EventTarget | null) =>
    [...proxies.values()].find(({ trigger }) => trigger.contains(target as Node))

  // Handles a click on a plain list, a trigger, an option or anything else, in that order. A click
  // on a group heading falls within the wrapper and leaves the menu open.
  function press(event: Event) {
    const target = event.target as HTMLElement
    const own = proxies.get(target as HTMLSelectElement)
    const proxy = proxyAt(target)
    const option = open?.menu.contains(target) ? target.closest<HTMLElement>('[data-native-option]') : null
    // Inside a label, the browser would otherwise pass a click on an option on to the labelled
    // list.
    if (own || proxy || option) event.preventDefault()
    if (own) own.trigger.focus()
    else if (proxy) show(proxy)
    else if (option) choose(open!, option)
    else if (open && !open.wrapper.contains(target)) close()
  }

  function search(proxy: SelectProxy, character: string, now = Date.now()) {
    // With a pause of 700, "a" at 0 and "b" at 500 search for "ab"; "c" at 1300 comes 800 later
    // and starts anew.
    typed = (now - typedAt > PAUSE ? '' : typed) + character.toLowerCase()
    typedAt = now
    // The first child is the option's text; the check mark after it takes no part in the search.
    const found = usable(proxy).find(({ firstChild }) =>
      firstChild!.textContent!.trim().toLowerCase().startsWith(typed),
    )
    if (found) activate(proxy, found)
  }

  function key(event: KeyboardEvent) {
    const proxy = proxyAt(event.target)
    if (!proxy) return
    const isOpen = open === proxy
    if (event.key === 'Tab') {
      close()
      // Forgets the trigger, so a later refresh doesn't pull focus back after the user has moved
      // on.
      focused = ''
      return
    }
    if (event.key === 'Escape') {
      // With nothing open, Escape is left to whatever else listens for it. Otherwise it is stopped
      // here, so it closes the menu and goes no further.
      if (!open) return
      event.stopPropagation()
      close(true)
    } else if (event.key === 'Enter' || event.key === ' ') {
      if (isOpen) choose(proxy, activeOf(proxy))
      else show(proxy)
    } else if (['ArrowDown', 'ArrowUp', 'Home', 'End'].includes(event.key)) {
      const opens = !isOpen
      if (opens) show(proxy)
      const enabled = usable(proxy)
      const next = nextItem(event.key, enabled.indexOf(activeOf(proxy)!), enabled.length)
      // An arrow that opens the menu stays on the chosen option, while Home and End open it and
      // jump at once.
      if (next !== undefined && !(opens && event.key.startsWith('Arrow'))) activate(proxy, enabled[next])
    } else if (event.key.length === 1 && !event.metaKey && !event.ctrlKey && !event.altKey) {
      if (!open) show(proxy)
      search(proxy, event.key)
    } else return
    event.preventDefault()
  }

  // A plain list passes focus on to its trigger. That causes a second focusin, which records the
  // key; focus on anything else clears it.
  function focus({ target }: Event) {
    if (isEligible(target)) enhance(target)?.trigger.focus({ preventScroll: true })
    else focused = proxyAt(target)?.key ?? ''
  }

  const early = { capture: true, signal: listening.signal }
  root.addEventListener('click', press, early)
  root.addEventListener('keydown', event => key(event as KeyboardEvent), { signal: listening.signal })
  root.addEventListener('focusin', focus, early)
  root.addEventListener('change', ({ target }) => isEligible(target) && synchronise(enhance(target)!), early)
  // Scroll events don't bubble, so they are caught on the way down. Scrolling within the menu
  // itself doesn't move it.
  root.addEventListener('scroll', ({ target }) => open && !open.menu.contains(target as Node) && place(), early)
  addEventListener('resize', () => close(), { signal: listening.signal })
  const observer = new MutationObserver(changes => {
    // Drawing inside a wrapper is a mutation too; if it counted, a refresh could set off the next
    // one.
    const isOwn = ({ target }: MutationRecord) => target instanceof Element && target.closest('.vc-custom-select')
    if (!changes.every(isOwn)) schedule()
  })
  observer.observe(root, {
    subtree: true,
    childList: true,
    characterData: true,
    attributeFilter: ['disabled', 'selected', 'label', 'required', 'aria-invalid', 'aria-label', 'value'],
  })

  const api: CustomSelects = {
    refresh,
    close: () => close(),
    dispose() {
      observer.disconnect()
      close()
      // Removes all the listeners at once, and is also the sign by which a refresh still waiting
      // stops.
      listening.abort()
      for (const { list, wrapper, trigger } of proxies.values()) {
        list.classList.remove('vc-native-select-model')
        list.removeAttribute('aria-hidden')
        delete list.dataset.nativeSelectProxy
        list.tabIndex = trigger.tabIndex
        wrapper.remove()
      }
      proxies.clear()
      delete root.__vocaretCustomSelects
    },
  }
  refresh()
  root.__vocaretCustomSelects = api
  return api
}

/** The options of a list in the page's look, groups under their headings. */
function drawOptions(list: HTMLSelectElement, id: string): HTMLElement[] {
  // Counts on across groups as the plain list does: one loose option and a group of two get 0, 1
  // and 2.
  let index = 0
  // An option's own disabled property doesn't tell of a disabled group, so the group's state is
  // passed in.
  const draw = (option: HTMLOptionElement, isOff = false) => {
    const drawn = element(
      'div',
      'vc-select-option select-option',
      {
        id: `${id}-option-${index}`,
        role: 'option',
        'data-native-option': String(index++),
        'aria-disabled': String(isOff || option.disabled),
      },
      option.text,
    )
    drawn.append(element('span', 'vc-select-check', { 'aria-hidden': 'true' }, '✓'))
    return drawn
  }
  return Array.from(list.children).flatMap(child => {
    if (child instanceof HTMLOptionElement) return [draw(child)]
    if (!(child instanceof HTMLOptGroupElement)) return []
    const options = [...child.children].filter(option => option instanceof HTMLOptionElement)
    const heading = element('div', 'vc-select-optgroup', { role: 'presentation' }, child.label)
    return [heading, ...options.map(option => draw(option, child.disabled))]
  })
}
