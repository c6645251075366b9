/*
 * Sets a button with a swatch and a hex text beside a colour input and opens a popup picker from
 * it. The input stays the owner of the value: the picker works on its own copy, which only the
 * confirm button or Enter writes back, through `commit`. While the picker is open, pointer, keys
 * and typed text all change the same few variables and then redraw the panel from them.
 * `syncColor` brings the button in line with the input again.
 */
import { render as draw, html, type TemplateResult } from 'lit-html'
import { colorPoint, commit, type Hsv, hexToHsv, hsvToHex, normalize } from './color-values.ts'
import { drawn } from './html.ts'
import { openedPopup, openPopup, placeBeside } from './popup.ts'
import { fieldName } from './select.ts'

/** `color(html`<input type="color" value="#ffffff">`)`: the input keeps value and events, a button shows them. */
export const color = (input: TemplateResult | HTMLInputElement) => html`${input}<button type="button"
  class="kx-color-trigger" aria-haspopup="dialog" aria-expanded="false" @click=${press}
  ${drawn(syncColor)}><span class="kx-color-swatch" aria-hidden="true"></span><span></span></button>`

/**
 * Relies on the markup of `color`: the input must stand directly before the button, with no
 * element between them.
 */
const inputOf = (trigger: Element) => trigger.previousElementSibling as HTMLInputElement

/**
 * Falls back to white when the input holds no valid colour, so callers get a `#rrggbb` that
 * `hexToHsv` can take apart.
 */
const colorOf = (input: HTMLInputElement) => normalize(input.value) ?? '#ffffff'

export function syncColor(trigger: HTMLElement) {
  const input = inputOf(trigger)
  // Counts on the two spans of the button in this order: swatch, then text.
  const [swatch, text] = trigger.children as unknown as [HTMLElement, HTMLElement]
  trigger.ariaLabel = fieldName(input)
  ;(trigger as HTMLButtonElement).disabled = input.disabled
  swatch.style.background = colorOf(input)
  text.textContent = colorOf(input).toUpperCase()
  // `commit` refuses a disabled input, so a picker left open for one could no longer apply its
  // colour.
  if (input.disabled && openedPopup()?.anchor === trigger) openedPopup()!.close()
}

/**
 * The same button opens and closes: a press while its own picker is open only closes that one.
 */
function press(event: Event) {
  const trigger = event.currentTarget as HTMLButtonElement
  if (openedPopup()?.anchor === trigger) openedPopup()!.close()
  else openPicker(trigger)
}

/** What must not change behind an open picker: a field may have come to mean something else. */
const surroundings = (input: HTMLInputElement) =>
  JSON.stringify([
    input.value,
    document.querySelector<HTMLSelectElement>('#project')?.value,
    document.querySelector('#header-account')?.textContent,
  ])

/**
 * Up is positive because brightness grows upwards in the square. The strip adds both numbers, so
 * Up and Right each raise the hue.
 */
const STEPS: Record<string, [x: number, y: number]> = {
  ArrowLeft: [-1, 0],
  ArrowRight: [1, 0],
  ArrowUp: [0, 1],
  ArrowDown: [0, -1],
}

const between = (value: number, most: number) => Math.min(most, Math.max(0, value))

/**
 * Gives each panel an id of its own, which `aria-controls` on the button points to.
 */
let pickers = 0

function openPicker(trigger: HTMLButtonElement) {
  const input = inputOf(trigger)
  const before = surroundings(input)
  // Stays as it was at opening, for the comparison with the current colour; `chosen` and `typed`
  // move on.
  const original = colorOf(input)
  let chosen = original
  let typed = original.toUpperCase()
  let error = ''
  // Not taken back from the chosen colour: grey and black have no hue, and the strip must stay where it is.
  let hsv = hexToHsv(original)!

  // Takes only the parts that changed and keeps the rest of `hsv`: the strip passes a hue, the
  // square saturation and brightness. The hex text is overwritten and an earlier error goes.
  const pick = (next: Partial<Hsv>) => {
    hsv = { ...hsv, ...next }
    chosen = hsvToHex(hsv.h, hsv.s, hsv.v)
    typed = chosen.toUpperCase()
    error = ''
    drawPanel()
  }
  // Unfinished text stays in the field as typed, and the colour waits until the text is valid. A
  // grey has saturation 0 and no hue, so the old one is kept: with the strip at 200, pasting
  // #808080 leaves it at 200.
  const type = (text: string) => {
    typed = text
    error = ''
    const color = normalize(text)
    if (color) {
      const { h, s, v } = hexToHsv(color)!
      chosen = color
      hsv = { h: s ? h : hsv.h, s, v }
    }
    drawPanel()
  }
  // The order of the checks matters: an input that has left the page just closes the picker, and a
  // changed page is reported before a wrong text. After an error the panel stays open, and the
  // field gets the focus only if its text is invalid.
  const apply = () => {
    if (!input.isConnected) return popup.close()
    if (surroundings(input) !== before) error = '页面内容已更新，请关闭后重新选择颜色'
    else if (!normalize(typed)) error = '请输入有效颜色，例如 #FFFFFF'
    else if (commit(input, typed)) {
      // `commit` sends no events when the colour is the one the input already has, so the button
      // is updated here directly.
      syncColor(trigger)
      return popup.close(true)
    }
    drawPanel()
    if (!normalize(typed)) hexField().focus()
  }
  const applyByKey = (event: KeyboardEvent) => {
    if (event.key !== 'Enter') return
    event.preventDefault()
    apply()
  }

  const square = {
    point: (event: PointerEvent, box: DOMRect) => pick(colorPoint(event.clientX, event.clientY, box)),
    key: (event: KeyboardEvent) => {
      const step = STEPS[event.key]
      // One hundredth for a press, a tenth with Shift. The result is held between 0 and 1: from
      // 0.95, Shift and Right give 1, not 1.05.
      const by = event.shiftKey ? 0.1 : 0.01
      if (step) pick({ s: between(hsv.s + step[0] * by, 1), v: between(hsv.v + step[1] * by, 1) })
      else if (event.key === 'Home' || event.key === 'End') pick({ s: event.key === 'End' ? 1 : 0 })
      else return
      event.preventDefault()
    },
  }
  // The hue ends at 359 because 360 would be the same red as 0. Halfway along the strip gives 0.5
  // * 359 = 179.5; a width of 0 is counted as 1, so there is no division by zero.
  const strip = {
    point: (event: PointerEvent, box: DOMRect) =>
      pick({ h: between((event.clientX - box.left) / Math.max(1, box.width), 1) * 359 }),
    key: (event: KeyboardEvent) => {
      const step = STEPS[event.key]
      if (step) pick({ h: between(hsv.h + (step[0] + step[1]) * (event.shiftKey ? 10 : 1), 359) })
      else if (event.key === 'Home' || event.key === 'End') pick({ h: event.key === 'End' ? 359 : 0 })
      else return
      event.preventDefault()
    },
  }
  // Shared by square and strip. Capturing the pointer keeps its moves coming when it leaves the
  // element, and having the capture is also the sign that a drag is under way, so plain hovering
  // changes nothing.
  const drag = (part: typeof square) => ({
    pointerdown: (event: PointerEvent) => {
      // The main button is 0; presses of other buttons are left alone.
      if (event.button) return
      const element = event.currentTarget as HTMLElement
      event.preventDefault()
      element.setPointerCapture(event.pointerId)
      // Focused by hand, so that the arrow keys can go on from where the pointer set the mark.
      element.focus()
      part.point(event, element.getBoundingClientRect())
    },
    pointermove: (event: PointerEvent) => {
      const element = event.currentTarget as HTMLElement
      if (element.hasPointerCapture(event.pointerId)) part.point(event, element.getBoundingClientRect())
    },
  })
  const [inSquare, onStrip] = [drag(square), drag(strip)]

  const panel = document.createElement('div')
  panel.id = `kx-color-picker-${++pickers}`
  panel.className = 'select-menu color-panel'
  panel.role = 'dialog'
  panel.ariaLabel = trigger.ariaLabel
  trigger.setAttribute('aria-controls', panel.id)

  // lit-html updates the same elements in place, so the focus and a running drag outlast a redraw.
  const drawPanel = () => {
    const [s, v, h] = [Math.round(hsv.s * 100), Math.round(hsv.v * 100), Math.round(hsv.h)]
    const hue = hsvToHex(hsv.h, 1, 1)
    draw(
      html`
        <h3>选择颜色</h3>
        <div class="color-square" role="slider" tabindex="0" aria-label="饱和度与明度，左右调整饱和度，上下调整明度"
          aria-valuemin="0" aria-valuemax="100" aria-valuenow=${s} aria-valuetext="饱和度 ${s}%，明度 ${v}%" style="--hue: ${hue}"
          @pointerdown=${inSquare.pointerdown} @pointermove=${inSquare.pointermove} @keydown=${square.key}>
          <span class="color-mark" style="left: ${hsv.s * 100}%; top: ${(1 - hsv.v) * 100}%; background: ${chosen}"></span>
        </div>
        <div class="color-strip" role="slider" tabindex="0" aria-label="色相" aria-valuemin="0" aria-valuemax="359" aria-valuenow=${h}
          @pointerdown=${onStrip.pointerdown} @pointermove=${onStrip.pointermove} @keydown=${strip.key}>
          <span class="color-mark" style="left: ${(hsv.h / 359) * 100}%; top: 50%; background: ${hue}"></span>
        </div>
        <div class="color-compare">
          <span title="原颜色" style="background: ${original}"></span><span title="当前颜色" style="background: ${chosen}"></span>
        </div>
        <label class="field"><span>HEX</span><input maxlength="7" spellcheck="false" autocapitalize="off" aria-label="HEX颜色值"
          placeholder="#FFFFFF" .value=${typed} aria-invalid=${!!error && !normalize(typed)}
          @input=${(event: Event) => type((event.target as HTMLInputElement).value)}
          @keydown=${applyByKey}></label>
        <p class="error" role="alert">${error}</p>
        <div class="line"><div class="end"><button type="button" class="plain" @click=${() => popup.close(true)}>取消</button><button type="button" class="primary" @click=${apply}>确定</button></div></div>
      `,
      panel,
    )
  }
  const hexField = () => panel.querySelector('input')!

  // Drawn before the popup opens, so that there is content to place. The handlers read `popup`
  // only when they run, by which time it is assigned.
  drawPanel()
  const popup = openPopup(trigger, panel, {
    place: (anchor, size, window) => placeBeside(anchor, size, window, { gap: 6, edge: 8, room: 12 }),
  })
  hexField().focus({ preventScroll: true })
  // With the text selected, typing replaces the old colour at once.
  hexField().select()

  // Tab goes round inside the panel.
  panel.addEventListener('keydown', event => {
    const stops = panel.querySelectorAll<HTMLElement>('[tabindex="0"], input, button')
    const [from, to] = event.shiftKey ? [stops[0], [...stops].at(-1)] : [[...stops].at(-1), stops[0]]
    // Only the two ends are handled, last to first and with Shift first to last; in between the
    // browser moves the focus itself.
    if (event.key !== 'Tab' || document.activeElement !== from) return
    event.preventDefault()
    to!.focus()
  })
}
