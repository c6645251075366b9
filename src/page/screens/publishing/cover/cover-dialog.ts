/*
 * Lets the user pick a cover from a moment of the work's video or from a picture, crop it, and
 * store it in the work's draft. Each tab keeps its own crop and message in `own`. Handlers change
 * the variables of this closure and then call show(), which redraws the dialog from them; slow
 * steps run through attempt(), one at a time. On confirm the full picture is captured or reused,
 * the host cuts it, and the draft is saved before the dialog closes and the page is rendered
 * again.
 */
import { html, nothing, type TemplateResult } from 'lit-html'
import { styleMap } from 'lit-html/directives/style-map.js'
import { kestoErrors } from '../../../../shared/errors/error-texts.ts'
import { LARGEST_COVER } from '../../../../shared/publishing/draft.ts'
import { kestoMedia } from '../../../../shared/publishing/publishing-media.ts'
import { render } from '../../../frame/render.ts'
import { kesto } from '../../../host/adapter.ts'
import { redraw } from '../../../kit/dialog.ts'
import { $ } from '../../../kit/html.ts'
import { tabs } from '../../../kit/ui-components.ts'
import { coverOf, setCover } from '../adopt.ts'
import { openDialog } from '../dialogs.ts'
import { formOf, type WorkForm } from '../drafts.ts'
import { project } from '../scope.ts'
import { areaOf, type Cropping, cropBox, cropped, wheelFactor, zoomBy } from './crop-box.ts'
import { Film } from './film.ts'
import type { CoverKind } from './geometry.ts'
import { MadeCovers } from './made-covers.ts'

// Makes the cover of a work: a picture of its video, or one of the user's own, and the part of it that is shown.

const PICTURES = ['image/jpeg', 'image/png', 'image/webp']

interface Source {
  /**
   * Stays undefined until the picture has been measured, and is cleared when the video is lost;
   * without it nothing can be confirmed.
   */
  crop?: Cropping
  message: string
  failed: boolean
}

type Tab = 'frame' | 'upload'

/** The cover counts only once it is saved with the work's words. */
async function saveCover(form: WorkForm, kind: CoverKind, id: string): Promise<void> {
  const before = coverOf(form.draft, kind)
  setCover(form.draft, kind, id)
  try {
    await form.save()
  } catch (error) {
    // A failed save puts the former cover back, so the draft doesn't name one that was never
    // saved. The error goes on to attempt(), which shows it.
    setCover(form.draft, kind, before)
    throw error
  }
}

export function openCoverDialog(workId: string, kind: CoverKind): void {
  const form = formOf(workId)
  const original = coverOf(form.draft, kind)
  const made = new MadeCovers(workId)
  const own: Record<Tab, Source> = {
    frame: { message: '', failed: false },
    upload: { message: '', failed: false },
  }
  let tab: Tab = 'frame'
  let busy = false
  let isOver = false
  /** The picture of the upload tab; the work's own cover until another one is chosen. */
  let picture = { id: '', changed: false }
  /** The last results: a second try makes nothing anew. */
  let captured = { time: -1, id: '' }
  let result = { stamp: '', id: '' }

  const film = new Film(workId, {
    start: $<HTMLVideoElement>('[data-preview] video')?.currentTime ?? 0,
    // cropped() throws when the video is too small for this kind of cover; Film catches that and
    // answers with failed(), `lost` being true.
    opened: size => {
      own.frame.crop = cropped(size, kind)
    },
    changed: () => show(),
    failed(message, lost) {
      // Only a lost video gives up its crop. A missing thumbnail strip or a failed playback passes
      // no `lost`, so its message appears as a plain status and the crop stays usable.
      if (lost) own.frame.crop = undefined
      tell('frame', message, lost)
    },
  })

  // ----- what happens

  function show() {
    // Work may end after the dialog was closed. `dialog` is assigned last in this function, so
    // show() must not run before openDialog() has returned.
    if (dialog.isConnected) redraw(dialog)
  }
  function tell(where: Tab, message: string, failed = false) {
    Object.assign(own[where], { message, failed })
    show()
  }
  /** One thing at a time; the dialog can be closed meanwhile. */
  const attempt = async (message: string, work: () => Promise<void>) => {
    if (busy) return
    const where = tab
    busy = true
    tell(where, message)
    try {
      await work()
      // Must come before tell(), whose redraw reads `busy`; otherwise the buttons would be drawn
      // disabled and stay so.
      busy = false
      tell(where, '')
    } catch (error) {
      busy = false
      tell(where, kestoErrors.message(error) || '封面处理未完成，请重试', true)
    }
  }
  const load = async (id: string, changed: boolean) => {
    const image = new Image()
    image.src = kestoMedia('cover', id)
    // The natural size is known only after decoding. `crop` and `picture` are set after everything
    // that can throw, so a picture that fails leaves the previous one in place.
    await image.decode()
    own.upload.crop = cropped({ width: image.naturalWidth, height: image.naturalHeight }, kind)
    picture = { id, changed }
  }
  const choose = () =>
    attempt('正在选择图片…', async () => {
      const id = await kesto.choosePublishCover(workId, 'original')
      if (id !== null) await load(made.take(id), true)
    })
  const drop = (file: File) =>
    attempt('正在读取图片…', async () => {
      if (!file.size || file.size > LARGEST_COVER) throw new Error('封面图片最大20MB，请选择较小的图片')
      // Some files come without a type; they pass here and are left to the import. Both checks
      // precede reading the bytes, so a file over the limit is not loaded into memory.
      if (file.type && !PICTURES.includes(file.type.toLowerCase())) throw new Error('请选择JPG、PNG或WebP图片')
      const bytes = new Uint8Array(await file.arrayBuffer())
      await load(made.take(await kesto.importDroppedPublishCover(workId, { bytes })), true)
    })
  const turnTo = (next: Tab) => {
    if (busy) return
    film.video.pause()
    tab = next
    show()
    // Comes after `tab` is set, because attempt() sends its messages to the current tab. If
    // loading fails, `picture.id` stays empty and the next turn to this tab tries again.
    if (tab === 'upload' && original && !picture.id) attempt('正在读取封面…', () => load(original, false))
  }

  /** The full picture that the cover is cut from. */
  const sourceId = async (): Promise<string> => {
    if (tab === 'upload') return picture.id
    film.video.pause()
    const time = film.moment
    // `captured.time` starts at -1 and film.moment is at least 0, so the first confirm captures.
    // Pausing first keeps the moment from moving on.
    if (captured.time !== time) {
      const id = made.take(await kesto.capturePublishCover(workId, time, 'original'))
      captured = { time, id }
    }
    return captured.id
  }
  const confirm = () => {
    // The work's own cover with an untouched crop needs no new file and no save.
    if (tab === 'upload' && picture.id === original && !picture.changed) return dialog.close()
    attempt('正在保存封面…', async () => {
      const area = areaOf(own[tab].crop!)
      const source = await sourceId()
      const stamp = JSON.stringify([source, area])
      // If only the save failed, a second confirm finds the same source and area and goes straight
      // to saving. Moving the crop changes the stamp, so just the cut is made again.
      if (result.stamp !== stamp) {
        const id = made.take(await kesto.cropPublishCover(workId, source, kind, area))
        result = { stamp, id }
      }
      // Closing the dialog while the cover is being made counts as cancelling: the draft stays
      // untouched.
      if (!dialog.isConnected) return
      await saveCover(form, kind, result.id)
      // Has to precede dialog.close(), since closing runs made.close().
      made.keep(result.id)
      dialog.close()
      render()
    })
  }

  // ----- what is seen

  const changed = () => {
    film.video.pause()
    if (tab === 'upload') picture.changed = true
    show()
  }
  const wheel = (event: WheelEvent) => {
    const { crop } = own[tab]
    event.preventDefault()
    if (busy || !crop) return
    // Wheel up enlarges: a deltaY of -100 pixels gives exp(0.3), about 1.35. The height serves
    // wheels that report whole pages.
    zoomBy(crop, wheelFactor(event, (event.currentTarget as HTMLElement).clientHeight))
    changed()
  }
  const over = (event: DragEvent) => {
    // Browsers allow a drop only where dragover is cancelled.
    event.preventDefault()
    if (tab !== 'upload' || busy) return
    event.dataTransfer!.dropEffect = 'copy'
    // A dragleave also fires when the pointer passes onto a child; the next dragover sets the mark
    // again.
    isOver = event.type !== 'dragleave'
    show()
  }
  const dropped = (event: DragEvent) => {
    event.preventDefault()
    isOver = false
    if (tab !== 'upload' || busy) return show()
    const [file, ...others] = event.dataTransfer!.files
    if (!file || others.length) return tell('upload', '请每次拖入一张封面图片', true)
    drop(file)
  }

  const stage = (): TemplateResult => {
    const { crop } = own[tab]
    const ratio = crop ? `${crop.width / crop.height}` : ''
    const shown =
      tab === 'frame' ? film.video : html`<img src=${kestoMedia('cover', picture.id)} alt="上传的完整封面图片">`
    return html`<div class="screen" @wheel=${wheel} @dragenter=${over} @dragover=${over} @dragleave=${over} @drop=${dropped}>${
      crop
        ? html`<figure class="frame" style=${styleMap({ '--ratio': ratio })}>${shown}${cropBox(crop, { disabled: busy, changed })}</figure>`
        : tab === 'frame'
          ? html`<p role="status">${own.frame.failed ? '作品画面无法读取，请上传封面图片' : '正在读取作品画面…'}</p>`
          : nothing
    }${tab === 'upload' ? dropZone(!!crop) : nothing}</div>`
  }
  const dropZone = (isThere: boolean) => html`<div class="drop-zone ${isOver ? 'is-over' : ''}">
    <button type="button" ?disabled=${busy} @click=${choose}>${isThere ? '更换图片' : '点击上传封面'}</button>${
      isThere ? nothing : html`<p>或将图片拖到这里</p><small>JPG、PNG、WebP，最大20MB</small>`
    }</div>`

  // A frame must also have finished seeking, or the capture could differ from what is seen.
  const isReady = () => !!own[tab].crop && (tab === 'upload' || film.isSettled)
  const note = () => {
    const { message, failed } = own[tab]
    return message
      ? html`<small class=${failed ? 'error' : ''} role=${failed ? 'alert' : 'status'}>${message}</small>`
      : html`<small>拖动裁剪框或四角调整范围，滚轮缩放。</small>`
  }

  const dialog = openDialog(
    '封面设置',
    () => html`${stage()}${tab === 'frame' ? film.timeline(busy || !own.frame.crop) : nothing}`,
    () => html`${note()}<button type="button" class="plain" data-vc-close>取消</button>
      <button type="button" class="primary" aria-busy=${busy || nothing} ?disabled=${busy || !isReady()} @click=${confirm}>确认</button>`,
    {
      id: 'cover-editor',
      closeLabel: '关闭封面设置',
      width: '880px',
      layout: 'stage cropping',
      scope: project,
      head: (title, closer) =>
        html`${title}<small>${kind === 'portrait' ? '竖封面 · 3:4' : '横封面 · 4:3'}</small>${tabs({
          name: '封面来源',
          joined: true,
          items: [
            { id: 'frame', name: '封面截取', disabled: busy },
            { id: 'upload', name: '上传封面', disabled: busy },
          ],
          chosen: tab,
          choose: id => turnTo(id as Tab),
        })}${closer}`,
      closed() {
        made.close()
        film.close()
      },
    },
  )
}
