import assert from 'node:assert/strict'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { looks } from '../../dev/look-samples.ts'
import { artworkLayer } from '../../src/desktop/render/artwork/layer.ts'
import { toHTML } from '../../src/desktop/render/composition/markup.ts'
import { composed } from '../../src/desktop/render/renderer/composed-frames.ts'
import { Drawing } from '../../src/desktop/render/renderer/drawing.ts'
import { openDocument, startHost } from '../../src/desktop/render/renderer/open-document.ts'
import { rowsOf } from '../../src/desktop/render/renderer/png.ts'
import { Studio } from '../../src/desktop/render/renderer/studio.ts'
import { whole } from '../../src/desktop/render/renderer/whole-frames.ts'
import { FPS, HEIGHT, sampleFolder, timing, WIDTH } from './sample.ts'

const SIDE = 12 // of the squares whose mean light is compared
const LINE = 255 / SIDE // what one line of pixels makes in a square: edges may lie on either side of it

/** The mean light of each square of a frame. */
function squares(luma: Uint8Array, pitch: number): number[] {
  const means: number[] = []
  for (let top = 0; top < HEIGHT; top += SIDE)
    for (let left = 0; left < WIDTH; left += SIDE) {
      let sum = 0
      for (let y = top; y < top + SIDE; y++) for (let x = left; x < left + SIDE; x++) sum += luma[y * pitch + x]!
      means.push(sum / SIDE ** 2)
    }
  return means
}

/** Makes a document's frames both ways: how far each pair is apart at its worst place. */
async function compare(dir: string): Promise<number[]> {
  const host = await startHost('software')
  const programs = new AbortController()
  try {
    const open = () => openDocument(host, { dir, fps: FPS, workers: 1 }, programs.signal)
    const [quick, plain] = [await open(), await open()]
    const openStudio = () => Studio.open(host, join(dir, 'index.html'), quick.play)
    const ours = (await composed(quick.play, quick.pages, quick.projector, openStudio)).frames[Symbol.asyncIterator]()
    const drawing = await Drawing.load()
    const differences: number[] = []
    for await (const png of (await whole(plain.play, plain.pages, plain.projector, openStudio)).frames) {
      const picture = drawing.fromRows(await rowsOf(Buffer.from(png)), [0, 0, WIDTH, HEIGHT])
      const luma = drawing.view(picture).slice()
      drawing.release(picture)
      const expected = squares(luma, picture.pitch)
      const found = squares((await ours.next()).value, WIDTH)
      differences.push(Math.max(...expected.map((mean, i) => Math.abs(mean - found[i]!))))
    }
    assert.equal((await ours.next()).done, true)
    return differences
  } finally {
    programs.abort()
    await host.end()
  }
}

const letters = (text: string) => [...text].map(letter => `<b>${letter}</b>`).join('')
const clip = (id: string, start: number, seconds: number, content: string) =>
  `<div id="${id}" class="clip ${id}" ${timing(start, seconds)}>${content}</div>`

test('frames put together from layers look like those that the browser draws whole', async t => {
  const folder = sampleFolder(t, {
    seconds: 3,
    css: `
.caption{position:absolute;left:0;top:86%;width:100%;text-align:center;font-size:18px;-webkit-text-stroke:3px #101820;paint-order:stroke fill;z-index:4}
.caption b{display:inline-block}.backdrop{position:absolute;inset:0;background:#345;z-index:1}
.panel{position:absolute;left:16px;top:30px;width:184px;height:110px;border-radius:14px;overflow:hidden;background:#e8dfcb;z-index:2}
.panel img,.panel video{position:absolute;width:100%;height:100%;object-fit:cover}.panel i{position:absolute;right:8px;top:8px;width:30px;height:30px;background:#c30}
.card{position:absolute;left:20px;top:160px;padding:10px;border-radius:6px;background:#fd0;color:#a30;font-size:24px;z-index:2}
.card svg{display:block;width:80px;height:24px;overflow:visible}.card path{fill:none;stroke:#06c;stroke-width:4;stroke-dasharray:1}`,
    body: [
      clip('caption', 0, 1.4, letters('先看字幕')),
      clip('backdrop', 0.6, 2, ''),
      clip(
        'panel',
        0.6,
        2,
        `<video class="asset" src="insert-0.mp4" muted data-media-start="0.5" ${timing(0.6, 1)}></video><img class="still" src="insert-1.png"><i></i>`,
      ),
      clip(
        'card',
        1,
        1.6,
        '<span id="count">0</span><svg viewBox="0 0 80 24"><path pathLength="1" d="M4 12H76"/></svg>',
      ),
    ].join(''),
    steps: `
tl.fromTo('.caption b',{opacity:0,y:8},{opacity:1,y:0,duration:.3,stagger:.1},0).to('.caption',{opacity:0,duration:.2},1.2)
.fromTo('.backdrop',{opacity:0},{opacity:1,duration:.3},.6).to('.backdrop',{opacity:0,duration:.2},2.4)
.fromTo('.panel',{opacity:0,scale:.9,clipPath:'inset(0% 100% 0% 0%)'},{opacity:1,scale:1,clipPath:'inset(0% 0% 0% 0%)',duration:.4},.6)
.fromTo('.still',{scale:1,opacity:0},{scale:1.2,opacity:1,duration:1},1.2).to('.panel',{opacity:0,duration:.3},2.3)
.fromTo('.card',{clipPath:'circle(0% at 50% 50%)'},{clipPath:'circle(150% at 50% 50%)',duration:.4},1)
.fromTo('.card path',{strokeDashoffset:1},{strokeDashoffset:0,duration:.5},1.2)
.to('.card',{boxShadow:'0 4px 12px rgba(0,0,0,.8)',duration:.4},1.8)
.to('#main-video',{left:130,top:280,width:70,height:70,borderRadius:'50%',duration:.5},.6).set('#main-video',{zIndex:3,objectFit:'cover'},.6)
.to('#main-video',{left:0,top:0,width:216,height:384,borderRadius:'0%',duration:.4},2.2).set('#main-video',{zIndex:1,objectFit:'contain'},2.6);
const n={v:0};tl.to(n,{v:99,duration:1,onUpdate(){document.getElementById('count').textContent=Math.round(n.v)}},1);`,
  })
  const differences = await compare(folder)
  assert.equal(differences.length, 75)
  const worst = Math.max(...differences)
  assert.ok(worst < LINE, `frame ${differences.indexOf(worst)} is ${worst} apart`)
})

test('artwork is painted for every frame of the video, and stays in its zones', async t => {
  const scene = {
    ...looks.find(({ name }) => name === 'scenes-circle-portrait')!.plan.scenes![0]!,
    items: [],
    itemStarts: [],
  }
  const picture = readFileSync(new URL('../../resources/style-demos/information-title.png', import.meta.url)).toString(
    'base64',
  )
  const layer = await artworkLayer({
    artwork: {
      version: 1,
      concept: '',
      html: '<div id="a"><p>水温</p><img data-asset="m"></div><div id="b"><p>慢慢倒</p><svg><path d="M0 90H216"/></svg></div>',
      css: `#a,#b{position:absolute;inset:0;opacity:0}#a{background:#e8dfcb}p{margin:20px;font-size:30px;color:#a30}
img{position:absolute;left:20px;top:90px;width:60px}path{stroke:#06c;stroke-width:200}`,
      js: `tl.to('#a',{opacity:1,duration:.2},.2).fromTo('#a p',{x:0},{x:90,duration:.8},.2)
tl.set('#b',{opacity:1},1).fromTo('#b p',{rotation:0,y:230},{rotation:20,duration:.6},1)`,
      assetIds: ['m'],
    },
    frame: { width: WIDTH, height: HEIGHT },
    images: { m: `data:image/png;base64,${picture}` },
    duration: 2,
    scenes: [
      { ...scene, id: 'a', start: 0.2, end: 1, presenter: 'circle' },
      { ...scene, id: 'b', start: 1, end: 1.6, presenter: 'full' },
    ],
  })
  const steps = layer.steps.map(({ target, to, at }) => `tl.set('${target}',${JSON.stringify(to)},${at});`)
  const folder = sampleFolder(t, {
    seconds: 2,
    body: toHTML(layer.elements),
    steps: steps.join(''),
    after: layer.script,
  })
  const differences = await compare(folder)
  assert.equal(differences.length, 50)
  const worst = Math.max(...differences)
  assert.ok(worst < LINE, `frame ${differences.indexOf(worst)} is ${worst} apart`)
})
