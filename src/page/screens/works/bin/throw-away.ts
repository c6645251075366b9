import { save } from '../../../frame/run.ts'
import { selectedWorkIds, visibleCompletedWorks } from '../../../frame/works.ts'
import { refresh } from '../../../frame/workspace.ts'
import { kesto } from '../../../host/adapter.ts'
import { kestoConfirm } from '../../../kit/confirm.ts'
import { listed } from '../../../kit/format.ts'
import { status } from '../../../kit/notice.ts'
import { fresh } from '../../../kit/scope.ts'
import { shell } from '../../../state/shell-state.ts'
import { project, session } from '../../publishing/scope.ts'
import { workDisplayName } from '../work-facts.ts'

/** Moves works to the recycle bin: the ticked ones, or those that are given. */
export async function throwAway(given?: string[]): Promise<void> {
  const { projectId } = shell
  const ids = given ?? selectedWorkIds()
  if (!ids.length) return
  const mine = <T>(answer: Promise<T>) => fresh(answer, session, project)
  const isWanted = () => {
    const there = new Set(visibleCompletedWorks().map(({ id }) => id))
    return ids.every(id => there.has(id)) && (!!given || selectedWorkIds().join() === ids.join())
  }

  await mine(save())
  const { token, references } = await mine(kesto.previewArchiveLibrary(projectId, 'work', ids))
  const works = visibleCompletedWorks().filter(({ id }) => ids.includes(id))
  const message = [
    `将${given ? ' ' : '所选 '}${ids.length} 部作品移入回收站？`,
    ...listed(works.map(workDisplayName), '部作品'),
    '原文件会保留，可从回收站恢复。',
    ...(references.length
      ? ['以下引用将同时移除，恢复时不会覆盖后来的编辑：', references.map(({ name }) => name).join('、')]
      : []),
  ].join('\n')
  const { response } = await mine(kestoConfirm({ title: '移入回收站', message, buttons: ['取消', '移入回收站'] }))
  if (response !== 1 || !isWanted()) return

  await mine(kesto.archiveLibrary(projectId, 'work', ids, token))
  for (const id of ids) shell.selectedWorkIds.delete(id)
  if (ids.includes(shell.outputPreview)) shell.outputPreview = ''
  await refresh()
  status('已移入回收站，原文件已保留', 'done')
}
