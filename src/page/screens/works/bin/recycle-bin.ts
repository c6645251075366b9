import { html, nothing, type TemplateResult } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import { kestoErrors } from '../../../../shared/errors/error-texts.ts'
import type { NamedTrashRow, PublishingOperations } from '../../../../shared/publishing/operations.ts'
import { refresh } from '../../../frame/workspace.ts'
import { kesto } from '../../../host/adapter.ts'
import { kestoConfirm } from '../../../kit/confirm.ts'
import { vcModal } from '../../../kit/dialog.ts'
import { icon } from '../../../kit/icon-runtime.ts'
import { status } from '../../../kit/notice.ts'
import { fresh, isStale } from '../../../kit/scope.ts'
import { working } from '../../../kit/working.ts'
import { shell } from '../../../state/shell-state.ts'
import { vocaretLocal } from '../../../state/store.ts'
import { project, session } from '../../publishing/scope.ts'

type PurgePreview = ReturnType<PublishingOperations['previewPurgeLibrary']>

const KINDS = { asset: '素材', work: '作品' }

/** What a deletion would come to. Two that read the same are the same decision. */
const decisionOf = ({ referenceOnly, references }: PurgePreview): string =>
  JSON.stringify([
    referenceOnly,
    references.map(({ kind, id, projectId, archived }) => [kind, id, projectId, archived].join()).sort(),
  ])

const lines = (failures: string[]) => failures.map(failure => `\n${failure}`).join('')

/** Shows what was thrown away in the open project: it can come back, or go for good. */
export async function openRecycleBin(): Promise<void> {
  const { projectId } = shell
  /** What comes after another project was opened, or somebody else signed in, is nobody's business any more. */
  const mine = <T>(answer: Promise<T>) => fresh(answer, session, project)
  let rows = await mine(kesto.libraryTrash(projectId))
  const work = working(() => dialog)

  const read = async () => {
    await mine(refresh())
    if (dialog.open) rows = await mine(kesto.libraryTrash(projectId))
  }
  const act = (job: () => Promise<unknown>) => () => work.run(job)

  const restore = ({ kind, item_id }: NamedTrashRow) =>
    act(async () => {
      const { skippedReferences } = await mine(kesto.restoreLibrary(projectId, kind, item_id))
      await read()
      status(skippedReferences ? '已恢复素材；部分引用已被编辑，保留当前内容，未自动覆盖' : '已恢复', 'done')
    })

  const purge = async ({ kind, item_id }: NamedTrashRow, { referenceOnly }: PurgePreview) => {
    const answer = await mine(kesto.purgeLibrary(projectId, kind, item_id, referenceOnly))
    const { state } = vocaretLocal
    state.works = state.works.filter(({ id }) => id !== item_id) // its creation can save it again
    return answer
  }

  const purgeOne = (row: NamedTrashRow) =>
    act(async () => {
      const preview = await mine(kesto.previewPurgeLibrary(projectId, row.kind, row.item_id))
      const { response } = await kestoConfirm({
        title: '永久删除',
        subject: row.name,
        message: question(preview),
        buttons: ['取消', '永久删除'],
        type: 'warning',
      })
      if (response !== 1 || !dialog.open) return
      const { referenceOnly, fileRemoved } = await purge(row, preview)
      await read()
      const rest = referenceOnly ? '共享文件仍保留' : '本地文件此前已不存在'
      status(fileRemoved ? '已永久删除本地文件' : `已永久移除回收站记录，${rest}`, 'done')
    })

  const clear = act(async () => {
    const failures: string[] = []
    const previews = new Map<NamedTrashRow, PurgePreview>()
    const attempt = async (row: NamedTrashRow, work: () => Promise<unknown>) => {
      if (!dialog.open) return
      await work().catch(error => {
        if (isStale(error)) throw error
        failures.push(`${row.name}：${kestoErrors.message(error)}`)
      })
    }
    const look = ({ kind, item_id }: NamedTrashRow) => mine(kesto.previewPurgeLibrary(projectId, kind, item_id))
    for (const row of rows) await attempt(row, async () => previews.set(row, await look(row)))
    if (!dialog.open) return

    let cleared = 0
    if (previews.size) {
      const { response } = await kestoConfirm({
        title: '清空回收站',
        message: `清空当前工程回收站的 ${rows.length} 项（包含素材和作品）？其中 ${previews.size} 项可尝试清理。
这会永久删除对应的本地文件，不进入系统废纸篓，且不可恢复。共享文件仅移除引用记录，不会擅自升级为删除文件。${
          failures.length ? `\n以下项目将保留：${lines(failures)}` : ''
        }`,
        buttons: ['取消', '清空回收站'],
        type: 'warning',
      })
      if (response !== 1) return
      for (const [row, preview] of previews)
        await attempt(row, async () => {
          if (decisionOf(await look(row)) !== decisionOf(preview))
            throw new Error('引用状态已变化，请重新确认；本次保留')
          await purge(row, preview)
          cleared++
        })
    }
    if (!dialog.open) return
    await read()
    const summary = `已清理 ${cleared} 项`
    if (failures.length) work.error = `${summary}；${failures.length} 项未清理${lines(failures)}`
    else status(summary, 'done')
  })

  const row = (thrown: NamedTrashRow): TemplateResult => {
    const { kind, name } = thrown
    return html`<li><div><b title=${name}>${name}</b><small>${KINDS[kind]}</small></div>
      <button type="button" ?disabled=${!!work.now} @click=${restore(thrown)}>恢复</button>
      <button type="button" class="plain" ?disabled=${!!work.now} @click=${purgeOne(thrown)}>永久删除</button></li>`
  }
  const dialog = vcModal(
    '回收站',
    () => html`<p class="error lines" id="library-trash-error" role="status">${work.error}</p>
      ${
        rows.length
          ? html`<ul class="rows titled">${repeat(rows, ({ item_id }) => item_id, row)}</ul>`
          : html`<div class="ui-empty">${icon('trash-2')}<h2>回收站为空</h2></div>`
      }
      <small>移入回收站后可以恢复。永久删除会直接删除对应的本地文件，不进入系统废纸篓，且无法恢复。其他作品还在使用的文件不能删除；回收站里有几条记录共用一个文件时，删除最后一条才会删除它。</small>`,
    () => html`<button type="button" class="plain end" ?disabled=${!!work.now || !rows.length} aria-busy=${!!work.now || nothing}
      @click=${clear}>清空回收站</button>`,
    { id: 'library-trash-dialog', width: '640px', closeLabel: '关闭回收站' },
  )
}

function question({ referenceOnly, references }: PurgePreview): string {
  if (!referenceOnly)
    return '永久删除该项目及其对应的本地文件？此操作不可恢复，也不会进入系统废纸篓。其他位置的原始副本不会删除。'
  const names = references.map(({ projectName, name }) => `${projectName} · ${name}`).join('、')
  return `仅永久移除当前回收站记录？此操作不可恢复。
本地文件仍被以下回收站记录引用，将继续保留：${names}。
最后一个引用记录移除时才删除本地文件。`
}
