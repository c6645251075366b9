import type { HostFailure } from '../../../../shared/contract.ts'
import { kestoErrors } from '../../../../shared/errors/error-texts.ts'
import { normalizePerson, validateNarration } from '../../../../shared/library/avatar-profile.ts'
import type { AvatarCapabilities } from '../../../../shared/narration/talk-capabilities.ts'
import { vcChoose } from '../../../frame/product.ts'
import { render } from '../../../frame/render.ts'
import { failureTakers } from '../../../frame/run.ts'
import { confirmedAccount } from '../../../host/account.ts'
import { host } from '../../../host/bridge.ts'
import { vocaretLive } from '../../../host/live.ts'
import { status } from '../../../kit/notice.ts'
import { shell } from '../../../state/shell-state.ts'
import { vocaretLocal } from '../../../state/store.ts'
import type { AvatarDraft } from '../../../state/types.ts'
import { inspect, inspectPicture } from '../people/face-check.ts'
import { assertPrice, understandingCredits } from '../prices.ts'
import { library } from '../tab.ts'
import { isAffordable, pictureCredits, suggestionCredits, tierOf, videoCredits } from './prices.ts'
import { startAfresh } from './settings.ts'
import { isDone } from './tasks.ts'
import { avatarDraft, followed, referenceUrl, saveDraft, type Workshop } from './workshop.ts'

// What can be done in the dialog of a digital person. The back end does the work; it goes on when the dialog is closed.

interface Step {
  /** What it costs; nothing for free steps. */
  credits?: (shop: Workshop, draft: AvatarDraft) => number | null
  run: (draft: AvatarDraft, shop: Workshop, file?: File) => Promise<unknown>
}

const configOf = (offer: AvatarCapabilities | undefined) => (offer?.video?.config_version ?? offer?.config_version)!
const settled = { detection: undefined }

const STEPS = {
  suggest: {
    credits: ({ offer }) => suggestionCredits(offer),
    async run(draft, { offer }) {
      const versions = { priceVersion: offer!.suggestionPrice!.version!, configVersion: configOf(offer) }
      const { id } = await host.avatarSuggest({ projectId: shell.projectId, ...versions })
      Object.assign(draft, { profileTaskId: id, profileAppliedId: '' })
    },
  },

  image: {
    credits: ({ offer }) => pictureCredits(offer),
    async run(draft, { offer }) {
      const { name, description, ratio } = draft
      const { id } = await host.avatarImage({
        projectId: shell.projectId,
        name,
        description,
        ratio,
        referenceId: '',
        person: normalizePerson(draft.person),
        configVersion: configOf(offer),
        priceVersion: offer!.imagePrice!.version!,
      })
      Object.assign(draft, settled, { imageTaskId: id, videoTaskId: '', portraitDirty: false })
    },
  },

  reference: {
    async run(draft, _, file) {
      const picture = await host.avatarReference(file)
      if (!picture) return
      const chosen = { referenceId: picture.id, referenceName: file?.name ?? '参考图片', ratio: picture.ratio }
      Object.assign(draft, chosen, { imageTaskId: '', stage: 'portrait' })
    },
  },

  confirm: {
    async run(draft) {
      const { picture } = followed(draft)
      if (!draft.referenceId && !isDone(picture)) throw new Error('请先确认人物图片')
      await inspectPicture(isDone(picture) ? picture!.url! : referenceUrl(draft)) // a video of it has its price
      draft.stage = 'video'
    },
  },

  video: {
    credits: ({ offer }, draft) => videoCredits(offer, draft),
    async run(draft, { offer }) {
      const { name, imageTaskId, duration, resolution, ratio, handMotion } = draft
      const { id } = await host.avatarVideo({
        projectId: shell.projectId,
        name,
        imageTaskId,
        duration,
        resolution,
        ratio,
        handMotion,
        referenceId: imageTaskId ? '' : draft.referenceId,
        narration: validateNarration(draft.narration, duration),
        configVersion: configOf(offer),
        priceVersion: tierOf(offer, draft)!.price!.version,
      })
      Object.assign(draft, settled, { videoTaskId: id })
    },
  },

  /** Asks for a result whose end is open, or for the voice that was not taken from the video. */
  resume: {
    run: ({ videoTaskId, imageTaskId, profileTaskId }) =>
      host.avatarResume(videoTaskId || imageTaskId || profileTaskId),
  },

  save: {
    credits: (_, draft) => understandingCredits(followed(draft).video?.media?.duration ?? draft.duration),
    run: save,
  },
} satisfies Record<string, Step>

export type Action = keyof typeof STEPS

/** Runs one for the open dialog; what goes wrong stands there. */
export async function perform(shop: Workshop, name: Action, file?: File): Promise<void> {
  if (shop.busy) return
  const { credits, run }: Step = STEPS[name]
  const draft = avatarDraft()
  const { projectId } = shell
  const isSame = () => shell.projectId === projectId && shell.data.account.user?.id === draft.owner
  Object.assign(shop, { busy: true, error: '' })
  shop.show()
  try {
    if (credits) {
      // What the service offers may have another version at the same price: only the newest is accepted.
      await assertPrice(
        () => credits(shop, draft),
        async () => {
          const [offer] = await Promise.all([host.avatarCapabilities().catch(() => shop.offer), confirmedAccount()])
          if (!isSame()) throw new Error('工程或账号已变化，请重新打开')
          shop.offer = offer
        },
      )
      const price = credits(shop, draft)
      if (price === null) throw new Error('费用尚未确认，请稍后重试')
      if (!isAffordable(price)) throw new Error(`本次需要${price}积分，余额不足，请充值后再生成`)
    }
    await run(draft, shop, file)
    if (isSame()) {
      saveDraft()
      await vocaretLive.refreshTasks()
    }
  } catch (error) {
    failureTakers.some(takes => takes(error as HostFailure)) // such as the way to more credits
    shop.error = kestoErrors.message(error) || '操作暂未完成，请稍后重试'
  }
  shop.busy = false
  shop.show()
}

/** Makes a presenter of the finished video, who speaks with the voice that is heard there. */
async function save(draft: AvatarDraft, shop: Workshop): Promise<void> {
  const { projectId } = shell
  const { videoTaskId: taskId, name, detection } = draft
  const { character, characters } = await host.avatarSave({ taskId, name, detection })
  vocaretLive.applyCharacters(characters)
  vocaretLive.assignImported([character.id], projectId)
  const isTheirs = (one: { id: string; sourceCharacterId?: string }) =>
    (one.sourceCharacterId ?? one.id) === character.id
  const person = vocaretLocal.state.people.find(({ appearances }) => appearances.some(isTheirs))
  if (!person) throw new Error('形象已保存，请刷新素材库')
  startAfresh(draft) // what it followed belongs to the presenter now
  vocaretLocal.persist()
  if (shell.projectId === projectId && shell.route === 'assets') {
    shop.close()
    vcChoose(person, person.appearances.find(isTheirs))
    library.tab = 'people'
    render()
  } // whoever has gone on to other work is only told
  vocaretLive.reloadLibrary().catch(() => {}) // the new voice; the next reload has it too
  status('数字人形象已保存，正在理解形象', 'done')
  vocaretLive
    .analyzeCharacter(character.id, projectId)
    .catch(error => status(`形象已保存，理解待核对：${kestoErrors.message(error)}`))
}

/** Looks whether the finished video shows a face: only then can it be saved. */
export async function checkFace(shop: Workshop): Promise<void> {
  const draft = avatarDraft()
  const { video } = followed(draft)
  if (!video || !isDone(video) || draft.detection || shop.checking) return
  shop.checking = true
  shop.show()
  try {
    const answer = await fetch(video.url!)
    if (!answer.ok) throw new Error('形象视频暂不可读取，请获取原任务结果')
    const film = new File([await answer.blob()], '数字人.mp4', { type: 'video/mp4' })
    const { url, detection } = await inspect(film)
    URL.revokeObjectURL(url)
    if (draft.videoTaskId === video.id) draft.detection = detection
    vocaretLocal.persist()
  } catch (error) {
    shop.error = kestoErrors.message(error)
  }
  shop.checking = false
  shop.show()
}
