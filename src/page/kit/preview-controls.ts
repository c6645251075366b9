/*
 * Draws the sound, volume and full-screen controls of a video and keeps both sides in step.
 * `mount` first gives the video the remembered sound of its key, then binds in two directions:
 * presses and slider moves write to the video, and the events of the video and the document redraw
 * the controls. The container must already hold the three marked controls when `mount` is called,
 * otherwise nothing is bound. The function it returns removes the listeners, while the remembered
 * sound stays for the next video under the same key.
 */
import { html } from 'lit-html'
import { drawn } from './html.ts'
import { firstIcon, putIcon } from './icon-runtime.ts'
import { filled, fillTo } from './ui.ts'

/** How loud each kind of preview plays, as long as the page is open. It changes no video. */
interface Sound {
  volume: number
  muted: boolean
  lastAudible: number
}

/**
 * Videos mounted under one key share the same object. A change on one is written here at once, but
 * another takes it over only when it is mounted.
 */
const sounds = new Map<string, Sound>()
const mounts = new WeakMap<HTMLMediaElement, () => void>()

const mark = (attribute: string) => drawn(element => element.toggleAttribute(attribute, true))

function name(control: HTMLElement, text: string) {
  control.ariaLabel = text
  control.title = text
}

/** Sound, volume and full screen, for a `.player` bar. The options name attributes for the caller's own listeners. */
const markup = ({
  mute = 'data-preview-mute',
  volume = 'data-preview-volume',
  fullscreen = 'data-preview-fullscreen',
} = {}) => html`<span class="sound"><button type="button" class="plain icon-only" data-preview-sound aria-pressed="false"
    aria-label="关闭预览声音" title="关闭预览声音" ${mark(mute)} ${firstIcon('volume-2')}></button><span class="loudness"><input type="range"
    data-preview-loudness min="0" max="100" step="1" value="100" aria-label="预览音量" title="预览音量：100%（仅影响播放）"
    ${mark(volume)} ${filled()}></span></span><button type="button" class="plain icon-only" data-preview-expand
    aria-label="全屏预览" title="全屏预览" ${mark(fullscreen)} ${firstIcon('maximize')}></button>`

function setPlay(button: HTMLElement, paused: boolean) {
  button.classList.add('plain', 'icon-only')
  putIcon(button, paused ? 'play' : 'pause')
}

/** Binds the controls in a container to a video; the answer undoes it. */
function mount(
  container: HTMLElement,
  video: HTMLVideoElement,
  { key = 'preview', fullscreenTarget = video }: { key?: string; fullscreenTarget?: HTMLElement } = {},
): () => void {
  // A video has one binding at a time. Without this, a second mount would leave two click
  // listeners, and one press would mute and unmute again.
  mounts.get(video)?.()
  const mute = container.querySelector<HTMLButtonElement>('[data-preview-sound]')
  const loudness = container.querySelector<HTMLInputElement>('[data-preview-loudness]')
  const expand = container.querySelector<HTMLButtonElement>('[data-preview-expand]')
  if (!mute || !loudness || !expand) return () => {}

  // A first video that starts at volume 0 gets 1 as its last audible volume, so that unmuting has
  // something to go back to.
  const sound = sounds.get(key) ?? { volume: video.volume, muted: video.muted, lastAudible: video.volume || 1 }
  sounds.set(key, sound)
  video.volume = sound.volume
  video.muted = sound.muted

  const showSound = () => {
    const { volume, muted } = video
    // Volume 0 leaves `lastAudible` alone: going from 0.4 to 0 keeps 0.4 for the next unmuting.
    Object.assign(sound, { volume, muted, lastAudible: volume || sound.lastAudible })
    const quiet = muted || !volume
    const percent = Math.round(volume * 100)
    putIcon(mute, quiet ? 'volume-x' : 'volume-2')
    mute.ariaPressed = String(quiet)
    name(mute, quiet ? '开启预览声音' : '关闭预览声音')
    loudness.value = String(quiet ? 0 : percent)
    fillTo(loudness, quiet ? 0 : percent)
    loudness.title = `预览音量：${percent}%（仅影响播放）`
    loudness.ariaValueText = `${percent}%${quiet ? '，静音' : ''}`
  }
  const showScreen = () => {
    const full = document.fullscreenElement === fullscreenTarget
    putIcon(expand, full ? 'minimize' : 'maximize')
    name(expand, full ? '退出全屏' : '全屏预览')
  }
  const showPlayed = () => {
    // The duration is NaN until the metadata is there, which counts as 0 here and avoids a share
    // of NaN.
    const share = video.duration ? (video.currentTime / video.duration) * 100 : 0
    // The loudness slider is left out because its filled part stands for the volume, not for the
    // time played.
    for (const slider of container.querySelectorAll<HTMLInputElement>('[type="range"]'))
      if (slider !== loudness) fillTo(slider, share)
  }

  const bound = new AbortController()
  const { signal } = bound
  video.addEventListener('volumechange', showSound, { signal })
  for (const type of ['timeupdate', 'loadedmetadata']) video.addEventListener(type, showPlayed, { signal })
  document.addEventListener('fullscreenchange', showScreen, { signal })
  mute.addEventListener(
    'click',
    () => {
      const quiet = video.muted || !video.volume
      // A video can be quiet in two ways. Muted at 0.7 it keeps 0.7 and is only unmuted; at volume
      // 0 it first gets the last audible volume back, since unmuting alone would stay silent.
      if (quiet) video.volume ||= sound.lastAudible
      video.muted = !quiet
      showSound()
    },
    { signal },
  )
  loudness.addEventListener(
    'input',
    () => {
      // The slider counts from 0 to 100 and the video from 0 to 1: 35 becomes 0.35, and 0 also
      // mutes.
      video.volume = Math.min(1, Math.max(0, loudness.valueAsNumber / 100))
      video.muted = !video.volume
      showSound()
    },
    { signal },
  )
  expand.addEventListener(
    'click',
    () => {
      const change = document.fullscreenElement ? document.exitFullscreen() : fullscreenTarget.requestFullscreen()
      change.catch(() => {}) // the browser may refuse, and the picture stays as it is
    },
    { signal },
  )
  showSound()
  showScreen()
  showPlayed()

  const release = () => {
    bound.abort()
    // An old release may be called after a newer mount of the same video; it must not remove the
    // newer entry.
    if (mounts.get(video) === release) mounts.delete(video)
  }
  mounts.set(video, release)
  return release
}

export const kestoPreviewControls = Object.freeze({ markup, mount, setPlay })
