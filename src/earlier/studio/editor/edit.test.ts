/*
 * Runs the rules for editing a creation on one valid context, with little changed for each check.
 * A table sets the message expected when an edit is only saved beside the one expected when a
 * video is to be made of it; an empty string means nothing is wrong. The other tests cover
 * subtitles that follow the narration, and when a rewrite may be asked for.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { CreationEditContext, CreationShot, Material } from '../services.ts'
import {
  type CreationEditDraft,
  creationEditCanGenerate,
  creationEditCanRewrite,
  draftOf,
  editOf,
  subtitleOf,
  validateCreationEdit,
} from './edit.ts'

const asset: Material = { id: 'trim', name: '剪根', kind: '视频', state: '可用', url: '' }
const shot = (fields: Partial<CreationShot> = {}): CreationShot => ({
  id: 'one',
  assetId: 'trim',
  text: '先剪根，再换水。',
  keywords: [],
  ...fields,
})
const subtitleStyle = { presetId: 'clean', size: 44, color: '#FFFFFF' }
/**
 * The input names neither volumes, resolution nor ratio, so the cases also rely on what `draftOf`
 * fills in.
 */
const context: CreationEditContext = {
  taskId: 'task',
  canEdit: true,
  revision: 'first',
  task: { status: 'success' },
  assets: [asset],
  plan: { brief: '鲜花养护', shots: [shot()], outputRatio: '9:16', subtitleStyle, count: 1 },
  input: { voice: 'own', subtitleStyle },
}
const voices = [{ id: 'own', name: '我的声音' }]

test('an edit can be saved before all is there that a video needs', () => {
  const unknown = { voice: 'gone' }
  const cases: [changes: { shots?: CreationShot[]; input?: object }, saving: string, making: string][] = [
    [{}, '', ''],
    [{ shots: [] }, '', '请先添加镜头'],
    [{ input: unknown }, '', '请重新选择配音音色'],
    [{ shots: Array(13).fill(shot()) }, '镜头最多 12 个', '镜头最多 12 个'],
    [{ shots: [shot(), shot({ text: ' ' })] }, '请填写镜头 2 的旁白', '请填写镜头 2 的旁白'],
    [{ shots: [shot({ assetId: 'gone' })] }, '请为镜头 1 选择可用视频', '请为镜头 1 选择可用视频'],
    [{ input: { ratio: '1:5' } }, '请输入有效画面比例', '请输入有效画面比例'],
    [{ input: { subtitleStyle: { size: 97, color: '#FFFFFF' } } }, '请检查字幕字号和颜色', '请检查字幕字号和颜色'],
    [{ input: { subtitleStyle: { size: 44, color: '#FFF' } } }, '请检查字幕字号和颜色', '请检查字幕字号和颜色'],
    [{ input: { bgmVolume: 2.1 } }, '音量请设置在 0–200%', '音量请设置在 0–200%'],
  ]
  for (const [{ shots, input }, saving, making] of cases) {
    const { plan, input: usual } = draftOf(context)
    // Given shots replace the whole list, while given settings are laid over the usual ones: a
    // case names just what it breaks.
    const draft: CreationEditDraft = { plan: { ...plan, ...(shots && { shots }) }, input: { ...usual, ...input } }
    // Only the second call passes voices, which is what turns on the rules for making: an empty
    // list or an unknown voice passes the first.
    assert.deepEqual(
      [validateCreationEdit(context, draft), validateCreationEdit(context, draft, { voices })],
      [saving, making],
    )
  }
  const blocked = { ...context, regenerationBlockedReason: '原作品正在发布' }
  assert.equal(validateCreationEdit(blocked, draftOf(blocked)), '')
  assert.equal(validateCreationEdit(blocked, draftOf(blocked), { voices }), '原作品正在发布')
  assert.equal(creationEditCanGenerate(blocked, draftOf(blocked)), false)
})

test('only a subtitle that somebody wrote differs from the narration', () => {
  const texts = [shot({ text: '新的旁白' }), shot({ subtitleText: '' }), shot({ subtitleText: '写下的' })].map(
    subtitleOf,
  )
  // The empty text stays empty, as it was written to show no subtitle; only a missing one falls
  // back to the narration.
  assert.deepEqual(texts, ['新的旁白', '', '写下的'])
  const { plan } = editOf(context, draftOf(context))
  assert.ok(!('subtitleText' in plan.shots[0]!), 'what was only shown is not stored')
})

test('a rewrite that is open is gone on with, or waited for', () => {
  const may = (planRewrite?: CreationEditContext['planRewrite'], canEdit = true) =>
    creationEditCanRewrite({ ...context, canEdit, planRewrite }, draftOf(context))
  // With no rewrite open `canEdit` decides. With a failed one `canRetry` does, even where
  // `canEdit` is false; the running one has none, so it is refused.
  assert.deepEqual(
    [may(), may(undefined, false), may({ status: 'failed', canRetry: true }, false), may({ status: 'running' })],
    [true, false, true, false],
  )
})
