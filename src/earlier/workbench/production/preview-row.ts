/*
 * Chooses the row for a preview: the picked entry, else the first of the current group, else the
 * first of all. An empty list gives undefined.
 */
import type { AllocationRow } from '../library/allocate.ts'

interface Shown {
  mode: 'single' | 'batch'
  groupId?: string
  entryId?: string
  tab: string
}

/** The entry that a preview shows. */
export function previewRow(rows: AllocationRow[], { mode, groupId, entryId, tab }: Shown): AllocationRow | undefined {
  if (mode !== 'batch') return rows[0]
  const chosen = tab === 'allocation' && entryId ? rows.find(({ id }) => id === entryId) : undefined
  return chosen ?? rows.find(row => row.groupId === groupId) ?? rows[0]
}
