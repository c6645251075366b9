/*
 * Keeps watch on the pack of local models and shows its state, either as a cover over the place
 * where one creates or as a dialog opened from the settings. A poller calls look, which stores the
 * latest snapshot, tells of changes, redraws, and may begin the download itself. Buttons go
 * through act, which sends the action to the host and then looks again, so what is shown comes
 * from a snapshot and not from the click. Cover and dialog share the same body and actions, and
 * both read the snapshot and the state of the running work.
 */
import { render as draw, html, nothing, type TemplateResult } from 'lit-html'
import type { LocalSnapshot } from '../../../shared/tasks/routing.ts'
import type { Taker } from '../../frame/dispatch.ts'
import { render } from '../../frame/render.ts'
import { sameUser } from '../../host/account.ts'
import { host } from '../../host/bridge.ts'
import { vocaretLive } from '../../host/live.ts'
import { redraw, vcModal } from '../../kit/dialog.ts'
import { $ } from '../../kit/html.ts'
import { icon } from '../../kit/icon-runtime.ts'
import { status } from '../../kit/notice.ts'
import { poll } from '../../kit/poller.ts'
import { working } from '../../kit/working.ts'
import { shell } from '../../state/shell-state.ts'
import { isRequired, loginLine, type Standing, standingOf } from './standing.ts'

// The models that this machine can run itself come in one pack. While they are missing, their panel covers the place
// where one creates, and only that; later the settings open it.

const EVERY = 2_500
const SELDOM = 30_000 // when nothing is expected to change

/**
 * Undefined until the first look of the current user has answered; until then no cover is shown
 * and polling goes at the fast pace.
 */
let seen: LocalSnapshot | undefined
let seenAt = 0
/**
 * The id for which the last look was started by keepResourcePack, undefined while nobody is logged
 * in.
 */
let user: string | undefined
/** The form of the panel that was shown last. */
let panel: HTMLDialogElement | undefined

/** Most machines run no models: what was told at the start is all that there is to know. */
const isConcerned = () => (vocaretLive.resources.routing?.hardwareState ?? 'unsupported') !== 'unsupported'

async function look(): Promise<void> {
  // Made before the request and asked after it: an answer that arrives once the user has changed
  // is dropped.
  const isSame = sameUser()
  const now = await host.localSnapshot()
  if (!isSame()) return
  // Has to be read before seen is replaced, or the change from required to not required could not
  // be noticed.
  const wasRequired = !!seen && isRequired(seen)
  seen = now
  seenAt = Date.now()
  // isConcerned reads this routing, so a machine that turns out to be unsupported is no longer
  // polled.
  Object.assign(vocaretLive.resources, { executionMode: now.mode, routing: now })
  const { bundle } = now.resources
  // Both notices need a pack that was required at the last look, so a machine that was ready all
  // along stays quiet.
  if (wasRequired && bundle.enabled) status('创作资源已就绪', 'done')
  else if (wasRequired && !isRequired(now)) status(`创作暂由云端完成。${bundle.message}`, 'note')
  if (panel?.open) redraw(panel)
  render()
  // The user sees at once what is downloaded, and how to stop it.
  const mayBegin = now.hardwareState === 'supported' && bundle.status === 'idle' && !work.error
  // Only an idle pack is begun without a click, and only for a logged-in user. A paused one waits
  // for the user, and while an error stands nothing is begun again.
  if (shell.data.account.loggedIn && mayBegin) act('begin')
}

/**
 * Decides the pace of polling. While this is true a look is due every 2.5 seconds; otherwise only
 * once the last one is more than 30 seconds old.
 */
const isMoving = () => !seen || seen.hardwareState === 'checking' || isRequired(seen) || !!seen.resources.operation

/**
 * A look can begin work before any panel was shown; an empty dialog is handed over then, so that
 * there is an element in any case.
 */
const work = working<string>(() => panel ?? document.createElement('dialog'), {
  otherwise: '暂时无法检查创作资源，请重试',
  drawn: () => drawCover(),
})
/**
 * The action also serves as the name of the running work, by which the buttons know which of them
 * is busy.
 */
const act = (action: string, root?: string) =>
  work.run(async () => {
    await host.localResources({ action, root })
    await look()
  }, action)

async function move(): Promise<void> {
  // Without a chosen directory nothing is sent and the old place stays.
  const root = await host.localDirectory()
  if (root) await act('directory', root)
}

// ---- what it shows

const amount = (bytes: number) => (bytes < 1e9 ? `${Math.round(bytes / 1e6)} MB` : `${(bytes / 1e9).toFixed(1)} GB`)

/**
 * The mark becomes data-status; a standing without one leaves the attribute out.
 */
const LABELS: Record<Standing, [text: string, mark?: string]> = {
  missing: ['尚未安装'],
  installing: ['正在准备', 'active'],
  paused: ['尚未安装'],
  failed: ['需要修复', 'failed'],
  complete: ['等待启用'],
  ready: ['已就绪', 'done'],
  unsettled: ['待检查', 'unknown'],
  unneeded: ['无需安装'],
}

const EXPLAINED: { [standing in Standing]?: string } = {
  unsettled: '设备检查暂未完成，请重新检查。',
  unneeded: '当前设备无需安装此资源包。',
  failed: '创作暂由云端完成，不受影响。',
}

function progress(standing: Standing, { size, loaded, progress, message }: LocalSnapshot['resources']['bundle']) {
  const bar = (kind = '') => html`<progress class=${kind} value=${progress} aria-label="创作资源准备进度"></progress>`
  // Rounded down, so that 0.996 shows as 99% and 100% appears only when the progress is really 1.
  const percent = `${Math.floor(progress * 100)}%`
  // Once loaded has reached size there is nothing left to download, and the message of the bundle
  // takes the place of the amounts.
  if (standing === 'installing')
    return html`<div class="task"><output class="figure">${percent}</output><span>${
      loaded < size ? `正在下载，${amount(loaded)} / ${amount(size)}` : message
    }</span>${bar()}</div>`
  if (standing === 'paused')
    return html`<div class="task"><span>已暂停，继续时从 ${amount(loaded)} 处接着下载</span><output>${percent}</output>${bar('waiting')}</div>`
  if (standing === 'failed')
    return html`<div class="task"><p class="error" role="alert">${message}</p>${bar('failed')}</div>`
  return nothing
}

function body(required: boolean): TemplateResult {
  // Before the first answer there is no standing to show, only the error of the last try or the
  // text for waiting.
  if (!seen) return html`<p>${work.error || '正在检查创作资源…'}</p>`
  const standing = standingOf(seen)
  const { root, bundle } = seen.resources
  const [label, mark] = LABELS[standing]
  return html`<header class="line"><h3>${required ? '安装后即可开始创作' : '创作资源'}</h3><span class="status end" data-status=${mark ?? nothing}>${label}</span></header>
    <p>${EXPLAINED[standing] ?? '下载文案、配音、口型与字幕资源，安装过程可暂停，重新打开后可继续。'}</p>
    ${progress(standing, bundle)}
    ${
      standing === 'unneeded'
        ? nothing
        : html`<ul class="rows">${
            standing === 'ready'
              ? nothing
              : html`<li>${icon('package')}<span>首次下载约 ${bundle.size ? amount(bundle.size) : '待检测'}<small>建议预留至少 25 GB 空间</small></span></li>`
          }<li>${icon('folder')}<span>安装位置<small>${root || '尚未选择目录'}</small></span><button type="button" class="plain end"
          ?disabled=${standing === 'installing' || !!work.now} @click=${move}>更换目录</button></li></ul>`
    }
    <section><h3>设备检查</h3><ul class="rows">${seen.checks.map(
      ({ label, ok }) => html`<li>${icon(ok ? 'check' : 'x')}<span>${label}</span></li>`,
    )}</ul></section>
    <p class="error" role="alert">${work.error}</p>`
}

/**
 * The main button for each standing. 'ready' and 'unneeded' have none, and in the dialog the
 * closing button then becomes the primary one.
 */
const NEXT: { [standing in Standing]?: [action: string, text: string] } = {
  missing: ['install', '下载并安装'],
  installing: ['pause', '暂停准备'],
  paused: ['install', '下载并安装'],
  failed: ['install', '下载并安装'],
  complete: ['install', '检查并启用'],
  unsettled: ['check', '重新检查'],
}

function actions(required: boolean): TemplateResult {
  const standing = seen && standingOf(seen)
  const isThere = standing === 'failed' && seen?.resources.bundle.complete // only its engines are in the way
  // A failed pack whose files are complete is offered to be checked and enabled instead of
  // downloaded; the action sent is 'install' in both cases.
  const next = isThere ? NEXT.complete : standing && NEXT[standing]
  const button = (action: string, text: string, kind = 'plain') =>
    html`<button type="button" class=${kind} data-pack=${action} ?disabled=${!!work.now} aria-busy=${work.now === action || nothing}
      @click=${() => act(action)}>${text}</button>`
  const mayRepair = standing === 'failed' || standing === 'ready'
  // Left out for 'unsettled' because its main button is already this check, and while installing,
  // when only pausing is offered.
  const mayCheck = standing && standing !== 'installing' && standing !== 'unsettled'
  return html`${
    required
      ? html`<div class="line" style="margin-inline-end: auto"><button type="button" class="plain" data-action="account-logout">${icon('log-out')}退出登录</button><button
          type="button" class="plain" data-legal="website">使用帮助</button><button type="button" class="plain" data-action="account-recharge">积分充值</button></div>`
      : nothing
  }${mayRepair ? button('repair', '检查修复') : nothing}${mayCheck ? button('check', '重新检查') : nothing}${
    next ? button(...next, standing === 'installing' ? '' : 'primary') : nothing
  }${required ? nothing : html`<button type="button" class=${next ? 'plain' : 'primary'} data-vc-close>完成</button>`}`
}

// ---- where it is shown

let cover: HTMLElement | undefined

/** Publishing, finished videos and the account stay open for the hours that a download may take. */
function drawCover(): void {
  const content = $('#content')!
  const isShown = shell.route === 'ai' && !!seen && isRequired(seen)
  // Blocks clicks and focus in the content beneath. The cover is placed after the content, not
  // inside it, or it would be inert as well.
  content.inert = isShown
  if (!isShown) {
    // Only taken out of the page: the element is kept and drawn into again the next time.
    cover?.remove()
    return
  }
  if (!cover) {
    cover = document.createElement('div')
    cover.className = 'cover'
  }
  draw(
    html`<dialog open aria-labelledby="pack-title" style="--dialog: 620px"><header><h2 id="pack-title">准备创作资源</h2></header>
      <div class="dialog-body">${body(true)}</div><footer>${actions(true)}</footer></dialog>`,
    cover,
  )
  if (!cover.isConnected) content.after(cover)
  // While no dialog is open, the one in the cover is the panel that running work belongs to. A
  // panel opened from the settings is not replaced.
  if (!panel?.open) panel = cover.querySelector('dialog')!
}

/** Runs after every drawing: another user has another look. */
export function keepResourcePack(): void {
  const { loggedIn, user: now } = shell.data.account
  if (isConcerned() && user !== (loggedIn ? now?.id : undefined)) {
    // Set before the look, because look draws again and so comes back here; with the old id each
    // drawing would start another look.
    user = loggedIn ? now?.id : undefined
    // What was seen for the former user must not be shown to the next one; without a snapshot the
    // cover goes away until the look answers.
    seen = undefined
    look().catch(() => {}) // asked again soon
  }
  drawCover()
}

export const openResourcePack: Taker = target => {
  // A click outside the entry in the settings is not taken.
  if (!target.closest('[data-vocaret-permanent]')) return false
  panel = vcModal(
    '资源包',
    () => body(false),
    () => actions(false),
    { width: '620px' },
  )
  // The dialog opens at once with what was last seen and is redrawn when this look answers.
  return work.run(look)
}

export const loginResources = () => {
  // Nothing is shown either before the first look or when the machine has no line to tell.
  const line = seen && loginLine(seen)
  return line ? html`<small role="status" data-login-resources>${line}</small>` : nothing
}

/** New work was refused because the pack has gone in the meantime: the next look shows why. */
export function takeMissingPack({ code }: { code?: string }): boolean {
  // The refusal only prompts a fresh look. The answer is false whatever the code is, and a failed
  // look is passed over in silence.
  if (code === 'LOCAL_RESOURCES_NOT_READY') look().catch(() => {})
  return false
}

/** For as long as the page lives. */
export const startResourcePack = () =>
  poll(look, { every: EVERY, needed: () => isConcerned() && (isMoving() || Date.now() - seenAt > SELDOM) })
