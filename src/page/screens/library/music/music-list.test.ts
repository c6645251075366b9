/*
 * Checks how tasks and pieces are merged into one list, and in what order.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Asset, MusicJob } from '../../../state/types.ts'
import { musicItems } from './music-list.ts'

const piece = (id: string, category = '导入音乐'): Asset => ({ id, kind: '音频', category })
const job = (id: string, status: MusicJob['status'], assetId?: string): MusicJob => ({ id, status, error: '', assetId })

test('a generated piece is listed once, with its task; what was removed is not', () => {
  const assets = [piece('bgm-a'), piece('old', '历史预置配乐'), piece('made'), piece('own')]
  // Task 3 succeeded but its piece is gone, so it drops out; task 4 is paused and stays without
  // one. The piece bgm-a comes first in the assets, yet ends up last.
  const jobs = [job('1', 'running'), job('2', 'success', 'made'), job('3', 'success', 'gone'), job('4', 'paused')]
  assert.deepEqual(
    musicItems(jobs, assets).map(({ job, asset }) => [job?.id, asset?.id]),
    [
      ['1', undefined],
      ['2', 'made'],
      ['4', undefined],
      [undefined, 'own'],
      [undefined, 'bgm-a'],
    ],
  )
})
