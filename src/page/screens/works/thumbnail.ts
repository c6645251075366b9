import { html, type TemplateResult } from 'lit-html'
import { ifDefined } from 'lit-html/directives/if-defined.js'
import { drawn } from '../../kit/html.ts'
import type { Work } from '../../state/types.ts'

/** A list may hold hundreds of videos: the first picture of one is fetched when its row comes into sight. */
const seen = new IntersectionObserver(
  entries => {
    for (const { isIntersecting, target } of entries) {
      if (!isIntersecting) continue
      const video = target as HTMLVideoElement
      seen.unobserve(video)
      video.src = `${video.dataset.source}#t=0.1`
    }
  },
  { rootMargin: '200px' },
)

const whenSeen = drawn<HTMLVideoElement>(video => video.src || seen.observe(video))

const TRIES = 4

/** It is made when somebody first sees it: what a busy machine couldn't make then is asked for again, ever later. */
function again({ target }: Event): void {
  const picture = target as HTMLImageElement
  const tries = Number(picture.dataset.tries ?? 0) + 1
  picture.dataset.tries = `${tries}`
  if (tries < TRIES) setTimeout(() => picture.isConnected && picture.setAttribute('src', picture.src), 5000 * tries)
}

export const thumbnail = ({ poster, url }: Pick<Work, 'poster' | 'url'>): TemplateResult =>
  poster
    ? html`<img class="thumb" src=${poster} alt="" loading="lazy" @error=${again}>`
    : html`<video class="thumb" data-source=${ifDefined(url)} muted preload="metadata" tabindex="-1" aria-hidden="true" ${whenSeen}></video>`
