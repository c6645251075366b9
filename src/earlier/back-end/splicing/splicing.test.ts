/*
 * Exercises the folder's modules together, with real FFmpeg runs and a store opened in a temporary
 * folder. Each test follows one promise through several calls: an output is whole or absent, a
 * plan expires with what it was made for, and jobs guard their files and their project. The steps
 * within a test build on one another, so their order matters.
 */
import assert from 'node:assert/strict'
import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { openWorks, PROJECT, temporary, video } from '../../../../test/works/open.ts'
import { fileStamp } from '../../../desktop/base/file-stamp.ts'
import { probe } from '../../../desktop/works/media.ts'
import { speechGroups } from '../../shared/template-catalog.ts'
import { addAssets, assets, labelAsset, setAnalysis, setMetadata } from '../assets/assets.ts'
import { createCreationBatch, createTask, history, updateTask } from './jobs.ts'
import { checkedPlan, persona, savePersona, savePlan } from './personas.ts'
import { createProject, removeProject, snapshot } from './projects.ts'
import { render, type SpliceConfig } from './splice.ts'

test('clips are joined to one video with sound and captions, which replaces nothing', async t => {
  const folder = temporary(t)
  const clip = async (name: string, end: number, args?: string[]) => {
    const path = await video(folder, name, args)
    const { size, mtime } = fileStamp(path)!
    return { path, size, mtime, start: 0, end, mute: false }
  }
  // The second video is made with -an and has no audio stream, so it takes the path that adds
  // silence.
  const [one, silent] = [await clip('a.mp4', 0.5), await clip('b.mov', 0.8, ['-an'])]
  // The expected length is 0.5 plus a hold of 0.5 plus 0.8, hence 1.8 seconds. The looped track
  // starts at 0.3 and must not lengthen it.
  const config: SpliceConfig = {
    clips: [{ ...one, hold: 0.5 }, silent],
    resolution: '720p',
    ratio: '1:1',
    mute: false,
    audio: [{ ...one, start: 0.3, volume: 0.5, loop: true }],
    cues: [{ start: 0, end: 1, text: '你好' }],
  }
  const output = join(folder, 'out.mp4')
  const phases = new Set<string>()
  const info = await render(config, output, { onProgress: ({ phase }) => phases.add(phase) })
  assert.deepEqual([info.width, info.height, info.audio, info.duration.toFixed(1)], [720, 720, true, '1.8'])
  // The last phase reports the finished export, so the one before it shows that captions were
  // rendered and not just sound mixed.
  assert.deepEqual([...phases].at(-2), '混音与字幕渲染')
  await assert.rejects(render(config, output), { message: '输出文件已存在，请选择新文件名' })
  // A start of 1.8 isn't below the total and fails. That is noticed while mixing, after the clips
  // were encoded, so temporary files exist by then.
  const late = { ...config, audio: [{ ...one, start: 1.8, volume: 1 }] }
  await assert.rejects(render(late, join(folder, 'no.mp4')), { message: '音轨开始时间超出成片' })
  // Neither the refused second run nor the late failure may leave a folder, a hidden part or
  // no.mp4.
  assert.deepEqual(readdirSync(folder).sort(), ['a.mp4', 'b.mov', 'out.mp4'])
})

test('a plan lasts as long as its persona and its materials', async t => {
  const folder = temporary(t)
  const { store } = openWorks(folder)
  // One of the two paths doesn't exist; it is passed over and doesn't stop the import of the
  // other.
  assert.equal(addAssets(store, PROJECT, [await video(folder, 'a.mp4'), join(folder, 'none.mp4')]).imported, 1)
  const [asset] = assets(store, PROJECT)
  // Needed for what follows, since savePlan accepts only videos whose metadata is known.
  setMetadata(store, asset!, await probe(asset!.path))
  labelAsset(store, asset!.id, { category: '我的' })
  // A label given by hand and the category found by analysis are kept side by side; neither
  // replaces the other.
  setAnalysis(store, asset!.id, { size: asset!.size, mtime: asset!.mtime, category: '别的' })
  assert.deepEqual(
    [assets(store, PROJECT)[0]?.category, assets(store, PROJECT)[0]?.analysis?.category],
    ['我的', '别的'],
  )

  // As the project's first persona it is also selected, which the next steps rely on.
  const who = savePersona(store, PROJECT, '咖啡师', { position: '店主', audience: '新手' })
  const input = {
    personaId: who,
    personaVersion: persona(store, PROJECT)!.updated_at,
    count: 1,
    references: [],
    templateId: speechGroups[0]!.children[0]!.id,
    assetIds: [asset!.id],
    shots: [{ text: '你好', keywords: [], assetId: asset!.id }],
  }
  savePlan(store, PROJECT, input)
  assert.equal(checkedPlan(store, PROJECT).shots[0]?.text, '你好')
  // The second persona is newer, yet the first stays selected and keeps its plan.
  savePersona(store, PROJECT, '另一位', { position: 'a', audience: 'b' })
  assert.ok(checkedPlan(store, PROJECT), 'somebody else changes nothing')
  // Saving under the existing id raises the version and deletes the plan. The old input still
  // carries the former version, so it can't be saved again either.
  savePersona(store, PROJECT, '咖啡师', { position: '店员', audience: '新手' }, who)
  assert.throws(() => checkedPlan(store, PROJECT), { message: '请先生成并确认分镜文案' })
  assert.throws(() => savePlan(store, PROJECT, input), { message: '人设已更新，请重新生成分镜文案' })
})

test('jobs keep their order and never share an output; a project goes when they are over', t => {
  const folder = temporary(t)
  const { store } = openWorks(folder)
  const id = createProject(store, ' 新项目 ')
  const entry = (name: string) => ({ config: { owner: 'me' }, output: join(folder, name) })
  const batch = (...names: string[]) => createCreationBatch(store, id, '批次', { owner: 'me' }, names.map(entry))
  // Fails on the repeated name alone, as neither file exists. No job may remain from it, or the
  // next line would find a.mp4 taken.
  assert.throws(() => batch('a.mp4', 'a.mp4'), { message: '输出文件已存在或正在使用' })
  const { taskIds } = batch('a.mp4', 'b.mp4')
  // Nothing was rendered, so it is the queued job that holds b.mp4, not a file on disk.
  assert.throws(() => batch('b.mp4'), { message: '输出文件已存在或正在使用' })
  const single = createTask(store, id, {}, join(folder, 'c.mp4'), { combination: 'x+y' })
  // The two jobs of the batch have no combination and are left out.
  assert.deepEqual(history(store, id), ['x+y'])
  const { tasks, projects } = snapshot(store, id)
  // Three jobs are two from the batch and the single one. The project's name has lost its spaces.
  assert.deepEqual([tasks.length, projects.map(({ name }) => name)], [3, ['新项目', '工程']])
  assert.throws(() => removeProject(store, id), { message: '请先等待或取消这个项目的制作任务' })
  // A failed job is over, so after this loop nothing blocks the removal.
  for (const task of [...taskIds, single]) updateTask(store, task, { status: 'failed' })
  removeProject(store, id)
  // The project that came with the opened store is untouched.
  assert.equal(store.projects().length, 1)
})
