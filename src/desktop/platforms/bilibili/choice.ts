import type { BilibiliChoice } from '../../../shared/publishing/account.ts'
import { NO_STATEMENT } from '../../../shared/publishing/settings.ts'
import type { PublishRun } from '../engine/publish-run.ts'
import { optionsOf } from './draft.ts'

export interface CheckedChoice {
  /** The names under which the page offers them. */
  partition: string
  statement: { name: string; isDeclared: boolean }
}

/** Where the post is filed and what is declared of it, if that is what the platform offers this account. */
export function checkedChoice(run: PublishRun): CheckedChoice {
  const { choices: offered } = run
  if (!offered) throw new Error('尚未取得此账号的B站分区和创作声明，请刷新投稿选项后继续')
  const { draft } = run.delivery
  const { partitionId, creationStatementId } = optionsOf(draft)
  const find = (list: BilibiliChoice[], wanted?: string) => list.find(({ id }) => String(id) === wanted)?.name
  const partition = find(offered.partitions, partitionId)
  const isDeclared = creationStatementId !== NO_STATEMENT
  const name = find(offered.statements, creationStatementId) ?? ''
  if (!partition || (isDeclared && !name)) throw new Error('B站分区或声明未与当前账号核对')
  if (draft.settings.declaration === 'ai' && !/AI|人工智能/i.test(name)) throw new Error('请选择B站官方AI创作声明')
  return { partition, statement: { name, isDeclared } }
}
