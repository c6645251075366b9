import assert from 'node:assert/strict'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import test from 'node:test'
import { speakable } from './writing-out.ts'

test('what a voice would silently leave out is written out, or refused by name', async t => {
  const voice = mkdtempSync(join(tmpdir(), 'voice-'))
  t.after(() => rmSync(voice, { recursive: true }))
  const words = [...'一二三两第天听放点百分之五十买元', ...'aimpt', 'hello', 'phone', 'map', 'wi']
  writeFileSync(join(voice, 'lexicon.txt'), words.map(word => `${word} x\n`).join(''))
  const cases = {
    第2天听2天: '第二天听两天',
    '买50%，3:15听': '买百分之五十，三点十五听',
    '听MP3，Hello AI': '听M P 三，Hello A I',
    '买iPhone15，HelloMap': '买i Phone 十五，Hello Map',
  }
  for (const [text, spoken] of Object.entries(cases)) assert.equal(speakable(text, voice), spoken)
  assert.throws(() => speakable('听ABC和Wi-Fi，$', voice), /读不出“ABC”“和”“Fi”“\$”，请改写/)
})
