/*
 * Runs the dialog in which a digital person is made, first as a picture and then as a video. At
 * most one dialog is open; its Workshop object holds what is momentary, such as errors and the
 * busy mark, while the draft holds what must outlast the dialog. Each drawing reads the draft and
 * the tasks it follows anew, and the stage and the state of those tasks decide what is shown and
 * which button comes next. Buttons hand their work to perform, which calls show when it starts and
 * ends; followWorkshop does the same when a task has changed.
 */
import { html, nothing, type TemplateResult } from 'lit-html'
import { styleMap } from 'lit-html/directives/style-map.js'
import { kestoErrors } from '../../../../shared/errors/error-texts.ts'
import { newProject } from '../../../frame/projects.ts'
import { host } from '../../../host/bridge.ts'
import { redraw, vcModal } from '../../../kit/dialog.ts'
import { fileZone } from '../../../kit/file-zone.ts'
import { icon } from '../../../kit/icon-runtime.ts'
import { status } from '../../../kit/notice.ts'
import { keepPlayer } from '../../../player/player.ts'
import { dropMedia, videoStage } from '../../../player/video-stage.ts'
import { shell } from '../../../state/shell-state.ts'
import type { AvatarDraft } from '../../../state/types.ts'
import { nameField } from '../name-field.ts'
import { understandingCredits } from '../prices.ts'
import { type Action, checkFace, perform } from './actions.ts'
import { discard } from './discard.ts'
import { isTooLong, portraitForm, videoForm } from './forms.ts'
import { creditWords, isAffordable, pictureCredits, videoCredits, videoIsOffered } from './prices.ts'
import { startAfresh, takeUp, UNNAMED } from './settings.ts'
import { avatarTasks, findTask, isActive, isDiscardable, isDone, nameOf, phaseOf, waitedFor } from './tasks.ts'
import {
  avatarDraft,
  type Followed,
  followed,
  isLocked,
  referenceUrl,
  saveDraft,
  takeSuggestion,
  type Workshop,
} from './workshop.ts'

/** The one that is open. */
let opened: Workshop | undefined

/** Something has become of a task: the dialog shows it and takes what it needs. */
export function followWorkshop(): void {
  // Comes before the check for an open dialog, so a suggestion is taken into the draft even while
  // the dialog is closed.
  takeSuggestion()
  if (!opened) return
  opened.show()
  checkFace(opened)
}

/** Opens the making of a digital person, where the project left it or at one of its results. */
export async function openDigitalPerson(taskId = ''): Promise<void> {
  if (!shell.projectId) return newProject()
  if (!host.live) return status('请在岚音口播客户端中创建数字人', 'note')
  // The draft must be ready before the dialog opens, because its first drawing already reads it.
  begin(taskId)
  // The dialog opens before the offer is known and is drawn again when the answer comes. If the
  // request fails, the offer stays undefined and the error is shown.
  const shop = openWorkshop()
  try {
    shop.offer = await host.avatarCapabilities()
  } catch (error) {
    shop.error = kestoErrors.message(error)
  }
  // The dialog may have been closed, or another one opened, during the wait; this one then has
  // nothing left to do.
  if (shop !== opened) return
  shop.show()
  const { video } = followed(avatarDraft())
  // A finished video may still lack its voice. The resume step is free and so skips the price
  // check; perform catches its failures itself, so it isn't awaited.
  if (isDone(video) && video!.voiceExtraction?.status !== 'succeeded') perform(shop, 'resume')
  checkFace(shop)
}

function begin(taskId: string): void {
  const draft = avatarDraft()
  // A draft that is already saved belongs to a presenter, so the next person starts from an empty
  // one.
  if (draft.saved) startAfresh(draft)
  const task = avatarTasks().find(({ id }) => id === taskId)
  // With no id, or an id that isn't found, the draft stays where it was left. A profile task has
  // neither picture nor video to open, so it is passed over.
  if (task && task.operation !== 'avatar-profile') {
    // For a video, the picture it was made from is looked up too, so that the first step has
    // something to show.
    const picture = task.operation === 'avatar-video' ? findTask('avatar-image', task.payload.imageTaskId) : undefined
    takeUp(draft, task, nameOf(task), picture)
  }
  takeSuggestion()
  saveDraft()
}

function openWorkshop(): Workshop {
  let ticking: ReturnType<typeof setInterval> | undefined
  const shop: Workshop = {
    error: '',
    busy: false,
    checking: false,
    // Does nothing once the dialog is closed or replaced, so late answers and timers can call it
    // freely. The player is mounted after the redraw, which may have changed the stage it sits in.
    // The old timer is cleared before a new one is set, so there is never more than one; it runs
    // only while a task is active, to keep the waiting time moving.
    show() {
      if (shop !== opened) return
      redraw(dialog)
      player.mount()
      clearInterval(ticking)
      if (Object.values(followed(avatarDraft())).some(isActive)) ticking = setInterval(shop.show, 1000)
    },
    close: () => dialog.close(),
  }
  // A cleared name is replaced by UNNAMED, so the draft always has one to send.
  const naming = nameField({
    name: () => avatarDraft().name,
    rename(name) {
      avatarDraft().name = name || UNNAMED
      saveDraft()
    },
    redraw: () => shop.show(),
  })
  // The callback lets discard drop the media that this dialog is playing. The dialog closes only
  // if discard reports success; otherwise it is drawn again as it stands.
  const remove = async (id: string) => {
    if (await discard(id, () => dropMedia(dialog))) dialog.close()
    else shop.show()
  }
  // Built anew for each drawing, since the draft and its tasks change while the dialog is open.
  const state = () => {
    const draft = avatarDraft()
    return { shop, draft, followed: followed(draft), remove }
  }
  const dialog = vcModal(
    '创建数字人',
    () => {
      const now = state()
      return html`${preview(now)}<section class="editor">${now.draft.stage === 'video' ? videoForm(now) : portraitForm(now)}${outcome(now)}</section>`
    },
    () => buttons(state()),
    {
      width: '1080px',
      layout: 'split',
      head: (title, closer) => html`${title}${naming.view(isLocked(state().followed))}${steps(state())}${closer}`,
      // Clearing opened is what turns later calls of show into no-ops. Work that has begun is not
      // stopped here.
      closed() {
        clearInterval(ticking)
        player.release()
        opened = undefined
        saveDraft()
      },
    },
  )
  const player = keepPlayer(() => dialog.querySelector('.stage'))
  // Must be set before show, which ignores any workshop that isn't the opened one.
  opened = shop
  shop.show()
  return shop
}

interface State {
  shop: Workshop
  draft: AvatarDraft
  followed: Followed
  remove: (id: string) => void
}

/** The picture can be looked at again unless its video is being made. */
const canGoBack = ({ draft, followed: { video } }: State) =>
  draft.stage === 'video' && (!video || isDone(video) || video.status === 'failed')

/**
 * Changes only the stage. The picture and video stay in the draft, so a finished video is there
 * again after the picture is confirmed once more.
 */
function goBack({ draft, shop }: State): void {
  draft.stage = 'portrait'
  saveDraft()
  shop.show()
}

/**
 * The first step is a way back, closed while canGoBack says no. The second has no click handler:
 * the only way forward is the confirm action, which checks the picture.
 */
function steps(state: State): TemplateResult {
  const atVideo = state.draft.stage === 'video'
  return html`<nav class="steps" aria-label="创建步骤"><button type="button" class="plain" aria-current=${atVideo ? nothing : 'step'}
      ?disabled=${atVideo && !canGoBack(state)} @click=${() => atVideo && goBack(state)}>${atVideo ? icon('check') : html`<i>1</i>`}设定形象</button><button
      type="button" class="plain" aria-current=${atVideo ? 'step' : nothing} ?disabled=${!atVideo}><i>2</i>生成视频</button></nav>`
}

/** What there is to see of the person so far. */
function preview({ shop, draft, followed: { picture, video } }: State): TemplateResult {
  const { ratio, mode, referenceId, stage } = draft
  const shape = html`<span class="end">${ratio}</span>`
  const atVideo = stage === 'video'
  // At the portrait stage a finished video is passed over, so that the picture can be seen.
  if (atVideo && isDone(video))
    return videoStage({ label: '形象视频', about: shape, url: video!.url!, ...video!.media })

  const making = atVideo ? video : picture
  // An unknown result counts as still being made: it may yet arrive, so the frame keeps its
  // unfinished look and the footer its bar.
  const isMaking = isActive(making) || making?.status === 'unknown'
  const reference = referenceId && referenceUrl(draft)
  // A finished picture goes before the reference, and the reference shows only in its own mode.
  // With neither, the drop zone or the hint appears.
  const shown = isDone(picture) ? picture!.url! : mode === 'reference' ? reference : ''
  // The ratio is text such as "9:16", which gives 9 and 16 and so a --ratio of 0.5625.
  const [width, height] = ratio.split(':').map(Number) as [number, number]
  const frame = { '--ratio': `${width / height}`, '--done': isMaking ? '0.45' : '' }
  // The drop zone hands over a file, while the button for replacing the picture passes none and
  // leaves the choice to the host. If no picture comes back, the draft keeps the one it had.
  const change = ([file]: File[]) => perform(shop, 'reference', file)
  const picked = html`<div class="screen"><figure class="frame ${isMaking ? 'developing' : ''}" style=${styleMap(frame)}><img src=${shown} alt="人物图片预览"></figure></div>`
  const nothingYet =
    mode === 'reference'
      ? fileZone({
          label: '拖入参考图片',
          icon: 'image',
          accept: '.png,.jpg,.jpeg,.webp',
          data: { avatarReferenceFile: '' },
          take: change,
        })
      : html`<div class="ui-empty">${icon('user')}<h2>创建你的出镜形象</h2><p>先设定人物，确认图片后生成视频</p></div>`
  const again = mode === 'reference' && shown && !atVideo
  return html`<section class="stage" aria-label="预览">
    <header class="line"><span>${atVideo && video ? '形象视频' : '人物图片'}</span>${
      again
        ? html`<button type="button" class="plain end" @click=${() => perform(shop, 'reference')}>更换</button>`
        : shape
    }</header>
    ${shown ? picked : nothingYet}
    ${making && isMaking ? progress(making) : html`<footer class="line">${shown ? html`<small>视频将继承这张图片的画幅与构图。</small>` : nothing}</footer>`}
  </section>`
}

/**
 * An active task shows how long it has been waiting; an unknown one has no time to show. Neither
 * bar has a value, because no share of the work is known.
 */
function progress(task: NonNullable<Followed['picture' | 'video']>): TemplateResult {
  const phase = phaseOf(task)
  const label = task.operation === 'avatar-video' ? '形象视频生成进度' : '人物图片生成进度'
  return html`<footer class="task" data-avatar-status>${
    isActive(task)
      ? html`<span role="status">${phase}</span><output>${waitedFor(task)}</output><progress aria-label=${label}></progress>`
      : html`<span class="status" data-status="unknown">${phase}</span><progress class="waiting" aria-label=${label}></progress>`
  }</footer>`
}

/** How it came out, and what stands in the way. */
function outcome({ shop, draft, followed: { picture, video, profile } }: State): TemplateResult {
  const atVideo = draft.stage === 'video'
  // Without a video, the video stage falls back to the picture and then the profile, so their
  // failure can still be read there.
  const current = (atVideo && video) || picture || profile
  const failed = current?.status === 'failed' ? current.message || phaseOf(current) : ''
  const unknown = [atVideo ? video : undefined, picture, profile].some(task => task?.status === 'unknown')
  // An error of the last action hides the failure of a task; only one of them is shown.
  return html`${unknown ? html`<p>结果未知时继续核对原任务，明确失败按后台规则返还。</p>` : nothing}
    ${
      atVideo && isDone(video)
        ? html`<p class="done">${icon('circle-check')}<span>形象视频已生成<small>${
            shop.checking ? '正在检测人物…' : draft.detection ? '人物检测通过' : '人物检测未通过'
          }</small></span></p>`
        : nothing
    }
    ${atVideo && shop.offer && !videoIsOffered(shop.offer, draft) ? html`<p class="warning">所选清晰度暂未就绪</p>` : nothing}
    <p class="error" role="alert">${shop.error || failed}</p>`
}

function buttons(state: State): TemplateResult {
  const { picture, video } = state.followed
  // Deleting applies to the result of the current stage, not to the other one.
  const shown = state.draft.stage === 'video' ? video : picture
  return html`${
    canGoBack(state)
      ? html`<button type="button" class="plain" data-avatar-adjust @click=${() => goBack(state)}>${icon('arrow-left')}调整人物图片</button>`
      : nothing
  }${
    isDiscardable(shown)
      ? html`<button type="button" class="plain" ?disabled=${state.shop.busy} @click=${() => state.remove(shown!.id)}>${icon('trash-2')}删除形象</button>`
      : nothing
  }<div class="end">${onward(state)}</div>`
}

/** The next thing to do, or why there is none now. */
function onward({ shop, draft, followed }: State): TemplateResult {
  const { picture, profile } = followed
  const atVideo = draft.stage === 'video'
  // Left out at the portrait stage, so a finished or running video doesn't decide the button while
  // the picture is being looked at.
  const video = atVideo ? followed.video : undefined
  const close = html`<button type="button" class="plain" data-vc-close>关闭</button>`
  const button = (action: Action, label: unknown, disabled = false) =>
    html`${close}<button type="button" class="primary" data-avatar-action=${action} ?disabled=${disabled || shop.busy}
      aria-busy=${shop.busy || nothing} @click=${() => perform(shop, action)}>${label}</button>`
  // Disabled as well when the credits don't suffice; perform checks the price again before it
  // runs.
  const paid = (action: Action, label: string, credits: number | null, disabled = false) =>
    html`${close}<button type="button" class="primary kx-ai-action" data-avatar-action=${action} aria-busy=${shop.busy || nothing}
      ?disabled=${disabled || shop.busy || !isAffordable(credits)} @click=${() => perform(shop, action)}>${icon('sparkles')}${label}<span
      class="cost">· ${creditWords(credits)}</span></button>`

  if (isDone(video)) {
    const credits = understandingCredits(video!.media?.duration ?? draft.duration)
    // Saving waits for a detected face and for a voice extraction that is under way. An extraction
    // that has failed doesn't hold it back.
    const waits = shop.checking || !draft.detection || video!.voiceExtraction?.status === 'extracting'
    const label = shop.checking
      ? '正在检测人物…'
      : html`保存并理解<span class="cost">· ${credits ?? '待确认'}积分</span>`
    return button('save', label, waits || !isAffordable(credits))
  }
  // The order of these checks matters: a running task leaves only the way out, and an unknown one
  // must be asked about before anything new is paid for.
  if ([video, picture, profile].some(isActive))
    return html`<small>${isActive(profile) ? '正在填写人物方案' : '可关闭窗口，稍后继续查看'}</small>${close}`
  if ((video ?? picture ?? profile)?.status === 'unknown') return button('resume', '获取原任务结果')
  if (atVideo)
    return paid(
      'video',
      '生成形象视频',
      videoCredits(shop.offer, draft),
      !videoIsOffered(shop.offer, draft) || isTooLong(draft),
    )
  // A finished picture no longer counts once portraitDirty is set, so the paid button for a new
  // one returns. In reference mode the confirm button is always shown, but disabled until there is
  // a reference.
  const isReady = draft.mode === 'reference' ? !!draft.referenceId : isDone(picture) && !draft.portraitDirty
  if (isReady || draft.mode === 'reference') return button('confirm', '确认图片，下一步', !isReady)
  return paid('image', '生成形象图', pictureCredits(shop.offer))
}
