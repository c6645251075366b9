/*
 * Runs one draft through `postText` for all five platforms and compares whole strings, so a
 * changed blank or line break fails too.
 */
import assert from 'node:assert/strict'
import test from 'node:test'
import { aDraft } from '../../../test/platforms/delivery.ts'
import type { PlatformId } from './platforms.ts'
import { postText } from './post-text.ts'

test('the user sees what each platform makes of a text before it is posted', () => {
  // The last paragraph repeats the only tag: 小红书 drops it before adding the tag, while 视频号 and
  // 哔哩哔哩 show it twice.
  const draft = aDraft({ title: '咖啡', description: '学C#语言\n见 a.cn/b#c\n\n#手冲', tags: ['手冲'] })
  const texts: [PlatformId, string, { byForm: boolean }?][] = [
    ['douyin', '学C 见 a.cn/b #手冲'],
    ['kuaishou', '咖啡\n学C 见 a.cn/b\n#手冲'],
    ['kuaishou', '咖啡\n学C#语言\n见 a.cn/b#c\n\n#手冲\n#手冲', { byForm: true }],
    ['channels', '学C#语言\n见 a.cn/b#c\n\n#手冲\n#手冲'],
    ['xiaohongshu', '学C#语言\n见 a.cn/b#c\n#手冲'],
    ['bilibili', '学C#语言\n见 a.cn/b#c\n\n#手冲\n#手冲'],
  ]
  for (const [platform, text, way] of texts) assert.equal(postText(platform, draft, way), text, platform)
})
