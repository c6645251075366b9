import { estimate } from '../../../shared/account/pricing.ts'
import { hashFile } from '../../base/digest.ts'
import { probe } from '../../base/media.ts'
import type { Engine } from '../../tasks/engine.ts'
import type { Dialogs } from '../../window/dialogs.ts'
import { materialId, materialKind } from './material-import.ts'

/** Tells what the analysis of new materials will cost; true when it costs nothing or the user agrees. */
export async function confirmMaterialImport(
  engine: Engine,
  { ask }: Pick<Dialogs, 'ask'>,
  files: string[],
  projectId: string,
): Promise<boolean> {
  const { account } = engine
  if (!account?.token) return true
  let images = 0
  let seconds = 0
  for (const file of files) {
    const duration = await toAnalyze(engine, file, projectId).catch(() => 0) // the import skips it, too
    if (materialKind(file) === '图片') images += duration
    else seconds += duration
  }
  const forImages = images && estimate(account.prices, 'IMAGE_UNDERSTAND', images)
  const forVideos = seconds && estimate(account.prices, 'VIDEO_UNDERSTAND', seconds)
  if (forImages === null || forVideos === null) throw new Error('请刷新账号费用后再导入素材')
  if (!forImages && !forVideos) return true
  const lines = [
    `预计消耗 ${forImages + forVideos} 积分`,
    images && `${images}张图片 · ${forImages}积分`,
    seconds && `${Math.round(seconds)}秒视频 · ${forVideos}积分`,
    '按本批实际成功理解的素材合计结算，重复导入不重复分析。',
  ]
  const message = lines.filter(Boolean).join('\n')
  return ask({ title: '导入并理解素材', message, confirm: '导入并理解', cancel: '取消' })
}

/** Units of analysis that a file adds: a picture is one, a clip its seconds, one that is known already none. */
async function toAnalyze(engine: Engine, file: string, projectId: string): Promise<number> {
  const kind = materialKind(file)
  if (!kind) return 0
  const { video, duration } = await probe(file)
  const sourceHash = await hashFile(file)
  const id = materialId(projectId, sourceHash)
  const user = engine.account?.user?.id
  const isKnown = engine.state.materials.some(
    one =>
      one.id === id ||
      (one.sourceHash === sourceHash &&
        (one.projectId === projectId || (one.analysisStatus === 'success' && one.billingOwner === user))),
  )
  if (isKnown) return 0
  if (kind === '图片') return 1
  return video && duration > 0 ? duration : 0
}
