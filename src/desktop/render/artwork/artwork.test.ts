import assert from 'node:assert/strict'
import { mkdtempSync, rmSync } from 'node:fs'
import { createServer } from 'node:http'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import type { Head } from '../../../shared/face/head.ts'
import type { Material } from '../../../shared/library/library.ts'
import type { Task } from '../../../shared/tasks/task.ts'
import { type Artwork, type ArtworkSample, mayRemakeArtwork } from '../../../shared/video/generated-artwork.ts'
import type { RenderInput } from '../../../shared/video/render-config.ts'
import type { RenderPlan, StoryboardScene } from '../../../shared/video/render-plan.ts'
import type { ChatRequest } from '../../../shared/video/storyboard-chunks.ts'
import { createDefaultVisualElements } from '../../../shared/video/visual-elements.ts'
import { Engine } from '../../tasks/engine.ts'
import type { CompositionPlan } from '../composition/composition-plan.ts'
import { compositionHTML } from '../composition/render-composition.ts'
import { RenderHost } from '../render-host.ts'
import { CHECKS } from './in-frame/checks.ts'
import { judge } from './judge.ts'
import { ensureArtwork } from './make-artwork.ts'
import { sampleTimes } from './preflight.ts'
import { toldScenes } from './prompts/told-scenes.ts'
import { scenesForArtwork } from './room.ts'
import { splitScenes } from './scene-parts.ts'
import { windowsOf } from './zones.ts'

const scene = (id: string, start: number, end: number, more: Partial<StoryboardScene> = {}): StoryboardScene => ({
  id,
  start,
  end,
  type: 'features',
  goal: '',
  heading: '标题',
  items: ['一'],
  itemStarts: [start],
  presenter: 'circle',
  layout: '',
  animation: '',
  ...more,
})

/** A document with scenes and an artwork for them. */
function write(scenes: StoryboardScene[], design: Partial<Artwork>, head?: Head): Promise<string> {
  const artwork: Artwork = { version: 1, concept: '', html: '', css: '', js: '', assetIds: [], ...design }
  const plan = {
    scenes,
    duration: 10,
    cues: [],
    inserts: [],
    emphasis: [],
    title: '',
    style: 'elements',
    visualElements: createDefaultVisualElements(),
    generatedArtwork: artwork,
  } as unknown as CompositionPlan
  return compositionHTML({ plan, width: 1080, height: 1920, head })
}

test('the moments that are looked at, the room of a scene, and its parts', () => {
  assert.deepEqual(sampleTimes(10, [], { start: 2, end: 6 }), [1.99, 2.15, 4, 5.85, 6.01, 2, 2.5, 3, 3.5, 4.5, 5, 5.5])
  assert.ok(sampleTimes(400, []).length >= 600 && sampleTimes(4000, []).length < 612)

  const film = scene('c', 8, 9, { presenter: 'full', kind: 'video', materialId: 'film' })
  const first = scene('first', 0.4, 1, { presenter: 'full' })
  const room = scenesForArtwork({
    scenes: [first, scene('a', 1, 3), scene('b', 4, 5, { presenter: 'full' }), film],
    duration: 10,
  })
  assert.deepEqual(
    room.map(({ start, end, presenter }) => [start, end, presenter]),
    [
      [0, 1, 'full'], // the first picture of a video is complete
      [1, 4, 'circle'], // the presenter waits in the window for the next scene
      [4, 5, 'full'],
      [8, 10, 'circle'], // a video's last picture stays
    ],
  )
  const told = toldScenes([scene('d', 2, 9, { items: ['一', '二'], itemStarts: [2.8, 8.9] })])
  assert.deepEqual(told[0]!.itemStarts, [2, 7.5], 'nothing stands alone for a moment, or comes too late to be read')

  const video = { materialId: 'm', kind: 'video', sourceStart: 3 } as const
  const parts = splitScenes([
    scene('a', 0, 16, { items: ['一', '二'], itemStarts: [1, 9], ...video }),
    scene('b', 16, 24),
  ])
  assert.deepEqual(
    parts.map(({ id, items, sourceStart }) => [id, items, sourceStart]),
    [
      ['a-part-0', ['一'], 3],
      ['a-part-1', ['二'], 11],
      ['b', ['一'], undefined],
    ],
  )
})

test('what is said over the talk is set by the composition, beside any face', async () => {
  const scenes = [scene('talk', 2, 4, { presenter: 'full', heading: '先看这里' }), scene('round', 5, 9)]
  const room = scenesForArtwork({ scenes, duration: 10 })
  assert.match(await write(room, {}), /先看这里/)
  assert.deepEqual(
    windowsOf(room).map(({ id }) => id),
    ['round'],
  )
})

test('a tall film is shown by the components, which give it the frame: its place beside artwork is low', () => {
  const scenes = [scene('film', 2, 6, { type: 'material', kind: 'video', materialId: 'film' }), scene('next', 6, 9)]
  const drawn = (width: number, height: number) => {
    const visualAssets = { film: { kind: '视频', name: '', description: '', width, height } } as const
    return windowsOf(scenesForArtwork({ scenes, duration: 10, visualAssets })).map(({ id }) => id)
  }
  assert.deepEqual(drawn(1920, 1080), ['film', 'next'])
  assert.deepEqual(drawn(1080, 1920), ['next'])
})

test('texts that can not be read are found, and small ones are raised', async t => {
  const host = await RenderHost.start()
  t.after(() => host.end())
  const page = await host.blank()
  const found = await page.run(source => {
    // biome-ignore lint/security/noGlobalEval: the very text that frames get
    window.eval(source)
    const stage = document.body
    document.head.innerHTML = '<style>*{position:absolute;margin:0}</style>'
    const show = (html: string) => {
      stage.innerHTML = html
      const { inspectLayout, artworkTypography } = window.checks
      return [
        inspectLayout(stage, 1000).map(({ kind, other }) => `${kind} ${other}`),
        artworkTypography(stage, 1000).small,
        artworkTypography(stage, 1000, true).adjustments.map(({ to }) => to),
      ]
    }
    const text = (x: number, more = '') =>
      `<p style="left:${x}px;top:20px;width:100px;height:50px;font-size:40px;${more}">字${x}</p>`
    const circle = (x: number, more: string) =>
      `<svg style="left:0;top:0" width="900" height="200"><circle ${more} cx="${x}" cy="45" r="70"/></svg>`
    const drawing =
      '<svg data-role="icon" class="phone" style="left:0;top:0" width="900" height="400"><rect x="30" width="300" height="400"/></svg>'
    return {
      near: show(text(0) + text(70)), // their boxes meet, their letters don't
      over: show(text(0) + text(45)),
      fading: show(text(0) + text(45, 'opacity:.3')),
      covered: show(`${text(0)}<div style="width:400px;height:200px;background:#246">${text(45)}</div>`),
      halfCovered: show(`${text(0)}<div style="left:30px;width:400px;height:200px;background:#246">${text(0)}</div>`),
      inside: show(text(50) + circle(100, 'id="node"')),
      across: show(text(0) + circle(100, 'id="node"')),
      hollow: show(text(0) + circle(100, 'fill="none"')),
      half: show(text(0) + text(90) + text(400) + drawing),
      last: show(
        '<p style="left:20px;top:20px;font-size:40px;white-space:nowrap">一个很长的标题最后一字</p>' +
          circle(500, 'id="node"'),
      ),
      icon: show(text(50) + circle(100, 'data-role="icon" class="sign"')),
      small: show(
        '<p style="font-size:34px">小</p><p style="font-size:9px;left:100px">🙂</p><i data-role="icon" style="left:300px">x</i>',
      ),
      drawn: show('<svg viewBox="0 0 100 100" width="50" height="50"><text font-size="40">字</text></svg>'),
    }
  }, CHECKS)
  assert.deepEqual(found, {
    near: [[], [], []],
    over: [['text 字45'], [], []],
    fading: [[], [], []],
    covered: [['sheet 字45'], [], []],
    halfCovered: [['text 字0'], [], []],
    inside: [[], [], []],
    across: [['icon node'], [], []],
    hollow: [[], [], []],
    half: [['icon phone'], [], []],
    last: [['icon node'], [], []],
    icon: [['icon sign'], [], []],
    small: [[], ['小 [34px]'], [35]],
    drawn: [[], ['字 [20px]'], [70]],
  })
})

type Answer = string | Error | { cut: string }

/** A render that has its plan, and a model that gives the answers one after the other. */
async function openRender(t: TestContext, answers: Answer[], canvas = { width: 540, height: 960 }) {
  const root = mkdtempSync(join(tmpdir(), 'artwork-'))
  t.after(() => rmSync(root, { recursive: true }))
  const engine = new Engine(root)
  const payload = { projectId: 'p', generatedMotion: true } as RenderInput
  const task = (await engine.task('render', payload)) as Task<'render'>
  const visualElements = createDefaultVisualElements()
  const plan = { duration: 4, cues: [], inserts: [], emphasis: [], scenes: [scene('a', 1, 4)], visualElements }
  task.plan = plan as unknown as RenderPlan
  const asked: ChatRequest[] = []
  engine.gateway = {
    admit: async () => {},
    call: async (_: string, request: ChatRequest) => {
      asked.push(request)
      const answer = answers.shift()!
      if (answer instanceof Error) throw answer
      const isCut = typeof answer !== 'string'
      const message = { content: isCut ? answer.cut : answer }
      return { choices: [{ message, finish_reason: isCut ? 'length' : 'stop' }] }
    },
  } as unknown as Engine['gateway']
  const run = () => ensureArtwork(engine, task, { script: '', ...canvas, materials: [] })
  return { engine, task, asked, run }
}

const design = (js = '', html = '') =>
  JSON.stringify({
    html: `<div id="a"><p>水温</p>${html}</div>`,
    css: '#a{position:absolute;opacity:0}p{position:absolute;margin:0;left:20px;top:100px;font-size:90px;padding:220px 60px;background:#246}',
    js: `tl.to('#a',{opacity:1,duration:.2},1)${js}`,
  })
const repair = (find: string, replace: string) => JSON.stringify({ edits: [{ field: 'html', find, replace }] })

test('a design is checked, repaired once, and otherwise the storyboard takes its place', async t => {
  const twin = '<p>粉要多粗</p>'
  await t.test('repaired', async t => {
    const { task, asked, run } = await openRender(t, [design('', twin), repair(twin, '')])
    await run()
    assert.equal(task.plan!.generatedArtwork?.validated, true)
    assert.match(asked[1]!.messages[1]!.content, /文字或图标遮挡 .*水温 与 粉要多粗/)
    await run()
    assert.equal(asked.length, 2)
  })
  await t.test('nothing to draw', async t => {
    for (const scenes of [undefined, [scene('a', 1, 4, { presenter: 'full' })]]) {
      const { engine, task, asked } = await openRender(t, [])
      task.plan!.scenes = scenes
      await ensureArtwork(engine, task, { script: '', width: 540, height: 960, materials: [] })
      const { generatedArtworkFallback, generatedArtwork } = task.plan!
      assert.deepEqual([asked.length, generatedArtwork, generatedArtworkFallback?.needless], [0, undefined, true])
      assert.equal(mayRemakeArtwork(task), false)
    }
  })
  await t.test('not repaired', async t => {
    const { task, run } = await openRender(t, [design('', twin), repair('nowhere', '')])
    await run()
    assert.equal(task.plan!.generatedArtworkFallback!.reason, '动效修正未准确定位原代码')
    assert.deepEqual([task.artworkAttempt!.state, task.warnings!.length], ['fallback', 1])
  })
  await t.test('refused', async t => {
    const refusal = () => Object.assign(new Error('内容未通过审核'), { status: 422 })
    const { task, run } = await openRender(t, [refusal(), refusal()])
    await run()
    assert.deepEqual([task.artworkAttempt!.state, mayRemakeArtwork(task)], ['fallback', true])
  })
  await t.test('no answer is asked for twice', async t => {
    const { engine, task, asked, run } = await openRender(t, [new Error('断线'), design()])
    await assert.rejects(run(), { message: '断线' })
    await assert.rejects(run(), { message: '专属动效的响应待确认，请在任务详情中明确重新制作' })
    assert.equal(asked.length, 1)
    // An answer that came before the process ended is looked at without another question.
    Object.assign(task.artworkAttempt!, { state: 'responded', content: design() })
    delete task.artworkAttempt!.error
    await run()
    assert.deepEqual([asked.length, task.plan!.generatedArtwork?.validated], [1, true])
    await engine.save()
  })
})

test('a scene is left to the storyboard where somebody would miss something for longer than a moment', () => {
  const good = { largest: 170, largestText: '省多少', said: 110, filled: 0.4, empty: 0.2, waits: [] }
  const changes: [Partial<ArtworkSample>, from: number, to: number, left: boolean][] = [
    [{ largest: 100, largestText: '一周二十家' }, 5, 6, true],
    [{ said: 85 }, 5, 6, true],
    [{ said: undefined }, 4, 8, false],
    [{ filled: 0.1 }, 5, 6, true],
    [{ filled: 0.3 }, 5, 6, false], // a large heading stands alone
    [{ filled: 0.3 }, 4, 7, true],
    [{ empty: 0.6 }, 4, 5, true],
    [{ empty: 0.6 }, 5, 5.5, false], // one thing goes, the next one comes
    [{ empty: 0.3 }, 4, 7, true], // a drawing that has yet to begin,
    [{ waits: ['40元'] }, 5, 5.5, true],
    [{ waits: ['40元'] }, 5, 5, false],
    [{ waits: ['省多少'] }, 5, 9, false], // it was there
    [{ collisions: [{ kind: 'icon', text: '自动拆开', other: 'table' }] }, 5, 7, true],
    [{ collisions: [{ kind: 'icon', text: '叶子摘掉', other: 'leaf' }] }, 5, 5, false], // it falls past
  ]
  const windows = ['a', 'b'].map((id, i) => ({ id, start: 4 * i, end: 4 * i + 4, presenter: 'circle' as const }))
  const nothing = { visible: 1, unsafeText: [], overflow: [], smallText: [], collisions: [] }
  const times = Array.from({ length: 16 }, (_, i) => i / 2)
  const size = { width: 1080, height: 1920 }
  for (const [change, from, to, isLeft] of changes) {
    const samples = times.map(time => ({ time, ...nothing, ...good, ...(time >= from && time <= to && change) }))
    assert.deepEqual(judge(samples, windows, size, true).left, isLeft ? ['b'] : [], JSON.stringify([change, from, to]))
  }
  // Where no scene is good, the model hears what of it was measured, and what is wanted.
  const poor = times.map(time => ({ time, ...nothing, ...good, ...changes[0]![0] }))
  assert.match(judge(poor, windows, size).problems[1]!, /^b .*4\.0秒起最大的「一周二十家」只有 100 px，至少 108 px/)
})

test('a scene that says too little is left to the storyboard, the others keep their artwork', async t => {
  const small = '</div><div id="b" style="position:absolute"><span style="font-size:40px">研磨</span>'
  const { task, asked, run } = await openRender(t, [design('', small)])
  task.plan!.scenes = [scene('a', 1, 4), scene('b', 4, 8, { heading: '磨得粗一点' })]
  task.plan!.duration = 8
  await run()
  const { plan, warnings } = task
  assert.deepEqual([asked.length, plan!.generatedArtworkFallback!.sceneIds, warnings!.length], [1, ['b'], 1])
  assert.deepEqual(
    windowsOf(plan!.scenes).map(({ id }) => id),
    ['a'],
  )
  assert.match(await compositionHTML({ plan: plan as CompositionPlan, width: 540, height: 960 }), /磨得/)
})

test('a scene whose drawing forgets the picture that belongs to it is left to the storyboard', async t => {
  const photo = { id: 'photo', kind: '图片' } as Material
  const shown = { type: 'material', kind: 'image', materialId: photo.id } as const
  for (const materials of [[photo], []]) {
    const drawing = design('', '</div><div id="b" style="position:absolute"><p>研磨</p>')
    const { engine, task } = await openRender(t, [drawing])
    Object.assign(task.plan!, { scenes: [scene('a', 1, 4), scene('b', 4, 8, shown)], duration: 8 })
    await ensureArtwork(engine, task, { script: '', width: 540, height: 960, materials })
    // One that has gone since can't be shown.
    assert.deepEqual(task.plan!.generatedArtworkFallback?.sceneIds, materials.length ? ['b'] : undefined)
  }
})

test('the example in the question is what is wanted', async t => {
  const scenes = [
    scene('scene-0', 4.2, 10.1, {
      heading: '开一晚多少钱',
      items: ['空调一晚6元', '风扇一晚5毛'],
      itemStarts: [5.8, 7.9],
    }),
    scene('scene-1', 10.1, 14, { heading: '睡着以后', items: ['关空调', '风扇开着'], itemStarts: [10.1, 12.4] }),
  ]
  for (const canvas of [
    { width: 720, height: 1280 },
    { width: 720, height: 960 },
    { width: 1280, height: 720 },
  ]) {
    const { task, asked, run } = await openRender(t, ['', ''], canvas)
    Object.assign(task.plan!, { scenes, duration: 14 })
    await run()
    const [example] = /{"html".*/.exec(String(asked[0]!.messages[0]!.content))!
    const theme: Record<string, string> = { background: '#123', text: '#fff', accent: '#fc3' }
    const filled = example!.replace(/〈(\w+)〉/g, (_, name) => theme[name]!)
    const again = await openRender(t, [filled], canvas)
    Object.assign(again.task.plan!, { scenes, duration: 14 })
    await again.run()
    assert.deepEqual([again.asked.length, again.task.plan!.generatedArtworkFallback], [1, undefined])
  }
})

test('on this machine every scene has its own design, and only what failed is made anew', async t => {
  const answers: Answer[] = [{ cut: design() }, design(), 'no JSON', 'no JSON']
  const { task, asked, run } = await openRender(t, answers)
  task.payload.executionMode = 'local'
  task.plan!.scenes = [scene('a', 1, 3), scene('b', 3, 4)]
  await run()
  assert.match(String(asked[1]!.messages[2]!.content), /^上一轮校验错误：场景代码响应超出输出预算。/)
  const { generatedArtwork, generatedArtworkFallback } = task.plan!
  assert.ok(generatedArtwork?.version === 2 && generatedArtwork.parts[0]!.sceneId === 'a')
  assert.deepEqual(generatedArtworkFallback?.sceneIds, ['b'])
  assert.deepEqual(task.warnings, ['1个场景使用分镜组件，其余场景保留专属动效'])

  const start = () => {
    delete task.plan!.generatedArtwork
    delete task.plan!.generatedArtworkFallback
    delete task.artworkAttempt
  }
  start()
  task.localArtworkScenes!.anew = true
  answers.push(design().replaceAll('#a', '#b').replace('id=\\"a', 'id=\\"b'))
  await run()
  assert.deepEqual([asked.length, task.plan!.generatedArtworkFallback], [5, undefined])

  start()
  task.plan!.scenes[0]!.heading = '换了标题'
  await assert.rejects(run(), { message: '原场景内容或画布已变化，请明确重新制作' })
  task.localArtworkScenes!.anew = true
  answers.push(design())
  await run()
  assert.deepEqual([asked.length, task.localArtworkScenes!.rows[0]!.retryVersion], [6, 1])
})

test('hostile designs end in the fallback and reach nothing', async t => {
  const reached: string[] = []
  const server = createServer(({ url }, response) => {
    reached.push(url!)
    response.end()
  })
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve))
  t.after(() => server.close())
  const at = `'http://127.0.0.1:${(server.address() as { port: number }).port}/'`
  const hidden = (name: string) => `window['${name.slice(0, 2)}'+'${name.slice(2)}']`
  for (const [js, reason] of [
    [`\n${hidden('fetch')}(${at})`, '此画面能力不可用'],
    [`\n${hidden('parent')}.document.body.remove()`, /Blocked a frame|cross-origin/],
    [`\ntl.to({},{duration:1,onUpdate(){for(let i=1;i>0;i*=1);}},1)`, '专属画面执行超时'],
    [`\nstage.append(document.createElement('canvas'))`, '专属画面包含无法合成的元素'],
    [
      `\nconst s=document.createElement('script');s.nonce=document.scripts[0].nonce;s.src=${at}+'script';document.body.append(s);${hidden('location')}=${at}+'page'`,
      /./,
    ],
  ] as const)
    await t.test(String(reason), async t => {
      const { task, run } = await openRender(t, [design(js), 'no JSON'])
      await run()
      assert.ok(task.plan!.generatedArtworkFallback)
      const { problems } = JSON.parse(task.artworkAttempt!.request!.messages[1]!.content)
      if (typeof reason === 'string') assert.equal(problems, reason)
      else assert.match(problems, reason)
    })
  assert.deepEqual(reached, [])
})
