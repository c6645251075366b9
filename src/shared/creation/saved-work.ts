// A finished video becomes a work in two steps: it is written down as pending, and only when the list of works shows it
// with its file does it count as saved.

interface SavableWork {
  id: string
  projectId: string
  saveState?: 'pending' | 'saved'
}

interface ListedWork {
  id: string
  status: string
  outputBytes?: number | null
}

interface Saving<W extends SavableWork, S> {
  state: { works: W[] }
  record: W
  /** Writes the whole state. */
  persist: () => Promise<unknown>
  /** Reads what the list of works shows of a project. */
  project: (id: string) => Promise<S>
  /** Fails when somebody else has signed in meanwhile. */
  assertCurrent?: () => void
}

/** The work in the list, if its file is there. */
export const visibleSavedWork = <L extends ListedWork>(snapshot: { works?: L[] }, { id }: { id: string }) =>
  snapshot.works?.find(
    work => work.id === id && work.status === 'success' && Number.isFinite(work.outputBytes) && work.outputBytes! > 0,
  )

export async function persistSavedWork<W extends SavableWork, S extends { works?: ListedWork[] }>(
  saving: Saving<W, S>,
): Promise<{ record: W; snapshot: S }> {
  const { state, record, persist, project, assertCurrent = () => {} } = saving
  const placeOf = () => state.works.findIndex(({ id }) => id === record.id)
  const put = (work: W) => {
    const at = placeOf()
    if (at < 0) state.works.unshift(work)
    else state.works[at] = work
  }
  const previous = state.works[placeOf()]
  const pending: W = { ...previous, ...record, saveState: 'pending' }

  assertCurrent()
  put(pending)
  try {
    await persist()
  } catch (error) {
    const at = placeOf()
    if (previous) put(previous)
    else if (at >= 0) state.works.splice(at, 1)
    throw error
  }

  assertCurrent()
  const snapshot = await project(record.projectId)
  assertCurrent()
  if (!visibleSavedWork(snapshot, record)) throw new Error('成片文件已保留，作品列表尚未确认保存成功，请重试保存')

  const saved: W = { ...pending, saveState: 'saved' }
  put(saved)
  try {
    await persist()
    assertCurrent()
  } catch (error) {
    put(pending)
    throw error
  }
  return { record: saved, snapshot }
}
