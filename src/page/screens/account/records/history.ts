import type { HistoryPage } from '../../../../shared/account/history.ts'
import { kestoErrors } from '../../../../shared/errors/error-texts.ts'
import { render } from '../../../frame/render.ts'
import { signOutListeners } from '../../../frame/workspace.ts'
import { kesto } from '../../../host/adapter.ts'

// The shown page of the account's records. Only the newest question counts: what an older one brings is dropped.

const first = () => ({
  page: 0,
  /** Where each page begins, as the server has told with the page before. */
  cursors: [''],
  result: undefined as HistoryPage | undefined,
  problem: '',
  busy: false,
})

export const history = { ...first(), size: 10 }

let latest = 0

/** Reads the shown page again; what is shown stays until the answer is there. */
export async function readHistory(): Promise<void> {
  const number = ++latest
  const { cursors, page, size } = history
  Object.assign(history, { busy: true, problem: '' })
  const answer = await kesto.accountHistory(cursors[page], size).then(
    result => ({ result }),
    error => ({ problem: kestoErrors.message(error) || '记录暂未加载，请刷新重试' }),
  )
  if (number !== latest) return
  Object.assign(history, answer, { busy: false })
  render()
}

function show(change: Partial<typeof history>): Promise<void> {
  Object.assign(history, change, { result: undefined })
  const reading = readHistory()
  render()
  return reading
}

export const turnTo = {
  first: () => show({ page: 0, cursors: [''] }),
  previous: () => show({ page: history.page - 1 }),
  next() {
    const { page, cursors, result } = history
    return show({ page: page + 1, cursors: [...cursors.slice(0, page + 1), result!.next_cursor!] })
  },
}

export const showBy = (size: number) => show({ ...first(), size })

signOutListeners.push(() => {
  latest++
  Object.assign(history, first())
})
