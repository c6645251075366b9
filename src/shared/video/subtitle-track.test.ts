import assert from 'node:assert/strict'
import { test } from 'node:test'
import { withFigures, withPauses } from './pauses.ts'
import { presets } from './subtitle-styles.ts'
import { cleanText } from './subtitle-text.ts'
import { captionOf, fromCues, layout, phrases, validate } from './subtitle-track.ts'
import { widthOf } from './typesetting.ts'

test('punctuation goes and numbers stay readable', () => {
  const cases = {
    '价格：¥1,299.5元！': '价格¥1299点5元',
    '1-2': '1至2',
    '-5': '负5',
    '１／２勺，２－３次': '１／２勺２至３次',
    '5%-10%，¥5-¥10，3元~5元': '5%至10%¥5至¥10 3元至5元',
    '8,000-10,000元，¥2,999-¥3,499': '8000至10000元¥2999至¥3499',
    '满300元-50元': '满300元-50元',
    '哈尔滨1月-20度': '哈尔滨1月-20度',
    '阳台1米×2米，¥199→¥99': '阳台1米×2米¥199→¥99',
    '5元—10元，¥9/斤，3次/周': '5元至10元¥9/斤3次/周',
    '周一-周五，三～五天，早晚/饭后': '周一-周五三～五天早晚/饭后',
    '299元+99元，牛奶+2勺糖，粉丝10万+': '299元+99元牛奶+2勺糖粉丝10万+',
    '1斤=500克，利润=收入-成本': '1斤=500克利润=收入-成本',
    '=== 开场 ===，→ 第一步': '开场 第一步',
    '89㎡-120㎡，1.2万/㎡，年龄≥18岁': '89㎡至120㎡1点2万/㎡年龄≥18岁',
    'i5-13400F，血氧<93%': 'i5-13400F血氧<93%',
    '+5': '正5',
    '50%': '50%',
    '大人1~2片，孩子1/2片': '大人1~2片孩子1/2片',
    '8:30开门，9:00-18:30营业': '8:30开门9:00至18:30营业',
    '7:30-12:00，22:30-6:00': '7:30至12:00 22:30至6:00',
    '白醋和水1:3，3×5=15': '白醋和水1:3 3×5=15',
    '拨400-800-1234或010-62345678': '拨400-800-1234或010-62345678',
    '拨021-5888 1234': '拨021-5888 1234',
    '血糖3.9-6.1': '血糖3点9至6点1',
    '2026-10-01出发': '2026-10-01出发',
    '按 Ctrl+; 再按Ctrl+E': '按 Ctrl+; 再按Ctrl+E',
    '用GPT-4写C++17，i++和++i': '用GPT-4写C++17 i++和++i',
    '100km/h': '100km/h',
    '第1、2步': '第1 2步',
    '满100+，再减': '满100+再减',
    '约.5秒': '约5秒',
    ' 一\n\n 二  ': '一 二',
    '“你好”👋 <b>': '你好 b',
  }
  for (const [raw, shown] of Object.entries(cases)) assert.equal(cleanText(raw), shown, raw)
})

test('phrases end with their sentence and are cut between words', () => {
  assert.deepEqual(phrases('今天很好。我们出发！'), ['今天很好', '我们出发'])
  assert.deepEqual(phrases('a'.repeat(40)), ['a'.repeat(16), 'a'.repeat(16), 'a'.repeat(8)])
  assert.deepEqual(phrases('早上8:30吃1,299粒？按Ctrl+;保存'), ['早上8:30吃1299粒', '按Ctrl+;保存'])
  assert.deepEqual(phrases('支持 iPhone, iPad, Mac'), ['支持 iPhone', 'iPad Mac'])
  assert.deepEqual(phrases('血肌酐的正常值一般是在44.2-97.3μmol/L这个范围'), [
    '血肌酐的正常值一般是在',
    '44点2至97点3μmol/L',
    '这个范围',
  ])
  assert.deepEqual(phrases('早餐7:00-10:00(周末到10:30)，凭房卡用餐'), ['早餐7:00至10:00', '周末到10:30凭房卡用餐'])
  assert.deepEqual(phrases('医生说，正常血压是90-120/60-80mmHg'), ['医生说正常血压是', '90至120/60至80mmHg'])
  assert.deepEqual(phrases('私教课（60分钟/节）200-350元，新会员第1节免费'), [
    '私教课',
    '60分钟/节200至350元',
    '新会员第1节免费',
  ])
  assert.deepEqual(phrases('这款耳机现在的价格是¥299～¥399很划算'), ['这款耳机现在的价格', '是¥299至¥399很划算'])
  assert.deepEqual(phrases('Nice to meet you, how have you been?'), ['Nice to meet you', 'how have', 'you been'])
  assert.equal(phrases('要填今天的日期只要按住Ctrl+;就会自动出现在单元格里面')[1], '只要按住Ctrl+;')
  const long = '很多人第一次使用这个产品的时候都会觉得操作界面特别简单清楚明白'
  const cut = phrases(long)
  assert.equal(cut.join(''), long)
  assert.ok(cut.every(phrase => phrase.length <= 16))
  assert.ok(!cut.some(phrase => phrase.endsWith('产')), 'a word is not torn apart')
  const endless = long.repeat(100) // as somebody dictates it
  assert.equal(phrases(endless).join(''), endless)
})

test('phrases end where a speaker pauses, about equally long, and none with what leads to the next', () => {
  const sentences = [
    ['租房有三个坑，第一，押金不写清楚，', '第二，家具坏了没拍照，', '第三，水电表没抄底数。'],
    [
      '退票是要扣钱的：',
      '开车前八天以上，不收手续费；',
      '四十八小时以上，扣百分之五；',
      '不到二十四小时，扣百分之二十。',
    ],
    ['开车前改签一分钱都不收，', '日期、车次都能换。'],
    ['他说：那挺合适的，', '我做过的项目您也看了。'],
    ['转让费三万，房租押一付三，一万六，', '设备买的二手，八千，加上装修和证件，', '一共六万出头。'],
  ]
  for (const parts of sentences) assert.deepEqual(phrases(parts.join('')), parts.map(cleanText))
})

test('each phrase is shown while its own characters are spoken', () => {
  const split = [
    { start: 0, end: 2, text: '价格3.' },
    { start: 2, end: 4, text: '5元。' },
  ]
  assert.deepEqual(fromCues(split), [{ id: 'subtitle-0', text: '价格3点5元', start: 0, end: 4, x: 50, y: 88 }])

  const [first, second] = fromCues([{ start: 1, end: 3, text: '一二三四。五六！' }])
  assert.deepEqual([first!.start, first!.end, second!.start, second!.end], [1, 2.333, 2.333, 3])

  const route = [
    { start: 0, end: 6, text: '北京-天津-济南-南京-上海-杭州。' },
    { start: 6, end: 8, text: '一共玩九天八晚。' },
  ]
  assert.equal(fromCues(route).at(-1)!.start, 6, 'a sign that is lost between two phrases takes no time')

  const longer = fromCues([{ start: 0, end: 1, text: '一二三' }], '！！\n一二。三。四五六。')
  assert.deepEqual(
    longer.map(cue => cue.id),
    ['subtitle-0', 'subtitle-1'],
    'what is never spoken is not shown',
  )
})

test('an edited track is checked cue by cue', () => {
  const cue = { text: '第一句', start: 0, end: 1 }
  const [checked] = validate([{ ...cue, text: ' 第一句，\n好！', style: { presetId: 'title' } }], 2)
  assert.equal(checked!.text, '第一句， 好！', 'marks stay')
  assert.equal(checked!.style!.size, 56)
  assert.equal(validate([cue, { ...cue, start: 0.9995, end: 2.0005 }], 2).length, 2)

  const refused = (entry: object) =>
    assert.throws(
      () => validate([cue, { ...cue, start: 1, end: 2, ...entry }], 2),
      /^Error: 第 2 条字幕请控制在16字以内/,
    )
  for (const entry of [
    { start: 0.998 },
    { end: 2.002 },
    { end: 1 },
    { text: '！' },
    { text: '一'.repeat(17) },
    { x: 9 },
    { y: 96 },
    { start: Number.NaN },
  ])
    refused(entry)
  assert.throws(() => validate({}, 2), { message: '字幕轨道无效' })
  assert.throws(() => validate([null], 2), { message: '字幕文字无效' })
})

test('a subtitle stays inside the frame wherever it stands', () => {
  const ten = { text: '一二三四五六七八九十', x: 50, y: 95, style: undefined }
  const large = { ...presets[0]!, size: 96 }
  assert.ok(Math.abs(layout(ten, 1920, 1080, large).fontSize - 104 / 1.4) < 1e-9)
  assert.equal(layout({ ...ten, x: 10 }, 1920, 1080).width, 20)
  for (const x of [10, 20, 50, 90])
    for (const y of [5, 30, 95]) {
      const box = layout({ text: '再忙也留半小时给自己和家里人', x, y }, 1080, 1920, large)
      const wide = Math.max(...box.lines.map(widthOf)) * box.fontSize
      assert.ok(
        wide <= (1080 * box.width) / 100 && box.lines.length * 1.4 * box.fontSize <= 2 * Math.min(y, 100 - y) * 19.2,
      )
      assert.ok(box.fontSize > 20, `${x} ${y}: ${box.fontSize}`)
    }
})

test('the style of a cue covers that of the preset', () => {
  const [checked] = validate([{ text: '一', start: 0, end: 1, style: { presetId: 'pink', shadow: 8 } }], 2)
  const { style, lines } = captionOf(
    { ...checked!, text: '很多人第一次使用都会觉得很简单', x: 30 },
    presets[0],
    540,
    960,
  )
  assert.deepEqual([style.color, style['font-weight'], style.background], ['#FFC3DB', '700', '#553147C4'])
  assert.match(style['font-family']!, /^"Heiti SC",.*Noto Sans CJK SC/)
  assert.deepEqual([style['-webkit-text-stroke'], style['text-shadow']], ['2.5px #553147', '0 2px 4px #000000'])
  assert.deepEqual(lines, ['很多人第一次使用', '都会觉得很简单'], 'lines break between words')
})

test('where the script has a mark, a subtitle is drawn with a gap, and breaks there first', () => {
  const cues = [
    { start: 0, end: 2, text: '磨得像面粉，水走' },
    { start: 2, end: 5, text: '不动，越泡越涩。要 1,299.5 元，对吗？Wi-Fi 连 Type-C。' },
  ]
  const drawn = withPauses([...fromCues(cues), { ...fromCues(cues)[0]!, text: '我自己写的' }], cues)
  assert.deepEqual(
    drawn.map(({ text }) => text.replaceAll('\u2002', '_')),
    ['磨得像面粉_水走不动_越泡越涩', '要 1299.5 元_对吗', 'Wi-Fi 连 Type-C', '我自己写的'],
  )
  for (const text of ['3.醋放1.5勺。', '3. 醋放1.5勺。']) {
    const step = [{ start: 0, end: 2, text }]
    assert.equal(withPauses(fromCues(step), step)[0]!.text, '3\u2002醋放1.5勺')
  }
  const priced = [{ start: 0, end: 2, text: '承重20kg，¥89，省5%，划算。' }]
  assert.equal(withPauses(fromCues(priced), priced)[0]!.text, '承重20kg\u2002¥89\u2002省5%\u2002划算')
  const pills = [{ start: 0, end: 2, text: '每次0.25g(1/2片)。' }]
  assert.equal(withPauses(fromCues(pills), pills)[0]!.text, '每次0.25g\u20021/2片')
  const rooms = [{ start: 0, end: 2, text: '主卧（带阳台）1800元。' }]
  assert.equal(withPauses(fromCues(rooms), rooms)[0]!.text, '主卧\u2002带阳台\u20021800元')
  const ages = [{ start: 0, end: 2, text: '年龄≥18岁、≤60岁。' }]
  assert.equal(withPauses(fromCues(ages), ages)[0]!.text, '年龄≥18岁\u2002≤60岁')
  const signs = [{ start: 0, end: 4, text: '省50%，¥99带走。客厅30㎡，¥3500。珍珠（任选）+1元。学C++，30天就够。' }]
  assert.deepEqual(
    withPauses(fromCues(signs), signs).map(({ text }) => text.replaceAll('\u2002', '_')),
    ['省50%_¥99带走', '客厅30㎡_¥3500', '珍珠_任选_+1元', '学C++_30天就够'],
  )
  const own = { ...fromCues(rooms)[0]!, text: '主卧，带阳台！1800元' }
  assert.equal(withPauses([own], rooms)[0]!.text, '主卧，\u2002带阳台！\u20021800元', 'no line begins with a mark')
  const rare = [{ start: 0, end: 2, text: '𠮷野家，39.9元。' }]
  assert.equal(withPauses(fromCues(rare), rare)[0]!.text, '𠮷野家\u200239.9元')
  const price = [{ start: 0, end: 2, text: '早上8点30分，只要39.9元。' }]
  const [edited] = withFigures(fromCues(price), price)
  assert.equal(edited!.text, '早上8点30分只要39.9元', 'whoever corrects it reads the price of the film')
  for (const text of ['早上8点30分只要49.9元', '早上8点30分 只要39.9元！', '早上8:30-9:00'])
    assert.equal(withPauses([{ ...edited!, text }], price)[0]!.text, text)
  const { lines } = captionOf({ ...drawn[0]!, x: 25 }, undefined, 1080, 1920)
  assert.deepEqual(lines, ['磨得像面粉', '水走不动 越泡越涩'.replace(' ', '\u2002')])
})
