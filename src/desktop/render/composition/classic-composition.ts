import { fontFamily } from '../../../shared/video/subtitle-styles.ts'
import { CAPTION_CSS, captionBlock, displayCues } from './captions.ts'
import type { CompositionRequest } from './composition-plan.ts'
import { type Block, type Composition, type Step, silentVideo } from './document.ts'
import { element } from './markup.ts'

// The styles from before a look could be chosen element by element.

export function classicComposition({ plan, width, height, preset, musicVolume = 0 }: CompositionRequest): Composition {
  const blocks: Block[] = []
  const steps: Step[] = []
  const product = plan.style === 'product'

  if (preset)
    for (const [n, cue] of displayCues(plan).entries()) {
      blocks.push(captionBlock(cue, n, { width, height, preset }))
      steps.push({
        target: `#caption-content-${n}`,
        from: { opacity: 0, y: 5 },
        to: { opacity: 1, y: 0 },
        at: cue.start,
        duration: 0.12,
      })
    }

  if (plan.title && (product || plan.style === 'title')) {
    const end = Math.min(3, plan.duration)
    const content = [element('i', { class: 'opening-rule' }), element('strong', {}, plan.title)]
    blocks.push({ id: 'opening', kind: 'opening', track: 3, start: 0, end, content })
    steps.push(
      {
        target: '#opening',
        from: { opacity: 0, y: -14 },
        to: { opacity: 1, y: 0 },
        at: 0.05,
        duration: 0.35,
        ease: 'power4.out',
      },
      { target: '#opening', to: { opacity: 0 }, at: Math.max(0.4, end - 0.2), duration: 0.2 },
    )
  }

  if (plan.style === 'highlight')
    for (const [i, { start, end, keyword }] of plan.emphasis.entries()) {
      const content = [element('span', {}, '重点'), element('strong', {}, keyword)]
      blocks.push({ id: `emphasis-${i}`, kind: 'emphasis', track: 3, start, end, content })
      steps.push({
        target: `#emphasis-${i}`,
        from: { opacity: 0, x: 18, scale: 0.96 },
        to: { opacity: 1, x: 0, scale: 1 },
        at: start,
        duration: 0.25,
        ease: 'power4.out',
      })
    }

  for (const [i, { kind, layout, sourceStart, start, end }] of plan.inserts.entries()) {
    const image = kind === 'image'
    blocks.push({
      id: `insert-${i}`,
      kind: `insert ${layout}`,
      track: 2,
      start,
      end,
      tag: image ? 'img' : 'video',
      attributes: image ? { src: `insert-${i}.png` } : silentVideo(`insert-${i}.mp4`, sourceStart),
    })
    steps.push(
      { target: `#insert-${i}`, from: { opacity: 0 }, to: { opacity: 1 }, at: start, duration: 0.15 },
      { target: `#insert-${i}`, to: { opacity: 0 }, at: Math.max(start + 0.15, end - 0.15), duration: 0.15 },
    )
  }

  if (product)
    for (const [i, { cueIndex, layout, start, end }] of plan.inserts.entries()) {
      const content = cueIndex === undefined ? '' : plan.cues[cueIndex]?.text
      const target = `#product-label-${i}`
      blocks.push({ id: `product-label-${i}`, kind: 'product-label', track: 3, start, end, content })
      steps.push(
        { target, from: { opacity: 0, y: 12 }, to: { opacity: 1, y: 0 }, at: start, duration: 0.3 },
        { target, to: { opacity: 0 }, at: Math.max(start + 0.3, end - 0.15), duration: 0.15 },
      )
      if (layout === 'cover')
        steps.push(
          { target: '#main-video', to: cornerWindow(width, height), at: start },
          { target: '#main-video', to: { left: 0, top: 0, width, height, borderRadius: 0 }, at: end },
        )
    }

  return {
    width,
    height,
    duration: plan.duration,
    font: fontFamily(preset?.font ?? 'modern'),
    variables: { background: '#17201C', text: '#F2F5EF' },
    css: CSS + (product ? PRODUCT_CSS : ''),
    musicVolume,
    soundEffects: plan.soundEffects,
    blocks,
    steps,
  }
}

/** A small window in the shape of the frame, so that its round corners are those of the picture. */
const cornerWindow = (width: number, height: number) => ({
  left: 0.78 * width,
  top: 0.69 * height,
  width: 0.16 * width,
  height: 0.16 * height,
  borderRadius: 18,
})

const CSS = `${CAPTION_CSS}
.opening{position:absolute;left:7%;right:7%;top:7%;display:flex;align-items:center;gap:calc(2.5*var(--u));padding:calc(3.5*var(--u));background:#17201CD9;border-radius:calc(2.5*var(--u));z-index:3}
.opening-rule{flex:none;width:calc(.9*var(--u));height:calc(11.5*var(--u));background:#B6CBA4}
.opening strong{font-size:calc(5.8*var(--u));line-height:1.45;font-weight:600;text-wrap:balance}
.emphasis{position:absolute;left:7%;top:12%;max-width:86%;display:flex;flex-direction:column;gap:calc(1.5*var(--u));padding:calc(2.5*var(--u)) calc(3.5*var(--u));background:#232F28F0;border-radius:calc(2.5*var(--u));color:#B6CBA4;z-index:3}
.emphasis span{font-size:calc(2.8*var(--u))}
.emphasis strong{font-size:calc(6.5*var(--u));line-height:1.4;font-weight:600}
.insert{position:absolute;object-fit:cover;z-index:2}
.cover{left:0;top:0;width:100%;height:100%}
.pip{right:6%;bottom:24%;width:43%;height:25%;border-radius:calc(2.5*var(--u))}
.product-label{position:absolute;left:7%;right:7%;top:9%;font-size:calc(4.4*var(--u));line-height:1.5;-webkit-text-stroke:.14em #17201C;paint-order:stroke fill;z-index:3}`

const PRODUCT_CSS = `
.cover{left:5%;top:24%;width:90%;height:43%;object-fit:contain;background:#fff;border-radius:calc(2.5*var(--u))}
#main-video{z-index:3}
:is(.pip,.product-label){z-index:4}`
