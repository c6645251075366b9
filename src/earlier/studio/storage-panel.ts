/*
 * Draws a panel about the storage folder into a given element and runs the move of that folder.
 * The record, the sizes, a problem text and a flag for a running move live in one closure; the
 * handlers change them and call `show`, which draws the panel anew from them. While a move runs, a
 * dialog shows its progress from a record that is read again and again.
 */
import { render as draw, html, nothing } from 'lit-html'
import { holdOpen, redraw, vcModal } from '../../page/kit/dialog.ts'
import { status } from '../../page/kit/notice.ts'
import { poll } from '../../page/kit/poller.ts'
import { kestoErrors } from '../../shared/errors/error-texts.ts'

// Where the projects lie, what they take up, and their move to another disk.

export interface StorageRecord {
  root: string
  progress?: { phase?: string; completed?: number; total?: number }
}

interface Usage {
  totalBytes?: number
  materialBytes?: number
  workBytes?: number
  freeBytes?: number
  unreadable?: boolean
}

export interface StorageServices {
  read(): Promise<StorageRecord>
  open(): Promise<unknown>
  /** Nothing when the user chooses none. */
  choose(): Promise<string | null>
  migrate(folder: string): Promise<StorageRecord>
  usage(): Promise<Usage>
}

export function sizeText(bytes: unknown): string {
  // Number.isFinite doesn't convert, so text and undefined end here too, and the cast below rests
  // on that.
  if (!Number.isFinite(bytes)) return '暂不可用'
  const size = bytes as number
  // KB are rounded up: 1 byte shows as 1 KB, while 0 stays 0 KB.
  if (size >= 1024 ** 3) return `${(size / 1024 ** 3).toFixed(2)} GB`
  return size >= 1024 ** 2 ? `${(size / 1024 ** 2).toFixed(1)} MB` : `${Math.ceil(size / 1024)} KB`
}

/**
 * A total that is absent or 0 counts as still checking; `{ total: 12 }` alone reads as 0 / 12.
 */
const phaseText = ({ phase, completed = 0, total }: NonNullable<StorageRecord['progress']> = {}) =>
  phase === 'complete' ? '迁移完成' : total ? `正在迁移 ${completed} / ${total} 个文件` : '正在检查工程文件'

export function mountStorage(place: HTMLElement, services: StorageServices): void {
  let record: StorageRecord | undefined
  let usage: Usage | undefined
  let problem = ''
  let moving = false

  const measure = async () => {
    problem = ''
    // The catch answers undefined, so a failure also drops older sizes and `show` falls back to
    // the problem text.
    usage = await services.usage().catch(() => void (problem = '空间统计暂不可用，可点击刷新重试。'))
    show()
  }
  const move = async () => {
    if (moving) return
    // Set before the folder is asked for, so a second press can't start another choice; the
    // finally clears it after a cancelled choice too.
    moving = true
    show()
    try {
      const folder = await services.choose()
      if (folder) await moveTo(folder)
    } finally {
      moving = false
      show()
    }
  }
  const moveTo = async (folder: string) => {
    const dialog = vcModal(
      '迁移存储目录',
      () => html`<p>${folder}</p><p role="status">${phaseText(record?.progress)}</p>
        <progress max=${record?.progress?.total ?? 1} value=${record?.progress?.completed ?? 0}></progress>
        <small>原导入位置的视频会保留</small>`,
      nothing,
    )
    holdOpen(dialog, true)
    const read = async () => {
      record = await services.read()
      redraw(dialog)
    }
    // `migrate` answers only at its end, so the progress until then comes from these reads.
    const stop = poll(read, { every: 750 })
    try {
      record = await services.migrate(folder)
      status('存储目录已迁移', 'done')
      await measure()
    } catch (error) {
      status(kestoErrors.message(error))
    } finally {
      // Reached after a failure as well, so that neither the reads nor the dialog outlast the
      // move.
      stop()
      dialog.close()
    }
  }
  const row = (name: string, bytes: unknown) => html`<dt>${name}</dt><dd>${sizeText(bytes)}</dd>`
  const show = () =>
    draw(
      html`<h2>文件存储</h2><p>${record?.root ?? '正在读取存储位置'}</p>
        <div class="line"><button type="button" @click=${services.open}>打开文件夹</button><button type="button" ?disabled=${moving}
          @click=${move}>更改并迁移</button><button type="button" class="plain" @click=${measure}>刷新空间统计</button></div>
        ${
          usage
            ? html`<dl>${row('账号工程目录', usage.totalBytes)}${row('导入素材占用', usage.materialBytes)}${row('视频作品占用', usage.workBytes)}${row('磁盘可用', usage.freeBytes)}</dl>
              <small>按当前账号目录内唯一文件的逻辑大小估算，硬链接不重复统计；不等同磁盘实际分配。不含目录外的原始副本与模型资源。${usage.unreadable ? ' 部分文件暂无法读取。' : ''}</small>`
            : html`<small>${problem || '正在统计当前账号工程目录占用…'}</small>`
        }`,
      place,
    )
  show()
  services
    .read()
    .then(answer => {
      record = answer
    })
    .finally(measure)
}
