// A figure that looks where the user's hand is, and away while a password is typed. Its poses lie on one picture of
// eight columns and four rows: idle and blinking, unused, looking round, turning away.

const ROWS = { idle: 0, look: 2, turn: 3 }
const IDLE = { frames: [0, 1, 2, 3, 4, 5], times: [2400, 600, 100, 100, 100, 1600] }
const BLINK = { frames: [0, 2, 3, 4, 5], times: [80, 100, 130, 100, 100] }
const NEUTRAL = 2
const COVERED = 5
const NEAR = 34 // px
const REST = 1800 // ms after the pointer's last move

/** One of eight directions, clockwise from straight up; none for a point on the figure itself. */
export function direction(dx: number, dy: number): number | undefined {
  if (Math.hypot(dx, dy) < NEAR) return undefined
  return (Math.round(Math.atan2(dx, -dy) / (Math.PI / 4)) + 8) % 8
}

/** The poses between two of turning away, both included. */
export function turning(from: number, to: number): { frames: number[]; times: number[] } {
  const step = Math.sign(to - from)
  const frames = Array.from({ length: Math.abs(to - from) + 1 }, (_, index) => from + index * step)
  return { frames, times: frames.map((_, index) => (step < 0 ? 90 : index % 2 ? 110 : 100)) }
}

export interface Player {
  play(row: number, frames: number[], times: number[], done?: () => void): void
  stop(): void
}

/** Shows each pose for its time. `stop` also cancels what would follow. */
export function createPlayer(draw: (row: number, frame: number) => void): Player {
  let timer: ReturnType<typeof setTimeout> | undefined
  const stop = () => clearTimeout(timer)
  return {
    stop,
    play(row, frames, times, done) {
      stop()
      const show = (at: number) => {
        if (at === frames.length) return done?.()
        draw(row, frames[at]!)
        timer = setTimeout(() => show(at + 1), times[at])
      }
      show(0)
    },
  }
}

export interface MascotServices {
  email: HTMLElement
  password: HTMLElement
  sheet: string // the picture of its poses
}

/** Puts the figure into a panel beside a login form; answers how to take it away. */
export function mountMascot(panel: HTMLElement, { email, password, sheet }: MascotServices): () => void {
  const figure = document.createElement('button')
  Object.assign(figure, { type: 'button', className: 'mascot', ariaLabel: '银灰色兔子，点击眨眼回应' })
  figure.style.backgroundImage = `url("${sheet}")`
  panel.append(figure)
  const still = matchMedia('(prefers-reduced-motion: reduce)')
  const shown = { row: 0, frame: 0 }
  const draw = (row: number, frame: number) => {
    Object.assign(shown, { row, frame })
    figure.style.backgroundPosition = `${(frame / 7) * 100}% ${(row / 3) * 100}%`
  }
  const player = createPlayer(draw)
  let resting: ReturnType<typeof setTimeout> | undefined

  const idle = () => (still.matches ? draw(ROWS.idle, 0) : player.play(ROWS.idle, IDLE.frames, IDLE.times, idle))
  const lookAt = (x: number, y: number) => {
    const { left, top, width, height } = figure.getBoundingClientRect()
    const to = direction(x - left - width / 2, y - top - height * 0.42)
    player.stop()
    if (to === undefined) idle()
    else draw(ROWS.look, to)
  }
  const turn = (from: number, to: number, done?: () => void) => {
    const { frames, times } = turning(from, to)
    if (!still.matches) return player.play(ROWS.turn, frames, times, done)
    player.stop()
    draw(ROWS.turn, to)
    done?.()
  }
  /** Does what the focus asks for. */
  const settle = () => {
    const { activeElement: focused } = document
    const isTurned = shown.row === ROWS.turn
    clearTimeout(resting)
    if (focused === password) return turn(isTurned ? shown.frame : shown.row === ROWS.look ? 0 : NEUTRAL, COVERED)
    const follow = () => {
      if (focused !== email) return idle()
      const { left, top, width, height } = email.getBoundingClientRect()
      lookAt(left + width / 2, top + height / 2)
    }
    if (isTurned) turn(shown.frame, focused === email ? 0 : NEUTRAL, follow)
    else follow()
  }

  const ended = new AbortController()
  const listen = { signal: ended.signal }
  const isFree = () => ![email, password].includes(document.activeElement as HTMLElement) && !still.matches
  addEventListener(
    'pointermove',
    ({ clientX, clientY }) => {
      if (!isFree()) return
      clearTimeout(resting)
      lookAt(clientX, clientY)
      resting = setTimeout(idle, REST)
    },
    listen,
  )
  document.addEventListener('pointerleave', () => isFree() && idle(), listen)
  for (const type of ['focusin', 'focusout']) addEventListener(type, () => requestAnimationFrame(settle), listen)
  const wake = () => (document.hidden ? player.stop() : settle())
  document.addEventListener('visibilitychange', wake, listen)
  still.addEventListener('change', wake, listen)
  figure.addEventListener('click', () => player.play(ROWS.idle, BLINK.frames, BLINK.times, settle))
  idle()
  return () => {
    ended.abort()
    clearTimeout(resting)
    player.stop()
    figure.remove()
  }
}
