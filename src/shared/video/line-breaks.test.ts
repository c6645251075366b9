import assert from 'node:assert/strict'
import { test } from 'node:test'
import { TURN } from './line-breaks.ts'
import { inTurn } from './message.ts'
import { phrases } from './subtitle-track.ts'
import { poster } from './typesetting.ts'

/** The lines of a text with marks wherever they may end, if one ends elsewhere. */
function torn(marked: string, width: number, height: number, most: number): string[] {
  const lines = poster(marked.replaceAll('|', ''), width, height, most).map(line => line.text)
  return new RegExp(`^${marked.replaceAll('|', '\\|?')}$`).test(lines.join('|')) ? [] : lines
}

test('a line never ends within a word, a count or a name, nor after what leads on', () => {
  const texts = [
    '再忙也留半小时|给自己',
    '先拿|两个保鲜盒',
    '今晚|20 分钟收碗',
    '合租|先说好三件事',
    '只有第一页|是黑的',
    '你的|第一笔存款',
    '转给|合同上的人',
    '书进大箱|搬不动',
    '休息时|一起办',
    '留 5 厘米葱白',
    '10:30上床',
    '实际年息|约 13%',
    '工资到手|先存再花',
    '写清|要决定什么',
    '红烧肉|怎么做不腻',
    '只要¥199|就能带走',
    '公里数|拍一张',
    '最后|量一量距离',
    '养老钱|转给|“孙子”',
    '最怕|你看|这三个地方',
    '评论区|见真章',
    '戚风蛋糕|为什么会塌',
    '2月5日除夕|初几上班',
    '领导说“辛苦了”|怎么回',
    '社保断缴三个月|会怎样？',
    'F和弦|按不响？',
    '半个月内|拔过牙',
    '营地费|180 元',
    '等阀落下|10–15 分钟',
    '押金|一分不少|退回来',
    '请列出|扣款明细',
    '家常菜|做法大全',
    '去找赵师傅修',
    '宝宝|头两个月',
    '喝了半杯白酒|还开车',
    '两米五的阳台|怎么封',
    '妈妈|又放了3勺糖',
    '凌晨|三点半|起床',
    '一杯二锅头|下肚',
    '放1升水|煮开',
    '专咬|带你味道的东西',
    '给奶奶|买部新手机',
    '一天掉|五十到一百根',
    '草莓|9.9元/斤|真便宜',
    '特斯拉Model 3|和Model Y',
    '从iPhone 13|换到iPhone 16',
    '我的|MacBook Pro|卡死了',
    '男/女更衣室|分开',
    '微信/支付宝|都能付',
    '坐|2号线到|人民广场',
    '小学|1-6年级|数学',
    '身高1米7|体重60',
    '老师|一对一|讲题',
  ]
  assert.deepEqual(
    texts.flatMap(text => torn(text, 950, 460, 324)),
    [],
  )
  const high = (text: string) => poster(text, 950, 1150, 540).map(line => line.text)
  assert.deepEqual(high('写着“手机有病毒”'), ['写着', '“手机有病毒”'])
  assert.deepEqual(high('为什么真的别拔'), ['为什么', '真的别拔'])
  assert.deepEqual(high('为什么总是睡不醒'), ['为什么总是', '睡不醒'])
  assert.deepEqual(torn('新鲜的|还能|放|好几天', 950, 1150, 540), [])
  for (const text of ['晾干|再收', '拍照|留证', '坐在阳台', '说真缺点', '圆脸的人', '鱼香肉丝'])
    assert.equal(high(text.replace('|', '')).join('|'), text, 'four characters fill a page two by two')
  const wide = (text: string) => poster(text, 950, 460, 324).map(line => line.text)
  assert.deepEqual(high('R1、R2比较稳'), ['R1、R2', '比较稳'])
  assert.deepEqual(high('升级大杯+3元'), ['升级大杯', '+3元'])
  assert.deepEqual(high('299元+99元两件套'), ['299元+', '99元', '两件套'])
  for (const text of [
    '大理玩三天，人均300元',
    '不是Type-C，线要单独带',
    '涨了30%吧，工资没涨',
    '米、面、油，都要提前囤',
  ])
    assert.deepEqual(wide(text), text.split('，'))
  const narrow = ['每个月白扔|80多块钱', '一百多张|照片', '直接打|人工客服', '遥控器|掉进|沙发底下']
  assert.deepEqual(
    narrow.flatMap(text => torn(text, 520, 600, 216)),
    [],
  )
})

test('what only leads on stays with what follows', () => {
  const lines = (text: string) => poster(text, 950, 460, 324).map(line => line.text.replace(/\s/, ' '))
  assert.deepEqual(lines('我脑子一热\u2002说\u2002衣服缩水了'), ['我脑子一热', '说 衣服缩水了'])
  assert.deepEqual(lines('你就问一句\u2002妈\u2002这个怎么弄？'), ['你就问一句', '妈 这个怎么弄？'])
  assert.deepEqual(lines('先笑一下，然后，走开'), ['先笑一下', '然后，走开'])
  assert.deepEqual(lines('这事\u2002我不好说\u2002你问他'), ['这事 我不好说', '你问他'])
  const said = ['他看了我一眼', '说', '你胖了'].map((text, i) => ({ text, at: [0, 1.3, 2][i]! }))
  assert.deepEqual(
    inTurn(said, 5).map(({ text, start }) => [text, start]),
    [
      ['他看了我一眼', 0],
      ['说，你胖了', 2],
    ],
  )
})

test('a loud line never says the opposite of the whole', () => {
  const loud = (text: string) =>
    poster(text, 520, 600, 216)
      .filter(line => line.loud)
      .map(line => line.text)
      .join('')
  assert.equal(loud('手机掉水里千万别放大米里'), '千万别放大米里')
  assert.equal(loud('不是所有人都适合生酮饮食'), '不是所有人都适合生酮饮食')
  assert.equal(loud('我以为他不会说爱'), '他不会说爱')
  const lines = poster('别回家以后再打', 780, 500, 300).map(line => line.text)
  assert.deepEqual(lines, ['别回家以后再打'], 'no huge 再打')
})

test('what can not be done reads as one word, and 另 stays with what follows', () => {
  const texts = ['尺码|猜不准', '衣服|洗不干净', '妈妈|不准我去', '别再|硬扛着|不开空调', '就是|另一所|学校']
  assert.deepEqual(
    texts.flatMap(text => torn(text, 520, 600, 216)),
    [],
  )
})

test('a subtitle never parts what belongs together, in sentences of any length', () => {
  const sentences = [
    '把揉好的面团|放在案板上|用两只手|使劲打一打|它就会|变得光滑',
    '我们|从早上八点半|一直等到|下午三点二十|才见到了|那位大夫',
    '出摊时间|是|7:00至9:30|和|17:00至20:00|下雨不出',
    '剪视频|的话|我一般|都用|Final Cut Pro|或者剪映',
    '高速上|时速|超过|120km/h|就会|被扣分|罚款',
    '在日本|吃|一碗拉面|大概|要花|1000日元|也就是|50块钱',
    '医生说|头三个月|每天|只能喝|两杯咖啡|而且|不能在空腹的时候喝',
  ]
  for (const marked of sentences) {
    const parts = phrases(marked.replaceAll('|', '')).join('|')
    assert.match(parts, new RegExp(`^${marked.replaceAll('|', '\\|?')}$`))
  }
})

test('a text that says where its lines may end breaks there', () => {
  const texts = [
    '后来|我换了个说法',
    '当孩子面|说她',
    '恰恰相反|是你在水里|没把气吐完',
    '你了不了解|自己',
    '别等房东开口|先把押金条|拍照存好',
  ]
  for (const text of texts) {
    const lines = poster(text.replaceAll('|', TURN), 950, 1150, 540).map(line => line.text)
    assert.match(lines.join('|'), new RegExp(`^${text.replaceAll('|', '\\|?')}$`))
  }
})
