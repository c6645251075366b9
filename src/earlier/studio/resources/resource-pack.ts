/*
 * Shows the state of the local resource pack and lets the user install, repair, pause or move it,
 * or go on in the cloud. `createResources` holds the state and builds the content and buttons,
 * while its `place` decides where they are drawn: in a dialog or in an element of a page. On
 * Windows it reads a snapshot at the start and then polls; commands run one at a time and read
 * again afterwards. Whoever creates it must call `begin`, and `end` when it goes.
 */
import { render as draw, html, nothing, type TemplateResult } from 'lit-html'
import { redraw, vcModal } from '../../../page/kit/dialog.ts'
import { poll } from '../../../page/kit/poller.ts'
import { kestoErrors } from '../../../shared/errors/error-texts.ts'
import type { HardwareReport, PublicBundleSnapshot } from '../../../shared/tasks/routing.ts'
import { choice } from '../fields.ts'
import type { ResourceState, StudioServices } from '../services.ts'

const TECHNICAL = /Qwen|Whisper|CosyVoice|torch|Python|pip|Traceback|safetensors|gguf|modelscope|\.whl/i

/** What the user reads of a failure; the names of programs say nothing to them. */
function resourceError(failure: unknown): string {
  // The test is made on the raw message, before it is translated, and ignores case. Something
  // thrown without a message is tested as a string.
  const raw = (failure as Error).message ?? String(failure)
  return TECHNICAL.test(raw) ? '本地资源处理失败，请点击修复后重试' : kestoErrors.message(failure)
}

/**
 * Binary units: 5368709120 bytes are shown as "5.0 GB".
 */
const gigabytes = (bytes: number) => `${(bytes / 1024 ** 3).toFixed(1)} GB`

/**
 * Drops the maker's prefix and turns megabytes into gigabytes: "NVIDIA GeForce RTX 3060" with
 * 12288 becomes "RTX 3060 · 12.0 GB".
 */
const cardName = ({ name, vramMB }: HardwareReport['gpus'][number]): string =>
  `${name.replace(/^NVIDIA GeForce /, '')} · ${(vramMB / 1024).toFixed(1)} GB`

type Bundle = PublicBundleSnapshot['bundle']

/** How far the resource pack is: the first that holds. */
function bundleState({ status, enabled, complete }: Bundle, busy: boolean): { name: string; failed?: true } {
  // Work in progress comes before a stored error, so a repair under way reads as preparing and not
  // as failed.
  if (busy) return { name: '准备中' }
  if (status === 'error') return { name: '需修复', failed: true }
  if (status === 'paused') return { name: '已暂停' }
  // Enabled outranks complete: a pack can be installed without being in use.
  return { name: enabled ? '已就绪' : complete ? '已安装' : '未安装' }
}

/**
 * Just the services used here, so a caller needs no whole studio to show the resources.
 */
type Services = Pick<
  StudioServices,
  | 'platform'
  | 'refusals'
  | 'modelResourceSnapshot'
  | 'modelResourceDisk'
  | 'modelResourceBundleAction'
  | 'modelResourcePause'
  | 'modelResourceDirectory'
>

interface Place {
  show(): void
  /** A dialog goes when there is nothing more to do; a part of a page stays. */
  close?(): void
}

/** Installs what models on this machine need. `useCloud` goes on without them. */
function createResources(services: Services, useCloud: () => Promise<unknown>, place: Place) {
  let state: ResourceState | undefined
  let message = ''
  // These flags are shared by everything below. `isCommanded` lets one command run, `isReading`
  // one snapshot, and `isOver` stops drawing after the end while calls are still on their way.
  let isCommanded = false
  let isReading = false
  let isOver = false
  const canInstall = services.platform === 'win32'
  // Every redraw goes through here, so a late answer can't draw into a place that was given up.
  const show = () => isOver || place.show()

  const read = async (refresh: boolean) => {
    if (isReading) return
    isReading = true
    // A refresh asked for by the user redraws at once, which disables the button for checking
    // again; a poll stays quiet until it has an answer.
    if (refresh) show()
    try {
      state = await services.modelResourceSnapshot(refresh)
    } catch (failure) {
      // The last good `state` stays, so the facts remain visible beside the message.
      message = resourceError(failure)
    } finally {
      isReading = false
      show()
    }
  }
  /** One at a time, however often it is pressed. */
  const command =
    (work: () => Promise<unknown>, refresh = false) =>
    async () => {
      // The flag belongs to the whole object and not to one button. Drawing makes new handlers
      // each time, and they still exclude each other.
      if (isCommanded) return
      isCommanded = true
      // The former failure goes when a new command starts; polling doesn't clear it.
      message = ''
      show()
      try {
        await work()
        if (!isOver) await read(refresh)
      } catch (failure) {
        message = resourceError(failure)
      }
      isCommanded = false
      show()
    }
  // Closes only after the switch succeeded; if it fails, the message appears here. Closing a
  // dialog ends this object, so no snapshot is read afterwards.
  const cloud = command(async () => {
    await useCloud()
    place.close?.()
  })

  const facts = ({ hardware, root, bundle }: ResourceState, busy: boolean): TemplateResult => {
    const { name, failed } = bundleState(bundle, busy)
    const { gpus, ramBytes, freeBytes, disks = [] } = hardware
    // Built and called at once, because the path is known only when a disk is chosen. The empty
    // path is the list's first entry and moves nothing.
    const change = (path: string) =>
      command(async () => {
        if (path) state = await services.modelResourceDisk(path)
      })()
    const places = disks.map(({ path, freeBytes }) => ({ id: path, name: `${path} · ${gigabytes(freeBytes)} 可用` }))
    return html`<div class="line"><h3>资源包</h3><span class="status end" data-status=${failed ? 'failed' : nothing}>${name}</span></div>
      <p>一次安装，一键启用，创作能力自动就绪。</p>
      <div class="line">${['文案与视频理解', '自然配音与音色', '自动字幕'].map(able => html`<span class="chip">${able}</span>`)}</div>
      <dl><dt>资源约</dt><dd>${gigabytes(bundle.size)} · 建议预留 25 GB 空间</dd>
        <dt>显卡 / 显存</dt><dd title=${gpus.map(cardName).join(' / ')}>${gpus[0] ? cardName(gpus[0]) : '未检测到独立显卡'}</dd>
        <dt>内存</dt><dd>${gigabytes(ramBytes)}</dd><dt>磁盘可用空间</dt><dd>${gigabytes(freeBytes)}</dd><dt>资源存储位置</dt><dd>${root}</dd></dl>
      <div class="pairs">${
        disks.length
          ? choice('更换磁盘', [{ id: '', name: '选择磁盘' }, ...places], '', change, { disabled: busy })
          : nothing
      }<button type="button" ?disabled=${busy} @click=${command(services.modelResourceDirectory)}>更换目录</button></div>`
  }
  // A failure met here comes before what the pack says of itself, and an unsupported machine gets
  // the requirements.
  const told = ({ supported, bundle }: PublicBundleSnapshot) =>
    message || (supported ? bundle.message : '当前支持 Windows x64 与 NVIDIA 显卡。')
  // Busy through an operation reported by the service or a command sent from here. The second
  // covers the time until a snapshot shows the first.
  const isBusy = () => !!state?.operation || isCommanded

  const content = () => {
    if (!canInstall)
      return html`<p>本地资源需要配备 NVIDIA 显卡的 Windows 电脑。你可以继续使用云端积分创作。</p><p class="error" role="alert">${message}</p>`
    // Before the first snapshot there is nothing to show but the wait, or why the reading failed.
    if (!state) return html`<p role="status">${message || '正在检测设备与本地资源…'}</p>`
    const { bundle } = state
    const isFailed = !!message || bundle.status === 'error'
    // Progress is a fraction of 1 and is rounded down, so 0.996 reads 99% and 100% appears only at
    // the end.
    return html`${facts(state, isBusy())}<p class=${isFailed ? 'error' : nothing} role="status">${told(state)}</p>${
      isBusy()
        ? html`<div class="task"><span>正在准备</span><output>${Math.floor(bundle.progress * 100)}%</output><progress max="1" value=${bundle.progress}></progress></div>`
        : html`<small>支持断点续传，已安装的资源会自动复用。</small>`
    }`
  }
  const buttons = () => {
    const busy = isBusy()
    const refusal = services.refusals.setMode
    // `state` may still be missing while the buttons are already drawn; `repairable` is then
    // false, which keeps the enable button disabled.
    const { repairable = false, bundle } = state ?? {}
    const label = busy
      ? '正在启用…'
      : bundle?.enabled
        ? '已启用'
        : bundle?.status === 'paused'
          ? '继续启用'
          : '一键启用'
    // Makes the handler and doesn't run it; the service is called on the click.
    const act = (name: 'enable' | 'repair') => command(() => services.modelResourceBundleAction(name))
    // The cloud button is there on every platform, with the refusal as its title when switching
    // isn't allowed. The close button is left out in a page, where there is no `close`.
    return html`<button type="button" class="plain" title=${refusal ?? nothing} ?disabled=${busy || !!refusal} @click=${cloud}>继续使用云端积分创作</button>${
      !canInstall
        ? place.close && html`<button type="button" class="end" data-vc-close>关闭</button>`
        : html`<button type="button" class="plain end" ?disabled=${isReading} @click=${command(async () => {}, true)}>重新检测</button>${
            busy
              ? html`<button type="button" @click=${pause}>暂停</button>`
              : repairable
                ? html`<button type="button" @click=${act('repair')}>一键修复</button>`
                : nothing
          }<button type="button" class="primary" ?disabled=${busy || !repairable || bundle?.enabled} @click=${act('enable')}>${label}</button>`
    }`
  }
  const pause = command(services.modelResourcePause)
  // Starts as soon as the object is created and runs until `end`. On other platforms nothing is
  // polled and stopping does nothing.
  const stop = canInstall ? poll(() => read(false), { every: 1200 }) : () => {}
  return {
    content,
    buttons,
    begin: () => canInstall && read(true),
    end() {
      // Set as well as stopping the poll, because a snapshot already asked for still arrives.
      isOver = true
      stop()
    },
  }
}

export function openResources(services: Services, useCloud: () => Promise<unknown>): void {
  // `dialog` is assigned after the pack, which is fine as both arrows read it later; `begin` must
  // therefore stay below the dialog. However the dialog is closed, `closed` ends the polling.
  const pack = createResources(services, useCloud, { show: () => redraw(dialog), close: () => dialog.close() })
  const dialog = vcModal('本地创作资源', pack.content, pack.buttons, {
    id: 'resource-pack',
    width: '640px',
    closeLabel: '关闭本地资源',
    closed: pack.end,
  })
  pack.begin()
}

/** The same as a part of a page. Answers how to take it away. */
export function mountResources(place: HTMLElement, services: Services, useCloud: () => Promise<unknown>): () => void {
  // Draws content and buttons together, as a page has no separate footer for them.
  const show = () => draw(html`${pack.content()}<div class="line">${pack.buttons()}</div>`, place)
  const pack = createResources(services, useCloud, { show })
  // Draws once without waiting, since on other platforms `begin` reads nothing and so causes no
  // drawing.
  show()
  pack.begin()
  return () => {
    // Ends first, so that a late snapshot can't fill the emptied place again.
    pack.end()
    draw(nothing, place)
  }
}
