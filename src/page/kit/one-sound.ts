/** Whatever begins to be heard silences the rest of the page. */
export function startOneSound() {
  const alone = ({ target }: Event) => {
    if (!(target instanceof HTMLMediaElement) || target.paused || target.muted) return
    for (const other of document.querySelectorAll<HTMLMediaElement>('audio, video'))
      if (other !== target && !other.paused) other.pause()
  }
  for (const type of ['play', 'volumechange']) document.addEventListener(type, alone, true)
}
