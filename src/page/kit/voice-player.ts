/*
 * Draws small players for voices and sounds and runs them through listeners on the document, so
 * players drawn later need no binding of their own. The parts of one player find each other by
 * data attributes under their common `data-voice-player` element. A click or a seek acts on the
 * audio element, whose events then lead to `sync`, which writes button, slider and time from the
 * audio's own state. `startVoicePlayers` is to be called once: a second call would add a second
 * set of listeners, and each click would toggle twice.
 */
import { html, nothing } from 'lit-html'
import { clock } from './format.ts'
import { firstIcon, putIcon } from './icon-runtime.ts'
import { status } from './notice.ts'
import { fillTo } from './ui.ts'

interface Sound {
  id: string
  name: string
  url?: string
  /** From 0 to 1. */
  volume?: number
}

const playButton = ({ name, url }: Sound) =>
  html`<button type="button" class="plain icon-only" data-voice-play data-voice-name=${name} aria-label="播放${name}"
    aria-pressed="false" ?disabled=${!url} ${firstIcon('play')}></button>`
const seekBar = ({ name }: Sound) =>
  html`<input type="range" data-voice-seek min="0" max="1000" value="0" disabled aria-label="${name}试听进度">`
const time = html`<time data-voice-time>0:00</time>`
/**
 * Volume has no HTML attribute, so it is set as a property; without a url the `src` attribute is
 * left out.
 */
const audio = ({ id, url, volume = 1 }: Sound, preload: 'none' | 'metadata') =>
  html`<audio data-voice-preview=${id} src=${url || nothing} preload=${preload} .volume=${volume}></audio>`

/** Play, seek and time of a voice or a sound, in one line. */
export const voicePlayer = (sound: Sound) =>
  html`<div class="player" data-voice-player>${playButton(sound)}${seekBar(sound)}${time}${audio(sound, 'metadata')}</div>`

interface SoundRow extends Sound {
  /** Below its name. */
  about?: string
  /** At the right: how it stands, and what can be done with it. */
  end?: unknown
}

/** The same as a row of a `.sounds` list. Nothing is fetched before it is played. */
export const soundRow = ({ about, end, ...sound }: SoundRow) =>
  html`<li data-voice-player>${playButton(sound)}<span><b title=${sound.name}>${sound.name}</b>${
    about ? html`<small>${about}</small>` : nothing
  }</span>${time}${seekBar(sound)}${end ?? nothing}${audio(sound, 'none')}</li>`

const partsOf = (element: Element) => {
  const player = element.closest('[data-voice-player]')
  return {
    audio: player?.querySelector<HTMLAudioElement>('[data-voice-preview]'),
    play: player?.querySelector<HTMLButtonElement>('[data-voice-play]'),
    seek: player?.querySelector<HTMLInputElement>('[data-voice-seek]'),
    time: player?.querySelector<HTMLElement>('[data-voice-time]'),
  }
}

/**
 * Until the metadata is there the duration is NaN, and for an endless stream it is Infinity. Both
 * become 0, which stands for an unknown length and keeps the slider disabled.
 */
const lengthOf = ({ duration }: HTMLMediaElement) => (Number.isFinite(duration) && duration > 0 ? duration : 0)

const isPlaying = (audio: HTMLMediaElement) => !audio.paused && !audio.ended

/** Shows on a player what its audio element does. */
function sync(audio: HTMLAudioElement) {
  const { play, seek, time } = partsOf(audio)
  if (!play || !seek || !time) return
  const length = lengthOf(audio)
  // The slider counts thousandths: 3 s of 12 s gives 250, which `fillTo` gets as 25. A length of 0
  // gives 0 without dividing by it.
  const position = length && Math.min(1000, Math.round((audio.currentTime / length) * 1000))
  const playing = isPlaying(audio)
  putIcon(play, playing ? 'pause' : 'play')
  play.ariaLabel = `${playing ? '暂停' : '播放'}${play.dataset.voiceName}`
  play.ariaPressed = String(playing)
  seek.disabled = !length
  seek.value = String(position)
  fillTo(seek, position / 10)
  seek.ariaValueText = time.title = `${clock(audio.currentTime)} / ${clock(length)}`
  time.textContent = clock(audio.currentTime)
}

async function toggle(play: HTMLButtonElement, audio: HTMLAudioElement) {
  if (isPlaying(audio)) return audio.pause()
  // Stays disabled until `play()` settles, so the click listener turns away a second press while
  // the sound is still loading.
  play.disabled = true
  play.ariaBusy = 'true'
  try {
    // A failed element keeps its error; loading it anew lets the next press try the source again.
    if (audio.error) audio.load()
    if (audio.ended) audio.currentTime = 0
    await audio.play()
  } catch (error) {
    const isOvertaken = (error as Error).name === 'AbortError' // another one is heard
    if (!isOvertaken) status('试听暂不可用，请点击播放重试')
  }
  play.disabled = false
  play.removeAttribute('aria-busy')
  sync(audio)
}

const EVENTS = ['loadedmetadata', 'durationchange', 'timeupdate', 'play', 'pause', 'ended', 'emptied', 'error']

export function startVoicePlayers() {
  document.addEventListener('click', event => {
    const play = (event.target as Element).closest<HTMLButtonElement>('[data-voice-play]')
    const audio = play && partsOf(play).audio
    if (!audio || play.disabled) return
    event.preventDefault()
    toggle(play, audio)
  })
  document.addEventListener('input', ({ target }) => {
    if (!(target instanceof HTMLInputElement) || !target.matches('[data-voice-seek]')) return
    const { audio } = partsOf(target)
    if (!audio || !lengthOf(audio)) return
    // A slider at 250 moves a sound of 12 s to 3 s.
    audio.currentTime = (lengthOf(audio) * Math.min(1000, Math.max(0, target.valueAsNumber))) / 1000
    sync(audio)
  })
  const show = ({ target }: Event) =>
    target instanceof HTMLAudioElement && target.matches('[data-voice-preview]') && sync(target)
  // Media events don't bubble, so the document hears them only in the capture phase, hence the
  // `true`.
  for (const type of EVENTS) document.addEventListener(type, show, true)
}

export const kestoVoicePlayer = Object.freeze({ sync, clock })
