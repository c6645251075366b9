// Runs beside the main page's own scripts, in a world of its own: keeps the browser's habits away from the window
// and tells the host what happens to it. The text of this function is sent to the page: it can use nothing outside.

/** Name of the script's world and of the function there that reaches the host. */
export const WORLD = 'shell'
export const NOTICE = 'notice'

declare const notice: (what: string) => void

export function pageManners(): void {
  if (window !== top) return

  // The host asks the page itself whether it may close, with an event of its own and time to save.
  addEventListener(
    'beforeunload',
    event => {
      if (!event.isTrusted) return
      event.preventDefault()
      event.stopImmediatePropagation()
    },
    true,
  )

  const tell = () => notice('window')
  addEventListener('resize', tell)
  document.addEventListener('visibilitychange', tell)

  // A file dropped beside its field would open in the window's place.
  const takes = (event: DragEvent) => {
    const fields = event.dataTransfer?.types.includes('Files')
      ? 'input[type=file]'
      : 'input, textarea, [contenteditable]'
    return event.defaultPrevented || (event.target instanceof Element && !!event.target.closest(fields))
  }
  for (const type of ['dragover', 'drop'] as const)
    addEventListener(type, event => {
      if (takes(event)) return
      event.preventDefault()
      if (event.dataTransfer) event.dataTransfer.dropEffect = 'none'
    })

  const browserKeys = ['n', 't', 'w', 'r', 'u', 'h', 'j', 'o', 'p', 's']
  addEventListener('keydown', event => {
    const isMac = navigator.platform.startsWith('Mac')
    const command = isMac ? event.metaKey : event.ctrlKey // there the other one moves the caret
    const key = event.key.toLowerCase()
    if (isMac && key === 'h') return // hides the application
    const paintsAll = key === 'a' && !(event.target as Element).matches(':read-write') // there is no text to select
    if (event.key === 'F5' || (command && (paintsAll || browserKeys.includes(key)))) event.preventDefault()
  })

  for (const type of ['click', 'auxclick'] as const)
    addEventListener(type, event => {
      const opensWindow = event.button || event.ctrlKey || event.metaKey || event.shiftKey
      if (opensWindow && event.composedPath().some(node => node instanceof HTMLAnchorElement)) event.preventDefault()
    })
}
