/*
 * Maps action names to what is done with the words of works: dialogs for settings and covers, copy
 * written for one work or the selected ones, a batch that is checked before it is confirmed, and
 * another try at syncing a name. Copy generation is not waited for, so its failure is turned into
 * a notice here.
 */
import { selectedWorkIds } from '../../frame/works.ts'
import { kesto } from '../../host/adapter.ts'
import { status } from '../../kit/notice.ts'
import type { PublishingActions } from './actions.ts'
import { checkWorkFiles, confirmBatch } from './confirm.ts'
import { openCoverDialog } from './cover/cover-dialog.ts'
import type { CoverKind } from './cover/geometry.ts'
import { generateCopy, tell } from './generation.ts'
import { openPlatformPublishModal } from './platform-dialog.ts'
import { showOutcome } from './sync.ts'

/** The user can go on meanwhile: it takes minutes. */
const generate = (ids: string[]) => void generateCopy(ids).catch((error: Error) => status(error.message))

/** What can be done with the words of works. */
export const wordActions: PublishingActions = {
  'publish-platform-settings': openPlatformPublishModal,
  'publish-cover-preview': (id, { dataset }) => openCoverDialog(id, dataset.kind as CoverKind),
  'publish-ai-current': id => generate([id]),
  'publish-batch-ai': () => generate(selectedWorkIds()),
  async 'publish-batch-send'() {
    // Read once, so that the check and the confirmation get the same list.
    const ids = selectedWorkIds()
    if (await checkWorkFiles(ids)) confirmBatch(ids)
  },
  async 'publish-name-retry'(operationId) {
    const { workId, message } = await kesto.retryWorkNameSync(operationId)
    await showOutcome()
    // An empty message means success: it gets the default text and a 'done' notice, any other is
    // shown as a 'note'.
    const text = message || '作品名称已同步'
    tell(String(workId), text)
    status(text, message ? 'note' : 'done')
  },
}
