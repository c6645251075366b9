import type { VisualTheme } from '../../../shared/video/color-themes.ts'
import { callOf } from '../../browser/connection.ts'

// The small player that turns a composition document into something to look at: it seeks the one timeline.

export interface PlayerOptions {
  width: number
  height: number
  duration: number
  theme: Pick<VisualTheme, 'background' | 'panel' | 'text'>
  autoplay: boolean
  muted: boolean
  loop: boolean
}

export function playerHTML({ theme, ...options }: PlayerOptions): string {
  const { background, panel, text } = theme
  return (
    `<style>html,body{width:100%;height:100%;margin:0;overflow:hidden;background:${background}}` +
    '#root{position:absolute;left:0;top:0;transform-origin:0 0}' +
    '#preview-play{position:fixed;left:50%;bottom:12px;transform:translateX(-50%);z-index:2147483647;border:0;' +
    `border-radius:8px;padding:10px 20px;background:${panel};color:${text};font:14px sans-serif;cursor:pointer` +
    `${options.autoplay ? ';display:none' : ''}}</style>` +
    '<button id="preview-play" type="button">播放试看</button>' +
    `<script>${callOf(play, options)}</script>`
  )
}

/** Runs in the page. */
function play({ width, height, duration, autoplay, muted, loop }: Omit<PlayerOptions, 'theme'>): void {
  const root = document.getElementById('root') as HTMLElement
  const button = document.getElementById('preview-play') as HTMLButtonElement
  const timeline = window.__timelines!.main!
  const clips = [...document.querySelectorAll<HTMLElement>('.clip[data-start]')]
  const players = [...document.querySelectorAll<HTMLMediaElement>('video,audio')]
  let playing = autoplay
  let time = 0
  let last = performance.now()

  const windowOf = ({ dataset }: HTMLElement) => {
    const start = Number(dataset.start ?? 0)
    return { start, shown: time >= start && time < start + Number(dataset.duration ?? duration) }
  }
  const fit = () => {
    const scale = Math.min(innerWidth / width, innerHeight / height)
    const [x, y] = [(innerWidth - width * scale) / 2, (innerHeight - height * scale) / 2]
    root.style.transform = `translate(${x}px,${y}px) scale(${scale})`
  }
  const paint = () => {
    timeline.seek(time)
    for (const clip of clips) clip.style.visibility = windowOf(clip).shown ? 'visible' : 'hidden'
    for (const player of players) {
      const { start, shown } = windowOf(player)
      const at = Math.max(0, time - start + Number(player.dataset.mediaStart ?? 0))
      player.volume = Number(player.dataset.volume ?? 1)
      player.muted = muted
      if (shown && Math.abs(player.currentTime - at) > 0.3) player.currentTime = at
      if (shown && playing && player.paused) player.play().catch(() => {})
      else if (!(shown && playing) && !player.paused) player.pause()
    }
  }
  const tick = (now: number) => {
    if (playing) {
      time += (now - last) / 1000
      if (time >= duration) {
        time = 0
        playing = loop
        button.textContent = '重新试看'
      }
      paint()
    }
    last = now
    requestAnimationFrame(tick)
  }
  button.onclick = () => {
    playing = !playing
    button.textContent = playing ? '暂停' : '播放试看'
    paint()
  }
  document.addEventListener('visibilitychange', () => {
    last = performance.now() // nothing has passed while nobody saw it
    if (document.hidden) for (const player of players) player.pause()
  })
  addEventListener('resize', fit)
  fit()
  paint()
  requestAnimationFrame(tick)
}
