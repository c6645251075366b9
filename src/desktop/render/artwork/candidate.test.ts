import assert from 'node:assert/strict'
import { test } from 'node:test'
import { applyRepair, normalizeImages, parseContent, validate } from './candidate.ts'

const sound = { html: '<div id="a"></div>', css: '#a{opacity:0}', js: "tl.to('#a',{opacity:1},0)" }
const check = (change: object) => validate({ ...sound, ...change }, [{ id: 'material-1' }])

test('a drawing brings nothing but shapes, texts and the chosen pictures', () => {
  const tags = '专属动效包含未经允许的标签或资源'
  const outward = '专属动效引用了外部资源或独立动画'
  for (const [change, message] of [
    [{ html: 'x'.repeat(100_001) }, '专属动效的html缺失或过长'],
    [{ css: '  ' }, '专属动效的css缺失或过长'],
    [{ html: '<a>去</a>' }, tags],
    [{ html: '< / SCRIPT >' }, tags],
    [{ html: '<p onclick = "x">' }, tags],
    [{ html: '<img data-src="x">' }, tags],
    [{ html: '<svg><use href="b.svg#c"/></svg>' }, outward],
    [{ html: '<svg><use xlink:href= //b.cn/c /></svg>' }, outward],
    [{ css: 'p{background:url("data:image/png,x")}' }, outward],
    [{ css: 'p{animation : x 1s}' }, outward],
    [{ css: '@import "x"' }, outward],
    [{ html: "<img data-asset='material-2'>" }, '专属动效引用了未选择的素材'],
  ] as const)
    assert.throws(() => check(change), { message })
  assert.throws(() => validate('text', []), { message: '专属动效结构无效' })

  const accepted = check({
    html: '<animate/><svg><use href="#b"/><img data-asset="material-1"></svg><img data-asset="material-1">',
    css: 'p{fill:url( "#b" );transition:opacity 1s}',
    concept: '水'.repeat(2000),
  })
  assert.deepEqual([accepted.assetIds, accepted.concept.length], [['material-1'], 1000])
  assert.ok(check({ html: 'x'.repeat(100_000) }))
})

test('a script only draws on the timeline that it is given', () => {
  const capability = (name: string) => `专属动效使用了不支持的宿主能力 ${name}`
  for (const [js, message] of [
    ['const tl = 1', '禁止创建新的时间轴，请直接使用宿主tl'],
    ['gsap.timeline()', '禁止创建新的时间轴，请直接使用宿主tl'],
    ['for (let i = 0; ; i++) ;', '请使用有界循环制作图形'],
    ['if (1) { while (i < 3) i++ }', '请使用有界循环制作图形'],
    ['top', capability('top')],
    ['window.top', capability('top')],
    ['stage.parent', capability('parent')],
    ['({ fetch })', capability('fetch')],
    ['({ [location]: 1 })', capability('location')],
    ['a(b[eval])', capability('eval')],
    ["import('x')", capability('ImportExpression')],
  ] as const)
    assert.throws(() => check({ js }), { message })
  assert.throws(() => check({ js: 'tl.to(' }), SyntaxError)
  assert.throws(() => check({ js: '})();(function(){' }), SyntaxError)
  for (const js of ['a.style.top = 0', "({ top: 1, parent: 'fetch' }) // eval", 'for (let i = 0; i < 3; i++) ;'])
    assert.ok(check({ js }))
})

test('corrections change exactly the places that they name', () => {
  const content = `\`\`\`json\n${JSON.stringify({ ...sound, concept: '一' })}\n\`\`\``
  const edit = (find: string, replace: string, field = 'css') => ({ field, find, replace })
  const repaired = applyRepair(content, { edits: [edit('opacity:0', 'top:$&'), edit('$&', '1px')] })
  assert.deepEqual(parseContent(repaired), { ...sound, concept: '一', css: '#a{top:1px}' })
  for (const [edits, message] of [
    [[], '动效修正未提供有效修改'],
    [Array(33).fill(edit('a', 'b')), '动效修正未提供有效修改'],
    [[edit('一', '二', 'concept')], '动效修正格式无效'],
    [[edit('', 'b')], '动效修正格式无效'],
    [[edit('div', 'p', 'html')], '动效修正未准确定位原代码'],
    [[edit('nothing', 'p')], '动效修正未准确定位原代码'],
    [[edit('#a', '#a')], '动效修正没有改变代码'],
  ] as const)
    assert.throws(() => applyRepair(content, { edits }), { message })
})

test('images directly in a drawing become images of the drawing', () => {
  const html = `<svg viewBox="0 0 9 9"><!-- <img> --><IMG data-asset='a>b' /></img><foreignObject><img x></foreignObject><img y></svg><img z>`
  assert.equal(
    normalizeImages(html),
    `<svg viewBox="0 0 9 9"><!-- <img> --><image data-asset='a>b' /><foreignObject><img x></foreignObject><image y/></svg><img z>`,
  )
})
