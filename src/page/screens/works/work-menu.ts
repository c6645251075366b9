import { run } from '../../frame/run.ts'
import { refresh } from '../../frame/workspace.ts'
import { deleteLocal } from '../../host/deletion.ts'
import { kestoConfirm } from '../../kit/confirm.ts'
import { type MenuItem, openMenu } from '../../kit/menu.ts'
import { status } from '../../kit/notice.ts'
import { exportBundle, exportVideo, showExportPicker } from '../../player/exports.ts'
import type { Work } from '../../state/types.ts'
import { openCreation } from '../creator/list/opening.ts'
import { recordOf } from '../creator/state.ts'
import { workDisplayName } from './work-facts.ts'

async function removeWork(work: Work): Promise<void> {
  const name = workDisplayName(work)
  const { response } = await kestoConfirm({
    title: '删除作品？',
    message: recordOf(work.creationId ?? '')
      ? `“${name}”将从我的作品中移除。它的创作保留，可以从那里重新保存。`
      : `“${name}”的视频文件将从本机删除，无法恢复。`,
    buttons: ['取消', '删除'],
    type: 'warning',
  })
  if (response !== 1) return
  await deleteLocal('work', work.id)
  await refresh()
  status('作品已删除', 'done')
}

/** What can be done with one work beside publishing it. An imported one has only its file. */
export function openWorkMenu(anchor: HTMLElement, work: Work): void {
  const { creationId = '', outputId, sourceKind } = work
  const item = (name: string, icon: MenuItem['icon'], act: (work: Work) => unknown, danger = false): MenuItem => ({
    ...{ name, icon, danger },
    choose: () => void run(async () => act(work)),
  })
  openMenu(anchor, '作品操作', [
    ...(recordOf(creationId) ? [item('打开创作', 'pencil-line', () => openCreation(creationId))] : []),
    ...(outputId && sourceKind === 'talk' ? [item('导出视频', 'download', exportVideo)] : []),
    ...(outputId && sourceKind !== 'talk'
      ? [item('导出完整文件', 'download', exportBundle), item('单独导出', 'layers', showExportPicker)]
      : []),
    ...(outputId ? [item('删除作品', 'trash-2', removeWork, true)] : []),
  ])
}
