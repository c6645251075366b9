import assert from 'node:assert/strict'
import { test } from 'node:test'
import { RenderHost } from '../../render-host.ts'
import { CHECKS } from './checks.ts'

test('a block that waits for its text is told from one whose texts come in turn, or that brings its own', async t => {
  const host = await RenderHost.start()
  t.after(() => host.end())
  const page = await host.blank()
  const found = await page.run(source => {
    // biome-ignore lint/security/noGlobalEval: the very text that frames get
    window.eval(source)
    document.head.innerHTML = '<style>*{margin:0}div,p{position:absolute;left:0;top:0}p{font-size:60px}</style>'
    const waits = (texts: string, style = '') => {
      document.body.innerHTML = `<div style="width:400px;height:200px;background:#246;${style}">${texts}</div>`
      const shown = [...document.querySelectorAll('body *')].filter(one => getComputedStyle(one).opacity !== '0')
      const sheet = new DOMRect(0, 0, 720, 1280)
      return window.checks.weighPicture(document.body, shown, sheet, '').waits
    }
    const hidden = (text: string, style = '') => `<p style="opacity:0;${style}">${text}</p>`
    return {
      empty: waits(hidden('40元')),
      labelled: waits(`<p style="font-size:30px">一箱</p>${hidden('40元', 'top:80px')}`),
      inTurn: waits(`<p style="font-size:30px">练胸和肩膀</p>${hidden('练腿')}`),
      lowerInTurn: waits(`<p style="font-size:30px;top:20px">一架琴</p>${hidden('20吨')}`),
      largeNumber: waits(`<p style="font-size:60px">一箱</p>${hidden('一斤<span style="font-size:90px">40元</span>')}`),
      typed: waits('<p>96<span style="opacity:0">110</span></p>'),
      onItsOwn: waits(hidden('40元', 'background:#fc3')),
      onItsWay: waits(hidden('40元'), 'left:-200px'),
    }
  }, CHECKS)
  assert.deepEqual(found, {
    empty: ['40元'],
    labelled: ['40元'],
    inTurn: [],
    lowerInTurn: [],
    largeNumber: [],
    typed: ['110'],
    onItsOwn: [],
    onItsWay: [],
  })
})

test('what lies on a text is found, though that has parts, and a block that hides half of it', async t => {
  const host = await RenderHost.start()
  t.after(() => host.end())
  const page = await host.blank()
  const found = await page.run(source => {
    // biome-ignore lint/security/noGlobalEval: the very text that frames get
    window.eval(source)
    document.head.innerHTML =
      '<style>*{margin:0}p,div{position:absolute;left:0;top:0;font-size:60px}span{display:block}div{width:400px;height:300px;background:#246}</style>'
    const figure = '<p><span>空调一晚</span>6元</p>'
    return [
      `${figure}<p style="top:300px">多少钱</p>`,
      `${figure}<p style="top:80px">多少钱</p>`,
      '<p>两个优惠<br>一起用</p><div style="top:110px"></div>',
      '<p>两个优惠<br>一起用</p><div style="top:200px"></div>',
      '<p>原价300元</p><div style="top:45px;height:12px"></div>',
      '<p>每天早上七点</p><div style="width:99px;background:#ffffff20"></div>',
      '<p style="width:99px;white-space:nowrap">夏天五十公里</p><div style="left:100px"></div>',
      '<p style="width:200px;white-space:nowrap;overflow:hidden">只剩二分之一</p>',
    ].map(texts => {
      document.body.innerHTML = texts
      return window.checks.inspectLayout(document.body, 720).map(({ kind }) => kind)
    })
  }, CHECKS)
  assert.deepEqual(found, [[], ['text'], ['sheet'], [], [], [], ['sheet'], ['sheet']])
})

test('texts become smaller until they are clear of the window and of the subtitles, lists in one size, what comes in turn nearly', async t => {
  const host = await RenderHost.start()
  t.after(() => host.end())
  const page = await host.blank()
  const sizes = await page.run(source => {
    // biome-ignore lint/security/noGlobalEval: the very text that frames get
    window.eval(source)
    document.head.innerHTML =
      '<style>*{margin:0}main{position:relative;width:720px;height:1280px;word-break:keep-all;font-family:"Noto Sans CJK SC"}p{position:absolute;left:0;line-height:1}</style>'
    const fitted = (texts: [text: string, top: number, more?: string][], around = '', later = around) => {
      const written = texts.map(([text, top, more]) => `<p style="top:${top}px;font-size:100px;${more}">${text}</p>`)
      document.body.innerHTML = `<main><section style="${around}">${written.join('')}</section></main>`
      const [stage, scene] = [document.querySelector('main')!, document.querySelector('section')]
      const seek = (time: number) => {
        scene!.style.cssText = time ? later : around
      }
      const round = new DOMRect(518, 832, 174, 218)
      window.checks.fitTexts(stage, 720, { floor: 1075, round, scenes: [scene], times: [0, 0, 1], seek })
      return [...stage.querySelectorAll<HTMLElement>('p,text')].map(text => Number.parseFloat(text.style.fontSize))
    }
    const drawn = '<text x="150" y="80" text-anchor="middle" font-size="100">周五练胸</text>'
    return {
      clear: fitted([['周五练胸', 840]]),
      window: fitted([['周五练胸和肩膀', 840]]),
      list: fitted([
        ['周五练胸和肩膀', 840],
        ['练腿', 600],
      ]),
      leftBefore: fitted([['周五练胸', 840]], '', 'position:relative;top:200px;opacity:0'),
      inTurn: fitted([
        ['周五练胸和肩膀', 840],
        ['练腿', 840],
      ]),
      drawn: fitted([[`<svg width="700"><rect width="300" height="100"/>${drawn}</svg>`, 0]]),
      subtitles: fitted([['练腿', 1000]]),
      edge: fitted([['周五练胸和肩膀', 100]]),
      row: fitted([['练腿', 0]], 'position:absolute;top:100px;width:400px;height:60px;overflow:hidden'),
      border: fitted([['练腿', 0, 'line-height:1.2']], 'position:absolute;width:400px;height:104px;border:12px solid'),
      card: fitted([['周五练胸 和肩膀', 100, 'width:420px;height:190px;background:#246']]), // two lines on their own
      strip: fitted([['练腿', 970, 'padding:10px;background:#246']]), // its letters alone would be clear
    }
  }, CHECKS)
  const [small] = sizes.window
  assert.ok(small! > 60 && small! * 7 <= 518, `${small}`)
  assert.deepEqual([sizes.clear, sizes.leftBefore], [[100], [100]])
  assert.deepEqual(sizes.list, [small, small])
  assert.deepEqual(sizes.inTurn, [small, Math.floor(1.2 * small!)])
  assert.ok(7 * sizes.edge[0]! * 1.04 <= 720, `${sizes.edge}, which grows by a little`)
  assert.ok(sizes.row[0]! <= 75, `${sizes.row}, which its row would cut off`)
  for (const [size] of [sizes.border, sizes.card])
    assert.ok(size! > 80 && size! < 100, `${size}, on the edge of its block`)
  assert.ok(sizes.drawn[1]! > 60 && sizes.drawn[1]! < 75, `${sizes.drawn}, wider than its box`)
  assert.ok(sizes.subtitles[0]! < 90, `${sizes.subtitles}`)
  assert.ok(sizes.strip[0]! < 90, `${sizes.strip}`)
})
