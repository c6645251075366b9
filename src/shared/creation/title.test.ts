import assert from 'node:assert/strict'
import { test } from 'node:test'
import { creationTitle } from './title.ts'

test('a title that is taken from a script never ends within an amount or a word', () => {
  const titles = {
    'iPhone 17 Pro降价了，现在只要5999元，先别急着买。': 'iPhone 17 Pro降价了，现在只要',
    'MacBook Air M4，16GB+512GB，现在¥6,499': 'MacBook Air M4',
    我花了三个月时间终于把这套老房子装修好了一共花了十五万: '我花了三个月时间终于把这套老房子装修好了一共花了',
    '我刚毕业的时候在北京的一家公司上班每月工资8000-10000元': '我刚毕业的时候在北京的一家公司上班每月工资',
    小区门口那家开了很多年的面馆今天所有的面都只打5折: '小区门口那家开了很多年的面馆今天所有的面都只打',
    '今天很好。我们出发': '今天很好',
  }
  for (const [script, title] of Object.entries(titles)) assert.equal(creationTitle({ script }), title)
})
