import type { Dialogs, FileChoice } from '../window/dialogs.ts'

/** The files that the user dropped on the page; without any, those chosen now. None when that is cancelled. */
export async function chosenFiles(
  { openFiles }: Dialogs,
  dropped: unknown,
  { unusable, ...choice }: FileChoice & { unusable: string },
): Promise<string[]> {
  if (dropped === undefined) return openFiles(choice)
  const files: unknown[] = choice.several ? (Array.isArray(dropped) ? dropped : []) : [dropped]
  const isPath = (file: unknown): file is string => typeof file === 'string' && file !== ''
  if (!files.length || files.length > 100 || !files.every(isPath)) throw new Error(unusable)
  return files
}
