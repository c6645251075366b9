import { basename } from 'node:path'
import type { FileReceipt, FileReceipts } from './in-page/receipts.ts'
import type { PublishPage, PublishRun } from './publish-run.ts'
import { asChosen, sourceFile } from './work-file.ts'

// Files that are given to the platform's form. The page notes what was chosen, and that has to be what we gave.

const receipts = ({ delivery }: PublishRun, page: PublishPage) =>
  page.call<FileReceipts>('fileReceipts', { id: delivery.id }, { readOnly: true })

/** The work's video as the page has to have noted it. */
export function expectedVideo(run: PublishRun): FileReceipt {
  const { name, size, mtime: lastModified } = asChosen(run.work().file)
  return { id: run.delivery.id, name, size, lastModified }
}

/** Why the page's video isn't that of the delivery. */
export async function videoIssue(run: PublishRun, page: PublishPage, label: string): Promise<string[]> {
  const { video } = await receipts(run, page)
  if (!video) return ['尚未确认本条作品的视频上传凭证，请重新打开发布窗口上传']
  const same = JSON.stringify(video) === JSON.stringify(expectedVideo(run))
  return same ? [] : [`${label}窗口的视频已被替换，请恢复本条作品的视频后继续`]
}

/** A page that was loaded anew knows of no video any more. */
export const hasLostVideo = (run: PublishRun, page: PublishPage): Promise<boolean> =>
  receipts(run, page).then(
    ({ video }) => video === undefined,
    () => false, // it loads at this moment: the next look tells
  )

/** Gives the form the delivery's video. */
export async function giveVideo(run: PublishRun, page: PublishPage, input: string, changed: string): Promise<void> {
  const file = sourceFile(run, changed)
  await receipts(run, page)
  await page.setFile(input, file, { pierce: true })
}

/** Gives the form a cover; fails when the page has noted another picture. */
export async function givePicture(run: PublishRun, page: PublishPage, input: string, file: string): Promise<void> {
  await receipts(run, page)
  await page.setFile(input, file, { pierce: true })
  const { image } = await receipts(run, page)
  if (image?.name !== basename(file)) throw new Error('封面上传控件已变化，请在平台窗口完成这一步')
}
