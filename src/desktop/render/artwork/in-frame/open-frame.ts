import type { SceneWindow } from '../zones.ts'

// Runs in the frame of an artwork, before and around its script. Nothing here may trust what that script left behind.

interface Timeline {
  set(target: object, values: object, at: number): Timeline
  pause(): Timeline
  seek(time: number, quiet: boolean): Timeline
  getChildren(): unknown[]
  duration(): number
}

interface Library {
  timeline(options: { paused: true }): Timeline
  ticker: { sleep(): void }
}

export interface FrameSettings {
  token: string
  width: number
  height: number
  duration: number
  windows: SceneWindow[]
  round: { left: number; right: number; top: number; bottom: number } // where the presenter's window is, in fractions
  end: number // of the height: no text goes on below it
  images: Record<string, string> // data addresses by material
  lines: Record<string, string> // its texts, with the places where their lines may end
}

export function openFrame(
  { token, width, height, duration, windows, round, end, images, lines }: FrameSettings,
  draw: (stage: HTMLElement, width: number, height: number, timeline: Timeline) => void,
): void {
  const { gsap } = window as unknown as { gsap: Library }
  const stage = document.getElementById('stage') as HTMLElement
  const timeline = gsap.timeline({ paused: true })
  const page = parent
  let fault = ''
  const fail = (error: unknown) => {
    fault ||= (error as Error)?.message || String(error)
  }
  const answer = (more: object) => page.postMessage({ token, error: fault, ...more }, '*')

  function isolate(): void {
    let reaches = 'creatorHost' in window || 'require' in window || 'process' in window
    try {
      reaches ||= !!page.document
    } catch {} // as it should be
    if (reaches) throw new Error('专属画面没有与应用隔离')
    const refuse = () => {
      throw new Error('此画面能力不可用')
    }
    for (const name of [
      ...['fetch', 'XMLHttpRequest', 'WebSocket', 'Worker', 'SharedWorker', 'RTCPeerConnection'],
      ...['webkitRTCPeerConnection', 'WebTransport', 'Audio', 'AudioContext', 'webkitAudioContext', 'open'],
    ])
      try {
        Object.defineProperty(window, name, { value: refuse, writable: false, configurable: false })
      } catch {}
  }

  function markLines(): void {
    const marks = new Map(Object.entries(lines))
    const texts = document.createTreeWalker(stage, NodeFilter.SHOW_TEXT)
    while (texts.nextNode()) {
      const { currentNode: node } = texts
      const marked = marks.get(node.textContent!.trim())
      if (marked) node.textContent = marked
    }
  }

  const sceneOf = ({ id }: SceneWindow) => stage.querySelector<HTMLElement>(`#${CSS.escape(id)}`)

  function fitTexts(): void {
    const [x, y] = [round.left * width, round.top * height]
    const box = new DOMRect(x, y, round.right * width - x, round.bottom * height - y)
    const scenes = windows.filter(({ presenter }) => presenter === 'circle').map(sceneOf)
    const times = windows.flatMap(({ start, end }) =>
      Array.from({ length: Math.ceil(4 * (end - start)) }, (_, i) => start + (i + 0.5) / 4).filter(time => time < end),
    )
    const seek = (time: number) => timeline.seek(time, false)
    window.checks.fitTexts(stage, width, { floor: end * height, round: box, scenes, times, seek })
  }

  function prepare(): void {
    isolate()
    window.checks.artworkTypography(stage, width, true)
    markLines()
    draw(stage, width, height, timeline)
    markLines()
    if (!timeline.getChildren().length) throw new Error('时间轴为空')
    for (const shown of windows) {
      const scene = sceneOf(shown)
      if (!scene) continue
      scene.style.visibility = 'hidden' // until its time has come, whatever its own script does
      timeline.set(scene, { display: 'block', visibility: 'visible' }, shown.start)
      timeline.set(scene, { display: 'none', visibility: 'hidden' }, shown.end)
    }
    timeline.set({}, {}, duration).pause()
    fitTexts()
    gsap.ticker.sleep()
  }

  async function fill(): Promise<void> {
    for (const element of stage.querySelectorAll<HTMLElement>('img[data-asset],image[data-asset]')) {
      const image = images[element.dataset.asset!]
      if (!image) throw new Error('图片素材不可用')
      element.setAttribute(element.tagName === 'IMG' ? 'src' : 'href', image)
    }
    const decoded = Object.values(images).map(source => Object.assign(new Image(), { src: source }).decode())
    await Promise.all([...decoded, ...[...stage.querySelectorAll('img')].map(image => image.decode())])
    await document.fonts.ready
  }

  addEventListener('message', ({ source, data }) => {
    if (source !== page || data?.token !== token || data.type !== 'seek' || !Number.isFinite(data.time)) return
    const { sequence } = data
    try {
      timeline.pause().seek(Math.max(0.001, data.time), false) // at its very beginning it has made no step yet
      gsap.ticker.sleep()
    } catch (error) {
      fail(error)
    }
    requestAnimationFrame(() => answer({ type: 'painted', sequence, duration: timeline.duration() }))
  })
  document.fonts
    .load('900 1px Poster') // texts are measured
    .then(prepare)
    .catch(fail)
    .then(fill)
    .catch(fail)
    .then(() => answer({ type: 'ready' }))
}
