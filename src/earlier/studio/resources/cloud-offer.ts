/*
 * Moves the studio from local to cloud creation, either from the resource pack or from a dialog
 * that answers a refused local task. Both ways end in `continueCloudCreation`; the refused task
 * itself isn't started again.
 */
import { html, nothing } from 'lit-html'
import { vcModal } from '../../../page/kit/dialog.ts'
import { status } from '../../../page/kit/notice.ts'
import { working } from '../../../page/kit/working.ts'
import type { HostFailure } from '../../../shared/contract.ts'
import { kestoErrors } from '../../../shared/errors/error-texts.ts'
import type { Studio } from '../core.ts'
import { openResources } from './resource-pack.ts'

/** Creates in the cloud from now on. Nothing is tried again by itself: that would cost. */
export async function continueCloudCreation(studio: Studio): Promise<void> {
  // Comes first, so a failure here leaves the voices alone.
  await studio.mine(studio.services.setMode('cloud'))
  // Emptied so that voices loaded under the former mode can't be chosen while the new list loads.
  studio.voices = []
  await studio.refresh()
  studio.loadVoices().catch(studio.tell)
  status('已切换为云端积分创作，请再次确认创作', 'done')
}

export const openResourcePack = (studio: Studio) => openResources(studio.services, () => continueCloudCreation(studio))

/** Takes the refusal of work that this machine isn't ready for, and offers the cloud. */
export function offerCloudCreation(studio: Studio, failure: unknown): boolean {
  // A cast without a check, so the code is compared before the rest is used. False leaves the
  // failure to the caller.
  const { code, localRepairable } = failure as HostFailure & { localRepairable?: boolean }
  if (code !== 'LOCAL_RESOURCES_NOT_READY') return false
  const { signal, services } = studio
  const refusal = services.refusals.setMode
  const work = working(() => dialog)
  const repair = () => {
    dialog.close()
    if (!signal.aborted) openResourcePack(studio)
  }
  const useCloud = async () => {
    // Stays open when the switch fails, so its error can be read. After an abort it just closes
    // and nothing is switched.
    if (signal.aborted || (await work.run(() => continueCloudCreation(studio)))) dialog.close()
  }
  const dialog = vcModal(
    '本机暂时无法进行本地创作',
    () => html`<p>${kestoErrors.message(failure)}</p>
      <p>云端创作按对应规则消耗积分；音乐生成仍按云端规则计费。切换不会自动重试任务或产生费用。</p><p class="error" role="status">${work.error}</p>`,
    () => html`<button type="button" class="plain" data-vc-close>取消</button>${
      localRepairable
        ? html`<button type="button" ?disabled=${!!work.now} @click=${repair}>前往修复本地资源</button>`
        : nothing
    }<button type="button" class="primary" title=${refusal ?? nothing} ?disabled=${!!work.now || !!refusal}
      @click=${useCloud}>继续使用云端积分创作</button>`,
  )
  return true
}
