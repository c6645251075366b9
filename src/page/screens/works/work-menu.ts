import { run } from '../../frame/run.ts'
import { type MenuItem, openMenu } from '../../kit/menu.ts'
import { exportBundle, exportVideo, showExportPicker } from '../../player/exports.ts'
import type { Work } from '../../state/types.ts'
import { openCreation } from '../creator/list/opening.ts'
import { recordOf } from '../creator/state.ts'
import { throwAway } from './bin/throw-away.ts'

/** What can be done with one work beside publishing it. An imported one has only its file. */
export function openWorkMenu(anchor: HTMLElement, work: Work): void {
  const { creationId = '', outputId, sourceKind } = work
  const item = (name: string, icon: MenuItem['icon'], act: (work: Work) => unknown, danger = false): MenuItem => ({
    name,
    icon,
    danger,
    choose: () => void run(async () => act(work)),
  })
  openMenu(anchor, '作品操作', [
    ...(recordOf(creationId) ? [item('打开创作', 'pencil-line', () => openCreation(creationId))] : []),
    ...(outputId && sourceKind === 'talk' ? [item('导出视频', 'download', exportVideo)] : []),
    ...(outputId && sourceKind !== 'talk'
      ? [item('导出完整文件', 'download', exportBundle), item('单独导出', 'layers', showExportPicker)]
      : []),
    item('移入回收站', 'trash-in', ({ id }) => throwAway([id]), true),
  ])
}
