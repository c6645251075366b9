import { kestoErrors } from '../../shared/errors/error-texts.ts'
import { holdOpen, redraw } from './dialog.ts'
import { status } from './notice.ts'
import { isStale } from './scope.ts'

interface Options {
  /** What is under way must not be walked away from. */
  holds?: boolean
  /** The sentence for a failure that says nothing. */
  otherwise?: string
  /** Shows a failure in a way of its own, or answers false. */
  takes?: (failure: unknown) => boolean
  /** Runs after each drawing. */
  drawn?: () => void
}

/**
 * What a dialog does for its user: one thing at a time, and why the last one failed. Once the dialog has gone, a failure is
 * told on the page, and an answer that nobody waits for any more ends the work in silence.
 */
export function working<Doing extends string = 'busy'>(
  dialog: () => HTMLDialogElement,
  { holds, otherwise = '操作未完成，请重试', takes, drawn }: Options = {},
) {
  const show = () => {
    if (!dialog().open) return
    if (holds) holdOpen(dialog(), !!work.now)
    else redraw(dialog())
    drawn?.()
  }
  /** Waits for an answer that only the open dialog can use. */
  const here = async <T>(answer: Promise<T>): Promise<T> => {
    const value = await answer
    if (!dialog().open) throw new DOMException('', 'AbortError')
    return value
  }
  const work = {
    now: '' as Doing | '',
    error: '',
    show,
    /** Says whether all went well. */
    async run(job: (wait: typeof here) => unknown, doing = 'busy' as Doing): Promise<boolean> {
      if (work.now) return false
      work.now = doing
      work.error = ''
      show()
      try {
        await job(here)
        return true
      } catch (failure) {
        if (isStale(failure)) dialog().close()
        else if (!takes?.(failure)) work.error = kestoErrors.message(failure) || otherwise
        if (!dialog().open && work.error) status(work.error)
        return false
      } finally {
        work.now = ''
        show()
      }
    },
  }
  return work
}
