import { render } from '../../../frame/render.ts'
import { creator, isShown } from '../state.ts'

// Listens to a narration before a video is made from it: one at a time, and only while its creation is shown.

let audio: HTMLAudioElement | undefined
let owner = ''

/** Stops what is heard; with an id only that creation's. */
export function stopAudition(of = owner): void {
  if (of !== owner) return
  audio?.pause()
  audio?.remove()
  audio = undefined
  const session = creator.sessions.get(owner)
  if (session) session.playing = false
  owner = ''
}

const open = () => creator.sessions.get(creator.creationId)!

export async function listen(): Promise<void> {
  const session = open()
  if (session.playing) {
    stopAudition()
    return render()
  }
  if (!session.voiceURL) return
  stopAudition()
  const player = new Audio(session.voiceURL)
  audio = player
  owner = creator.creationId
  const mine = owner
  player.volume = session.audioVolume / 100
  player.muted = session.audioMuted
  player.currentTime = session.voicePosition
  document.body.append(player) // where the page's other sounds know of it
  const show = () => isShown(mine) && render()
  player.ontimeupdate = () => {
    if (player !== audio) return
    session.voicePosition = player.currentTime
    show()
  }
  player.onpause = () => {
    if (player !== audio || player.ended) return
    stopAudition(mine) // something else is heard now
    show()
  }
  player.onended = () => {
    stopAudition(mine)
    session.voicePosition = 0
    show()
  }
  try {
    await player.play()
    if (player === audio) session.playing = true
  } catch {
    if (player !== audio) return // stopped before it began
    stopAudition()
    Object.assign(session, { error: '播放失败，请重试', errorTarget: 'voice' })
  }
  show()
}

/** Goes to a part of the narration, given in percent. */
export function seekAudition(percent: number): void {
  const session = open()
  if (!(session.voiceDuration > 0)) return
  session.voicePosition = (Math.min(100, Math.max(0, percent)) / 100) * session.voiceDuration
  if (audio && owner === creator.creationId) audio.currentTime = session.voicePosition
  render()
}

export function setAuditionVolume(volume: number): void {
  setSound({ audioVolume: volume, audioMuted: volume === 0 })
}

export function muteAudition(): void {
  const { audioMuted, audioVolume } = open()
  setSound({ audioMuted: !audioMuted, audioVolume: audioVolume || 100 })
}

function setSound(sound: { audioVolume?: number; audioMuted: boolean }) {
  const session = Object.assign(open(), sound)
  if (audio && owner === creator.creationId) {
    audio.volume = session.audioVolume / 100
    audio.muted = session.audioMuted
  }
  render()
}
