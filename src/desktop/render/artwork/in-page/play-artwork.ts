import type { SceneWindow } from '../zones.ts'

/** A frame of the composition, and the page that it gets once it is to be seen. */
export interface ArtworkFrame {
  id: string
  token: string
  source: string
  windows: SceneWindow[]
}

/** Runs in the composition's page: before a picture is taken, the frames that show have painted that moment. */
export function playArtwork(frames: ArtworkFrame[]): void {
  const [READY, PAINTED] = [20_000, 10_000] // milliseconds; a busy machine takes several seconds
  const LEAVES = 0.6 // seconds: what the next scene closes over is still there
  const main = window.__timelines!.main!

  const painters = frames.map(({ id, token, source, windows }) => {
    const frame = document.getElementById(id) as HTMLIFrameElement
    const waiting = new Map<unknown, (answer: { error: string; duration?: number }) => void>()
    let [asked, ready] = [0, undefined as Promise<unknown> | undefined]
    addEventListener('message', ({ source: from, data }) => {
      if (from !== frame.contentWindow || data?.token !== token) return
      const heard = data.type === 'ready' ? 'ready' : data.sequence
      waiting.get(heard)?.(data)
      waiting.delete(heard)
    })
    const heard = (name: unknown, limit: number, late: string) =>
      new Promise<{ duration?: number }>((resolve, reject) => {
        const timer = setTimeout(() => reject(new Error(late)), limit)
        waiting.set(name, answer => {
          clearTimeout(timer)
          if (answer.error) reject(new Error(answer.error))
          else resolve(answer)
        })
      })
    return async () => {
      const time = main.time()
      const shown = windows.findLast(({ start, end, held = end }) => start <= time && time < held)
      if (!shown) return 0
      ready ??= heard('ready', READY, '专属画面初始化超时')
      if (!frame.srcdoc) frame.srcdoc = source
      await ready
      const sequence = ++asked
      const painted = heard(sequence, PAINTED, '专属画面同步超时')
      const last = shown.end - (shown.held ? LEAVES : 0.01)
      frame.contentWindow!.postMessage({ type: 'seek', token, sequence, time: Math.min(time, last) }, '*')
      return (await painted).duration ?? 0
    }
  })
  window.__vocaretPaint = async () => {
    let duration = 0
    for (const paint of painters) duration = Math.max(duration, await paint())
    return { duration }
  }
}
