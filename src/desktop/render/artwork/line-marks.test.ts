import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Artwork } from '../../../shared/video/generated-artwork.ts'
import { TURN } from '../../../shared/video/line-breaks.ts'
import type { StoryboardScene } from '../../../shared/video/render-plan.ts'
import { linesOf } from './line-marks.ts'

test('the texts of a drawing break where the storyboard lets them, else between words', () => {
  const scene = { heading: `重复${TURN}上一步`, items: [`外卖：${TURN}一百四十元`] } as StoryboardScene
  const html = '<p>重复上一步</p><p>含佛香阁和苏州街</p>'
  const lines = linesOf({ html, js: `p.textContent = '一百四十元'; // constructor` } as Artwork, [scene])
  assert.deepEqual(
    Object.values(lines).map(text => text.replaceAll(TURN, '|')),
    ['重复|上一步', '含佛香阁|和苏州街', '一百四十元'],
  )
})
