/**
 * Starts a sheen by adding a class when the pointer or visible focus enters a matching control,
 * and removes it when the animation ends. The root element also carries a class while the page is
 * hidden.
 */
const SHEEN = '.kx-ai-action, #header-credits, .login .brand'

/** A light band runs once over a control that starts paid work when the pointer or the keyboard arrives there. */
export function startMotion() {
  const sweep = (target: EventTarget | null, from: EventTarget | null) => {
    const control = target instanceof Element ? target.closest<HTMLElement>(SHEEN) : null
    // The pointer moving between children of one control also fires pointerover; that is no
    // arrival.
    if (!control || (from instanceof Node && control.contains(from))) return
    const still = control.matches(':disabled, [aria-disabled="true"], [aria-busy="true"]') || document.hidden
    const passing = Number(getComputedStyle(control, '::after').opacity) > 0
    if (!still && !passing) control.classList.add('kx-sweep-now')
  }
  document.addEventListener('pointerover', event => sweep(event.target, event.relatedTarget))
  document.addEventListener('focusin', event => {
    if ((event.target as Element).matches(':focus-visible')) sweep(event.target, null)
  })
  document.addEventListener('animationend', event => {
    // While the class stays on, adding it again would not restart the animation.
    if (event.animationName === 'kx-ai-action-sheen') (event.target as Element).classList.remove('kx-sweep-now')
  })

  const pause = () => document.documentElement.classList.toggle('kesto-page-hidden', document.hidden)
  document.addEventListener('visibilitychange', pause)
  // A page that opens in the background gets no event for it.
  pause()
}
