const LOOK = `position: fixed; z-index: 2147483647; top: 16px; left: 50%; transform: translateX(-50%); max-width: 560px;
  padding: 12px 18px; border-radius: 8px; background: #1d2129; color: #fff; font: 15px/1.6 sans-serif`
const STAYS = 20_000

/** Tells the user something where they look. Neither the platform's scripts nor ours find it among the page's own words. */
export function explain({ text }: { text: string }): void {
  const place = document.createElement('div')
  const box = document.createElement('p')
  box.style.cssText = LOOK
  box.textContent = text
  place.attachShadow({ mode: 'closed' }).append(box)
  document.documentElement.append(place)
  setTimeout(() => place.remove(), STAYS)
}
