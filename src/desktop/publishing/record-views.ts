import { join } from 'node:path'
import type { Account } from '../account/account.ts'
import type { CoverRecords, PublishCovers } from '../works/covers/publish-covers.ts'
import { coverFile, isCoverUsed, registerCover } from './records/covers.ts'
import { cancelMany } from './records/outcome.ts'
import type { Publishing } from './records/publishing.ts'
import type { DeliveryRecords } from './run/host.ts'

// The records of publishing as others see them, who know nothing else of it.

export function coverRecords(publishing: Publishing, account: Account): CoverRecords {
  const { pendingCovers } = publishing
  return {
    folder: join(publishing.folder, 'covers'),
    owner: () => publishing.owner(),
    guard: message => account.guard(message),
    workFile: id => publishing.work(id).file,
    coverFile: id => coverFile(publishing, id),
    register: id => registerCover(publishing, id),
    isPending: id => pendingCovers.get(id) === publishing.owner(),
    isUsed: id => isCoverUsed(publishing, id),
    forget: id => pendingCovers.delete(id),
  }
}

export const deliveryRecords = (publishing: Publishing, covers: PublishCovers): DeliveryRecords => ({
  deliveries: () => publishing.deliveries(),
  delivery: id => publishing.delivery(id),
  update: (id, values) => publishing.update(id, values),
  cancel: ids => cancelMany(publishing, ids),
  work: id => publishing.work(id),
  coverFile: id => coverFile(publishing, id),
  captureCover: (workId, seconds, aspect) => covers.captureCover(workId, seconds, aspect),
  stopAll: () => publishing.stopAll(),
})
