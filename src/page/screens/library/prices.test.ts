import assert from 'node:assert/strict'
import { test } from 'node:test'
import { shell } from '../../state/shell-state.ts'
import type { Asset } from '../../state/types.ts'
import { materialCredits } from './prices.ts'

test('trying one picture again costs what is understood with it', () => {
  const rule = { capability: 'IMAGE_UNDERSTAND', credits: 1, quantity: 1, rounding_step: 1 } as const
  shell.data.account.creationPricing = { version: 1, rules: [rule] }
  const ordered = { billingId: 'b', billingPayload: { assetUnits: { one: 1, other: 1, removed: 1 } } }
  const picture = (id: string): Asset => ({ id, kind: '图片', analysisStatus: 'failed', ...ordered })
  const [one, other] = [picture('one'), picture('other')]
  shell.data.assets = [one, other]
  assert.equal(materialCredits(one), 3, 'the whole import failed')
  other.analysisStatus = 'success'
  assert.equal(materialCredits(one), 1)
  const left = { billingId: undefined, billingPayload: undefined, analysisStatus: 'failed' }
  for (const picture of [one, other]) Object.assign(picture, left)
  assert.equal(materialCredits(one), 1, 'both have left it')
})
