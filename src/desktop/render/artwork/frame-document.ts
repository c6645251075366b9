import { randomBytes } from 'node:crypto'
import { readFileSync } from 'node:fs'
import type { Artwork } from '../../../shared/video/generated-artwork.ts'
import { animationLibrary, posterFont } from '../composition/document.ts'
import { CHECKS } from './in-frame/checks.ts'
import { type FrameSettings, openFrame } from './in-frame/open-frame.ts'
import { posterFor } from './letters.ts'

/** Text for a script element: nothing in it can end that element, or hide its end. */
const inScript = (source: string): string => source.replace(/<(?=\/script|!--)/gi, '<\\')

const nothing = (kinds: string): string =>
  kinds
    .split(' ')
    .map(kind => `${kind} 'none'`)
    .join(';')

const PROGRESS = ['progress', '[role=progressbar]', '.reading-progress', '.story-progress', '.progress-bar']

/**
 * The page of an artwork's frame. Its script passes two policies at once: by the nonce no text becomes a script, and by
 * the other no script comes from elsewhere, whatever it is given. Its texts are of one face with the application's own large
 * ones, whatever its style says. Scenes that are `left` to the storyboard never show.
 */
export async function childHTML(
  { html, css, js }: Artwork,
  settings: FrameSettings,
  left: string[] = [],
): Promise<string> {
  const { width, height } = settings
  const nonce = randomBytes(16).toString('hex')
  const policy = `default-src 'none';script-src 'nonce-${nonce}';style-src 'unsafe-inline';img-src data:;font-src data:;${nothing('media-src connect-src frame-src object-src base-uri form-action')}`
  const size = `width:${width}px;height:${height}px;overflow:hidden`
  const scenes = left.map(id => `[id=${JSON.stringify(id)}]`)
  const hidden = [...PROGRESS, '[data-role=progress]', ...scenes].map(name => `#stage ${name}`).join()
  const script = `${CHECKS}{const __name=named=>named;(${openFrame})(${JSON.stringify(settings)},function(stage,W,H,tl){(function(){${js}
})()})}`
  return `<!doctype html><html><head><meta charset="utf-8"><meta http-equiv="Content-Security-Policy" content="${policy}">
<meta http-equiv="Content-Security-Policy" content="script-src 'unsafe-inline'"><style>
${posterFont.face(await posterFor(html + css + js))}
*{box-sizing:border-box}html,body{margin:0;${size};background:transparent}
#stage{position:relative;${size};word-break:keep-all;overflow-wrap:break-word;text-wrap:balance}
svg{overflow:visible}
${css}
#stage *{font-family:${posterFont.family}!important;font-weight:900!important}
${hidden}{display:none!important}</style><script nonce="${nonce}">${inScript(readFileSync(animationLibrary.file, 'utf8'))}</script></head>
<body><div id="stage">${html}</div><script nonce="${nonce}">${inScript(script)}</script></body></html>`
}
