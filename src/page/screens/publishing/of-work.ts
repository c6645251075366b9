interface OfWork {
  workId: string
}

const known = new WeakMap<readonly OfWork[], Map<string, OfWork[]>>()

/** The rows of a list that belong to a work. Every line of a long list of works asks for its own. */
export function ofWork<Row extends OfWork>(rows: readonly Row[], workId: string): Row[] {
  let works = known.get(rows) as Map<string, Row[]> | undefined
  if (!works) {
    works = new Map()
    for (const row of rows) {
      const own = works.get(row.workId)
      if (own) own.push(row)
      else works.set(row.workId, [row])
    }
    known.set(rows, works)
  }
  return works.get(workId) ?? []
}
