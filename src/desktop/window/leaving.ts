import type { Session } from '../browser/connection.ts'

/**
 * Lets a page go only when it agrees. The browser's own question is answered "stay" at once, because it shows it to
 * the user after a moment and because a page that is being closed may no longer wait for a save. Then the page is asked
 * again with an event of our own, in which it can take its time, and goes if it doesn't object.
 */
export class Leaving {
  readonly #page: Session
  readonly #close: () => void
  #goingTo = ''
  #agreed = false
  #asking?: Promise<boolean>

  constructor(page: Session, close: () => void) {
    this.#page = page
    this.#close = close
    const own = page.target.targetId
    page.on('Page.frameRequestedNavigation', ({ frameId, url }) => frameId === own && this.#heading(url))
    page.on('Page.frameStartedNavigating', ({ frameId, url }) => frameId === own && this.#heading(url))
    page.on('Page.frameStoppedLoading', ({ frameId }) => frameId === own && this.#heading(''))
    page.on('Page.javascriptDialogClosed', () => this.#heading(''))
    page.on('Page.javascriptDialogOpening', ({ type, url }) => type === 'beforeunload' && this.#answer(url))
    page.on('Page.loadEventFired', () => this.touch())
    this.touch()
  }

  /** The browser asks only where the user has touched the page; a script run from here counts as a touch. */
  touch(): void {
    this.#agreed = false
    this.#page.run(() => {}).catch(() => {})
  }

  close(): Promise<boolean> {
    return this.#leave(this.#close)
  }

  #heading(url: string): void {
    this.#goingTo = url
  }

  #answer(from: string): void {
    const goingTo = this.#goingTo
    this.#page.send('Page.handleJavaScriptDialog', { accept: this.#agreed })
    if (this.#agreed) return
    if (!goingTo) this.close()
    else if (new URL(goingTo).origin === new URL(from).origin) this.#leave(() => this.#page.send('Page.reload'))
  }

  #leave(go: () => void): Promise<boolean> {
    this.#asking ??= this.#page
      .run(mayLeave)
      .then(agreed => {
        this.#agreed = agreed
        if (agreed) go()
        return agreed
      })
      .finally(() => {
        this.#asking = undefined
      })
    return this.#asking
  }
}

function mayLeave(): boolean {
  const question = document.createEvent('BeforeUnloadEvent')
  question.initEvent('beforeunload', false, true)
  dispatchEvent(question)
  return !question.defaultPrevented && !question.returnValue
}
