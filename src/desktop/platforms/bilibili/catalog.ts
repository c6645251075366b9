/*
 * Fetches the partitions, statements and switches that 哔哩哔哩 offers an account and puts them into
 * one catalog. The requests go through ask one after another, and each parsed answer goes to the
 * reader for its kind. A failed or malformed list of partitions or statements rejects the whole
 * catalog, whereas failed permissions just come out empty.
 */
import type { BilibiliCatalog, BilibiliChoice, BilibiliPermission } from '../../../shared/publishing/account.ts'
import { isPartition, isStatement } from '../../../shared/publishing/settings.ts'
import type { SessionResponse } from '../../browser/session-request.ts'
import type { PlatformSettings } from '../engine/settings.ts'

// What 哔哩哔哩 lets an account choose from: where a post is filed, what is declared of it, and which switches there are.

type Row = Record<string, unknown>
interface Answer {
  code?: unknown
  data?: { type_list?: Row[]; neutral_mark?: { mark_list?: Row[] } } & Row
}

const isName = (name: string, longest: number) => name.length > 0 && name.length <= longest && !/\p{Cc}/u.test(name)

/** A list that isn't as it should be counts as none: what was known before is better. */
function choices(
  rows: Row[] | undefined,
  what: string,
  { most, name, longest, fits }: { most: number; name: string; longest: number; fits(id: string): boolean },
): BilibiliChoice[] {
  if (!Array.isArray(rows) || !rows.length || rows.length > most) throw new Error(`B站${what}列表暂不可用`)
  // A missing name becomes empty text, which isName then refuses. Ids become text because
  // checkedChoice compares them as text.
  const found = rows.map(row => ({ id: String(row.id ?? ''), name: String(row[name] ?? '').trim() }))
  // An id or a name that occurs twice would make a choice ambiguous, so one repeated or unfit row
  // rejects the whole list.
  const isOnce = (key: 'id' | 'name') => new Set(found.map(one => one[key])).size === found.length
  if (!found.every(one => fits(one.id) && isName(one.name, longest)) || !isOnce('id') || !isOnce('name'))
    throw new Error(`B站${what}列表格式已变化`)
  return found
}

const partitionsIn = ({ code, data }: Answer): BilibiliChoice[] =>
  choices(code === 0 ? data?.type_list : undefined, '分区', {
    most: 500,
    name: 'name',
    longest: 100,
    fits: isPartition,
  })

const statementsIn = ({ code, data }: Answer): BilibiliChoice[] =>
  choices(code === 0 ? data?.neutral_mark?.mark_list : undefined, '创作声明', {
    most: 100,
    name: 'content',
    longest: 300,
    fits: isStatement,
  })

const permissionFields: Record<BilibiliPermission, string> = {
  privateVisibility: 'can_only_self',
  allowComment: 'reply',
  allowDanmaku: 'danmu',
  selectedComments: 'selected_comment',
  dolby: 'dolby',
  hiRes: 'lossless_music',
}

/**
 * Keeps only switches answered with true, false, 0 or 1, so that an unknown one is left out
 * instead of passing for off. With reply 1, dolby 0 and danmu "1" the result is allowComment true
 * and dolby false, without allowDanmaku.
 */
function permissionsIn({ code, data = {} }: Answer): BilibiliCatalog['permissions'] {
  const told = Object.entries(permissionFields).filter(([, field]) =>
    [true, false, 0, 1].includes(data[field] as never),
  )
  return code === 0 ? Object.fromEntries(told.map(([name, field]) => [name, Boolean(data[field])])) : {}
}

export async function bilibiliCatalog(
  { bilibili }: PlatformSettings,
  request: (url: string) => Promise<SessionResponse>,
): Promise<BilibiliCatalog> {
  // A failed request, another status and unreadable JSON all end in the same error.
  const ask = async (path: string): Promise<Answer> => {
    const failed = () => new Error('B站投稿选项加载失败')
    const answer = await request(`https://${bilibili.hosts.creator}/x/vupre/web/archive/${path}`).catch(() => undefined)
    if (answer?.status !== 200) throw failed()
    try {
      // A body of null becomes an empty answer; its code isn't 0, so the readers treat it as a
      // refusal.
      return JSON.parse(answer.body.toString()) ?? {}
    } catch {
      throw failed()
    }
  }
  const partitions = partitionsIn(await ask('human/type2/list'))
  const statements = statementsIn(await ask('pre?lang=ch'))
  // Without them only what every account has can be chosen.
  const permissions = await ask('white')
    .then(permissionsIn)
    .catch(() => ({}))
  return { partitions, statements, permissions }
}
