/*
 * Makes the drag handlers for one drop area and remembers whether files are held over it,
 * repainting only when that changes. `wanted` is asked at each event, so what the area takes can
 * change in between.
 */
import { render } from '../../frame/render.ts'
import { holdsFiles, refusalOf } from '../../kit/file-zone.ts'
import { status } from '../../kit/notice.ts'
import type { Drop } from './tab.ts'

/** Takes files that are held over a part of the page and let go there. */
export function dropTarget(wanted: () => Drop | undefined) {
  let held = false
  const hold = (now: boolean) => {
    if (now === held) return
    held = now
    render()
  }
  return {
    isOver: () => held,
    over(event: DragEvent) {
      if (!wanted() || !holdsFiles(event)) return
      // Without this the browser would not allow a drop here.
      event.preventDefault()
      event.dataTransfer!.dropEffect = 'copy'
      const area = event.currentTarget as HTMLElement
      // `dragleave` also fires on the way to a child element, which still counts as being over the
      // area.
      hold(event.type !== 'dragleave' || area.contains(event.relatedTarget as Node | null))
    },
    drop(event: DragEvent) {
      const drop = wanted()
      const files = [...(event.dataTransfer?.files ?? [])]
      if (!drop || !files.length) return
      event.preventDefault()
      hold(false)
      const refusal = refusalOf(files, drop)
      if (refusal) status(refusal)
      else drop.take(files)
    },
  }
}
