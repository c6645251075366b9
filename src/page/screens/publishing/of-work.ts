import { grouped } from '../../../shared/grouped.ts'

interface OfWork {
  workId: string
}

const known = new WeakMap<readonly OfWork[], Map<string, OfWork[]>>()

/** The rows of a list that belong to a work. Every line of a long list of works asks for its own. */
export function ofWork<Row extends OfWork>(rows: readonly Row[], workId: string): Row[] {
  if (!known.has(rows))
    known.set(
      rows,
      grouped(rows, row => row.workId),
    )
  return (known.get(rows)!.get(workId) ?? []) as Row[]
}
