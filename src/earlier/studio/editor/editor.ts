/*
 * Opens a dialog in which one creation is edited, saved, rewritten or made into a new video.
 * Panels, preview and footer all read one shared `editing` object and change its draft through
 * `set`, which marks it unsaved and draws again. Saving, rewriting and making go through
 * `work.run`, and while one is under way `disabled` keeps the controls shut. A context that comes
 * back with a new plan goes through `take`, which replaces the draft and the revision together, so
 * that the next request names the revision its plan was built on.
 */
import { html, nothing, type TemplateResult } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { vcModal } from '../../../page/kit/dialog.ts'
import { status } from '../../../page/kit/notice.ts'
import { isStale } from '../../../page/kit/scope.ts'
import { choice } from '../../../page/kit/ui.ts'
import { tabs } from '../../../page/kit/ui-components.ts'
import { working } from '../../../page/kit/working.ts'
import { keepPlayer } from '../../../page/player/player.ts'
import { creationEditStyle, shotStage } from '../caption.ts'
import { keepWith, type Studio } from '../core.ts'
import { ratioOf } from '../fields.ts'
import type { CreationEditContext } from '../services.ts'
import {
  type CreationEditDraft,
  creationEditCanGenerate,
  creationEditCanRewrite,
  creationEditRewritePending,
  draftOf,
  editOf,
  isOpen,
  subtitleOf,
  validateCreationEdit,
} from './edit.ts'
import { panels, shotPager } from './panels.ts'

/** A creation while it is edited, as the panels see it. */
export interface Editing {
  readonly studio: Studio
  context: CreationEditContext
  draft: CreationEditDraft
  /**
   * Index into the draft's shots, from 0. It stays 0 when there are none, so whoever reads that
   * shot must expect undefined.
   */
  shot: number
  /** Something is under way. */
  readonly busy: boolean
  /** Nothing of it can be changed now. */
  readonly disabled: boolean
  /** Whether the shots may be written anew now. */
  readonly canRewrite: boolean
  askToRewrite(): void
  /** Changes the draft, and says so. */
  set(change: () => void): void
  /** Shows another shot. */
  go(shot: number): void
}

const TABS = { shots: '分镜与文案', captions: '字幕样式', sound: '声音与画面' }
type Tab = keyof typeof TABS

/** Opens one creation with all of it that can be changed. `queued` is told when a new video of it is on its way. */
export async function openCreationEditor(studio: Studio, taskId: string, queued: () => Promise<void>): Promise<void> {
  const { services } = studio
  // Awaited before anything is built: if this fails or goes stale, no dialog opens.
  const first = await studio.mine(services.creationTaskEditor(taskId))
  let tab: Tab = 'shots'
  let isDirty = false
  let replaces = false
  let asks = false // whether the shots shall be written anew
  let told = ''

  // `dialog` and `player` are declared further down, so they are read inside arrows; read directly
  // here they would throw.
  const work = working(() => dialog, { holds: true, takes: studio.takes, drawn: () => player.mount() })
  const editing: Editing = {
    studio,
    context: first,
    draft: draftOf(first),
    shot: 0,
    get busy() {
      return !!work.now
    },
    // Also true while a rewrite is running or has failed, since `isOpen` refuses both.
    // `canRewrite` is separate for that reason: a failed rewrite can be retried while everything
    // else is locked.
    get disabled() {
      return !!work.now || !isOpen(editing.context)
    },
    get canRewrite() {
      return (
        !work.now &&
        !services.refusals.rewriteCreationTaskPlan &&
        creationEditCanRewrite(editing.context, editing.draft)
      )
    },
    // Sends nothing yet: the footer changes to a confirmation, and only its button starts the
    // rewrite.
    askToRewrite() {
      asks = true
      work.show()
    },
    set(change) {
      change()
      isDirty = true
      // Both messages speak of the draft as it was before this change.
      told = work.error = ''
      work.show()
    },
    go(shot) {
      editing.shot = shot
      work.show()
    },
  }
  /** With a revision comes its plan: what was typed before would take its place. */
  const take = (context: CreationEditContext) => {
    editing.context = context
    editing.draft = draftOf(context)
    const { input, plan } = editing.draft
    // Must follow `draftOf`, which copies the style as it was stored, without looking at the
    // presets.
    input.subtitleStyle = creationEditStyle(input.subtitleStyle, studio.data.subtitlePresets)
    // Keeps the open shot within the new plan: index 4 with 3 shots becomes 2, and an empty plan
    // gives 0 instead of -1.
    editing.shot = Math.min(editing.shot, Math.max(0, plan.shots.length - 1))
    isDirty = false
  }
  // The draft in the literal above hasn't had its subtitle style resolved; going through `take`
  // does that for the first context too.
  take(first)

  const edit = () => editOf(editing.context, editing.draft)
  // Throws the first problem, so that the work around it ends before its request is sent. With
  // `making` the stricter rules for a video apply.
  const check = (making?: Parameters<typeof validateCreationEdit>[2]) => {
    const problem = validateCreationEdit(editing.context, editing.draft, making)
    if (problem) throw new Error(problem)
  }
  /** After a failure its end is asked for: the shots may have been written all the same, and were paid then. */
  const rewrite = () =>
    work.run(async () => {
      asks = false
      told = '正在按主题重写分镜…'
      work.show()
      try {
        take(await studio.mine(services.rewriteCreationTaskPlan(taskId, edit())))
        editing.shot = 0
        tab = 'shots'
        told = '分镜已重写，可继续编辑后重新生成'
      } catch (failure) {
        told = ''
        // The account, project or persona has changed, so there is no point in asking how the
        // rewrite ended.
        if (isStale(failure)) throw failure
        // If this request fails as well, the known context stands in. Its revision is equal by
        // definition, so the first failure is the one that gets reported.
        const now = await studio.mine(services.creationTaskEditor(taskId)).catch(() => editing.context)
        // The same revision means no new plan has arrived. Only the context is taken over, for the
        // state of the rewrite, and the draft keeps what was typed.
        if (now.revision === editing.context.revision) {
          editing.context = now
          throw failure
        }
        take(now)
        told = '分镜已更新为最新内容，请确认后继续'
      }
    })
  const save = () =>
    work.run(async () => {
      check()
      // The answer carries the new revision; without taking it, the next request would still name
      // the old one.
      take(await studio.mine(services.saveCreationTaskEdit(taskId, edit())))
      told = '修改已保存'
    })
  const isFinished = () => editing.context.task.status === 'success' && !!editing.context.task.output_path
  const make = () =>
    work.run(async () => {
      check({ voices: studio.voices })
      // Settled once, so that the request and the closing message agree. A tick counts only if
      // there is a finished video to replace.
      const replaceOriginal = replaces && isFinished()
      // The draft itself goes along, so unsaved changes are in the new video without being saved
      // first.
      await studio.mine(services.regenerateCreationTask(taskId, { ...edit(), replaceOriginal }))
      dialog.close()
      await queued()
      status(`已加入重新生成任务，${replaceOriginal ? '成功后替换原作品' : '保留原作品'}`, 'done')
    })

  const preview = (): TemplateResult => {
    const { context, draft, shot, disabled } = editing
    const { plan, input } = draft
    // Undefined when the plan has no shots; the stage then gets no asset and an empty text.
    const shown = plan.shots[shot]
    return shotStage({
      asset: context.assets.find(({ id }) => id === shown?.assetId),
      ratio: ratioOf(input.ratio),
      resolution: input.resolution,
      text: shown ? subtitleOf(shown) : '',
      style: input.subtitleStyle,
      disabled,
      // A caption that was moved no longer matches its preset, so the preset is cleared.
      place: (x, y) => editing.set(() => (input.subtitleStyle = { ...input.subtitleStyle, presetId: '', x, y })),
      footer: shotPager(editing),
    })
  }
  // One line for all messages, the most pressing first: the question about rewriting, then an
  // error, what was last done, why regenerating is blocked, and last the cost, which is named only
  // in cloud mode.
  const feedback = () => {
    const { context } = editing
    if (asks)
      return creationEditRewritePending(context)
        ? '恢复本次分镜重写，沿用原请求'
        : '将按新主题重新选片并替换当前分镜，按实际调用消耗积分'
    const cost = studio.mode === 'cloud' ? '重新生成按实际调用消耗积分' : ''
    const blocked = services.refusals.regenerateCreationTask ?? context.regenerationBlockedReason
    return work.error || told || blocked || cost
  }
  const footer = (): TemplateResult => {
    const { context, draft, disabled } = editing
    const busy = !!work.now
    const note = context.canEdit ? '重新生成将保存到我的作品' : '任务进行中，完成后可编辑'
    return html`${
      isFinished()
        ? html`<label class="choice">${choice(html`<input type="checkbox" .checked=${live(replaces)} ?disabled=${disabled}
            @change=${(event: Event) => (replaces = (event.target as HTMLInputElement).checked)}>`)}替换原有作品<small>生成成功后才替换</small></label>`
        : html`<small>${note}</small>`
    }<small id="creation-edit-feedback" class=${work.error && !asks ? 'error' : nothing} role="status">${feedback()}</small>${
      asks
        ? html`<button type="button" class="plain end" @click=${() => {
            asks = false
            work.show()
          }}>保留当前分镜</button><button type="button" class="primary kx-ai-action" @click=${rewrite}>确认重写</button>`
        : html`<button type="button" class="end" ?disabled=${disabled} @click=${save}>${busy ? '处理中…' : '保存修改'}</button><button type="button"
            class="primary kx-ai-action"
            ?disabled=${disabled || !!services.refusals.regenerateCreationTask || !creationEditCanGenerate(context, draft)} @click=${make}>${busy ? '处理中…' : '重新生成'}</button>`
    }`
  }
  const content = () =>
    html`${preview()}<section class="editor">${tabs({
      name: '视频内容设置',
      items: Object.entries(TABS).map(([id, name]) => ({ id, name, disabled: !!work.now })),
      chosen: tab,
      choose(id) {
        tab = id as Tab
        work.show()
      },
    })}${panels[tab](editing)}</section>`

  const dialog: HTMLDialogElement = vcModal(
    () => (editing.context.canEdit ? '编辑视频' : '查看视频'),
    content,
    footer,
    {
      id: 'creation-editor',
      closeLabel: '关闭视频编辑',
      width: '1100px',
      layout: 'split',
      head: (title, closer) =>
        html`${title}<small class="cut">${editing.context.task.title || '创作视频'} · ${isDirty ? '有未保存修改' : '已保存'}</small>${closer}`,
      closed: () => player.release(),
    },
  )
  keepWith(studio, dialog)
  const player = keepPlayer(() => dialog.querySelector('.stage'))
  player.mount()
  // The editor is already usable here. Missing voices don't prevent saving, since only making a
  // video checks the voice, so a failure becomes a note and isn't thrown.
  if (studio.voices.length) return
  await studio.loadVoices().catch(() => (told = '配音音色暂未加载，可保存修改后再试'))
  work.show()
}
