import { complaints } from '../../../shared/publishing/rules.ts'
import { flatText } from '../engine/flat-text.ts'
import type { PublishPage, PublishRun } from '../engine/publish-run.ts'
import { pause, waitFor } from '../engine/waiting.ts'
import { type CheckedChoice, checkedChoice } from './choice.ts'
import { AUTHORISED, optionsOf } from './draft.ts'
import { call, probe } from './page-calls.ts'
import type { ArchivePageState } from './page-state.ts'
import { typeField } from './text-step.ts'

// Where a post is filed, what is declared of it, and who may see it.

/** Of an original work without anything to declare the page says instead that nobody may repost it. */
const shownStatement = ({ statement }: CheckedChoice, copyright?: string) =>
  copyright === 'original' && !statement.isDeclared ? AUTHORISED : statement.name

/** What else on the form isn't as the draft has it. */
export function settingsIssues(run: PublishRun, { settings }: ArchivePageState): string[] {
  const { draft } = run.delivery
  const { copyright, source = '' } = optionsOf(draft)
  const choice = checkedChoice(run)
  return complaints([
    [settings.partitionOpen || flatText(settings.partition) !== flatText(choice.partition), 'B站分区尚未确认'],
    [
      settings.statementOpen !== false || settings.statement !== shownStatement(choice, copyright),
      'B站创作声明尚未确认',
    ],
    [settings.copyright !== copyright, 'B站原创或转载选择尚未确认'],
    [copyright === 'repost' && flatText(settings.source) !== flatText(source), 'B站转载来源尚未确认'],
    // Accounts that can't choose post for everybody.
    [(settings.visibility || 'public') !== (draft.settings.visibility || 'public'), 'B站可见范围尚未确认'],
    [settings.scheduled, '请在B站页面核对定时发布时间'],
    [settings.coverTest, '请关闭B站多封面测试，再按本次选定的主封面投稿'],
  ])
}

export async function applySettings(run: PublishRun, page: PublishPage): Promise<string[]> {
  await run.refreshChoices()
  const choice = checkedChoice(run)
  const { partition, statement } = choice
  const { copyright, source = '' } = optionsOf(run.delivery.draft)
  const click = async (control: string, issue: string) => {
    if (!(await call(page, 'clickMarked', control))) throw new Error(issue)
    await pause(run, 200)
  }
  const pick = async (list: 'partition' | 'statement', name: string, issue: string) => {
    if (!(await call(page, 'choose', { list, name }))) throw new Error(issue)
    await pause(run, 200)
  }
  /** The list may still be closing from the last click; one more would open it again. */
  const bringStatements = async (open: boolean) => {
    const { settings } = await settled(run)
    if (settings.statementOpen !== open) await click('statement', 'B站创作声明选择器未能唯一识别')
    if ((await settled(run)).settings.statementOpen !== open)
      throw new Error(`B站创作声明下拉${open ? '打开' : '关闭'}尚未确认`)
  }

  const { settings } = await probe(run)
  if (settings.nested) throw new Error('所选官方分区缺少父级目录，请刷新分区后继续')
  if (flatText(settings.partition) !== flatText(partition)) {
    await click('category', 'B站分区选择器未能唯一识别')
    await pick('partition', partition, '所选B站官方分区未能唯一识别')
  }
  if (settings.statement !== shownStatement(choice, copyright) || settings.copyright !== copyright) {
    await bringStatements(true)
    await pick('statement', statement.name, '所选B站创作声明未能唯一识别')
    if (copyright === 'original' && (await settled(run)).settings.copyright !== 'original') {
      await bringStatements(true)
      await click('original', 'B站原创授权声明无法选择')
    }
    await bringStatements(false)
  }
  if (copyright === 'repost') await run.typing(() => typeField(run, page, 'source', source.trim()))
  await chooseVisibility(run, click)
  return []
}

/** Twice the same. */
async function settled(run: PublishRun): Promise<ArchivePageState> {
  let last: boolean | undefined
  const found = await waitFor(run, { every: 100, limit: 4000 }, async () => {
    const state = await probe(run)
    const { statementOpen: open } = state.settings
    const holds = open !== undefined && open === last
    last = open
    return holds && state
  })
  if (!found) throw new Error('B站创作声明控件尚未确认')
  return found
}

async function chooseVisibility(run: PublishRun, click: (control: string, issue: string) => Promise<void>) {
  const wanted = run.delivery.draft.settings.visibility || 'public'
  if ((await probe(run)).settings.moreClosed) await click('more-settings', 'B站更多设置入口未能唯一识别')
  const { visibility } = (await probe(run)).settings
  if (visibility === wanted || (!visibility && wanted === 'public')) return
  await click(`visibility-${wanted}`, 'B站可见范围控件无法确认')
}
