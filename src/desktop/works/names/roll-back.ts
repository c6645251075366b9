/*
 * Undoes a prepared renaming from its journal entry: first the work's row, aliases and
 * registrations are compared with the recorded states, then the original file is made whole, then
 * the aliases are set back, and last the files that the renaming made are removed. Deleting comes
 * at the end because the backup or the target may be the only whole copy until then.
 */
import { existsSync } from 'node:fs'
import { sameFile } from '../../base/file-stamp.ts'
import type { PreparedEntry } from './name-journal.ts'
import { addName, digest, isFile, isSameEntry, removeFile, workFile } from './work-files.ts'
import type { NameServices } from './work-name-sync.ts'
import { changeRegistrations, changeWork, isSameState, registrations, workState } from './work-state.ts'

/**
 * Brings everything back to what it was before the renaming, in whichever of its steps it ended. Fails where something
 * is neither what was nor what the renaming made of it; then all files stay.
 */
export async function rollBack({ store, storage, records }: NameServices, entry: PreparedEntry, save: () => void) {
  const { workId, operationId, sha256, source, target, backup, ownedFiles, beforeSource, sourceAssociation } = entry
  const { beforeStore, afterStore, beforeStorage, afterStorage, beforeAliases, afterAliases, rollbackAliases } = entry

  // The renaming may have ended before or after it changed the row. The recorded after-state is
  // turned back, the before-state needs nothing, and anything else is a change from elsewhere that
  // must not be overwritten.
  if (afterStore && isSameState(workState(store, workId), afterStore))
    changeWork(store, workId, afterStore, beforeStore)
  else if (afterStore && !isSameState(workState(store, workId), beforeStore)) throw new Error('作品已变化')
  // `rollbackAliases` counts as known too, so that a rollback that was itself interrupted can run
  // again.
  const aliases = records.aliases(workId)
  if (![beforeAliases, afterAliases, rollbackAliases].some(known => known && isSameState(aliases, known)))
    throw new Error('作品来源关联已变化')
  if (afterStorage) {
    const isAfter = isSameState(registrations(storage, entry), afterStorage)
    changeRegistrations(storage, entry, isAfter ? afterStorage : beforeStorage, beforeStorage)
  }

  const made = ownedFiles[target]
  // True for a change such as "A.mp4" to "a.mp4" where the file system sees one name. Then
  // `source` seems to exist although the entry may be the file that was made.
  const isRespelled = source !== target && isSameEntry(source, target)
  if (isRespelled && made && !(await isFile(beforeSource, sha256))) await removeFile(made, sha256)
  if (!existsSync(source)) {
    // The backup is tried first, then the target; a missing file has no digest and never matches.
    const [whole] = await findWhole([backup, target], sha256)
    if (!whole) throw new Error('原文件不可用')
    addName(whole, source, () => {})
  }
  if ((await digest(source)) !== sha256) throw new Error('原文件已变化')

  const now = workFile(source)
  // A restored source can be a copy with another identity. Aliases refer to the exact file, so
  // they are planned anew for it, without the one of this operation.
  const isCopy = !sameFile(beforeSource, now)
  if (isCopy && records.contextHash(workId) !== sourceAssociation.contextHash) throw new Error('作品内容已变化')
  const others = beforeAliases.filter(alias => alias.operationId !== operationId)
  const replanned = () => records.plan({ ...sourceAssociation, aliases: others }, now, operationId)
  const restored = isCopy ? replanned() : beforeAliases
  entry.rollbackAliases = restored
  // Saved before the aliases change, so that after a crash in between the new ones are recognized.
  save()
  if (!isSameState(aliases, restored)) records.changeAliases(workId, aliases, restored)

  // Where both spellings are one entry, removing the target would remove the restored source.
  if (made && !isSameEntry(source, target)) await removeFile(made, sha256)
  if (ownedFiles[backup]) await removeFile(ownedFiles[backup], sha256)
}

async function findWhole(files: string[], sha256: string): Promise<string[]> {
  const digests = await Promise.all(files.map(file => digest(file)))
  return files.filter((_, at) => digests[at] === sha256)
}
