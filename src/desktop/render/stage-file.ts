import { randomUUID } from 'node:crypto'
import { constants } from 'node:fs'
import { chmod, copyFile } from 'node:fs/promises'
import { rename, rm } from '../base/files.ts'

/**
 * Puts a copy of a file into a render folder, as a clone where the disk can. It is never a link, so that nothing done
 * in that folder reaches the file itself.
 */
export async function stageFile(source: string, target: string): Promise<void> {
  const temporary = `${target}.${randomUUID()}.tmp`
  try {
    await copyFile(source, temporary, constants.COPYFILE_FICLONE)
    await chmod(temporary, 0o644) // messengers mark what they receive as read-only: nobody could replace such a copy
    await rename(temporary, target)
  } finally {
    await rm(temporary, { force: true })
  }
}
