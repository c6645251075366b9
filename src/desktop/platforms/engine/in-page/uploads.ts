import type { ChosenFile, UploadTaskStatus } from '../api-operations.ts'
import { shortCode, shortMessage } from './failures.ts'

// Files that the page's own uploader takes from an unseen input. They go up by themselves and are only asked for.

export interface UploadTask extends UploadTaskStatus {
  file: ChosenFile
  cancel?(): void
}

export type Send = (file: File, progress: (percent: unknown) => void, task: UploadTask) => Promise<unknown>

/** The input into which a file is put, as a user's choice would be. */
function uploadInput(id: string): string {
  if (!document.getElementById(id)) {
    const input = Object.assign(document.createElement('input'), { id, type: 'file', hidden: true })
    document.body.append(input)
  }
  return `#${id}`
}

/**
 * Starts sending the chosen file. What is on its way or up already is answered as it stands; an upload that failed, or
 * that was of another file, makes room for a new one.
 */
function startUpload(
  tasks: WithTasks['tasks'],
  kind: string,
  { input, file, mismatch }: { input: string; file: ChosenFile; mismatch: string },
  send: Send,
): UploadTaskStatus {
  const chosen = document.querySelector<HTMLInputElement>(input)?.files?.[0]
  if (!chosen || !isSame(file, { name: chosen.name, size: chosen.size, mtime: chosen.lastModified }))
    throw new Error(mismatch)
  const known = tasks[kind]
  if (known && known.phase !== 'error' && isSame(known.file, file)) return statusOf(known)!
  known?.cancel?.()
  const task: UploadTask = { phase: 'uploading', progress: 0, file }
  tasks[kind] = task
  const progress = (percent: unknown) => {
    task.progress = typeof percent === 'number' && Number.isFinite(percent) ? percent : 0
  }
  send(chosen, progress, task).then(
    result => Object.assign(task, { phase: 'complete', progress: 100, result }),
    error => {
      const code = shortCode(error?.status_code ?? error?.code)
      Object.assign(task, { phase: 'error', error: code, message: shortMessage(error?.message) })
    },
  )
  return statusOf(task)!
}

export const isSame = (one: ChosenFile, other: ChosenFile) =>
  one.name === other.name && one.size === other.size && one.mtime === other.mtime

function statusOf(task?: UploadTask): UploadTaskStatus | null {
  if (!task) return null
  const { phase, progress, result, error, message } = task
  return { phase, progress, result, error, message }
}

interface Uploading<Api, Kind extends string> {
  /** Begins the ids of the inputs. */
  prefix: string
  kinds: readonly Kind[]
  mismatch: string
  /** Why nothing is taken any more once the post has been sent. */
  closed?: string
  send(api: Api, kind: Kind): Send
}

interface WithTasks {
  tasks: Partial<Record<string, UploadTask>>
  submission?: unknown
}

/** The operations that give a page its files: an input for each kind, its upload, and how far that has come. */
export function uploadOperations<Api extends WithTasks, Kind extends string>(uploading: Uploading<Api, Kind>) {
  const { prefix, kinds, mismatch, closed, send } = uploading
  const inputOf = (kind: Kind, { submission }: Api) => {
    if (closed && submission) throw new Error(closed)
    if (!kinds.includes(kind)) throw new Error('文件类别无效')
    return prefix + kind
  }
  return {
    file: ({ kind }: { kind: Kind }, api: Api) => ({ selector: uploadInput(inputOf(kind, api)) }),

    upload({ kind, name, size, mtime }: { kind: Kind } & ChosenFile, api: Api): UploadTaskStatus {
      const chosen = { input: `#${inputOf(kind, api)}`, file: { name, size, mtime }, mismatch }
      return startUpload(api.tasks, kind, chosen, send(api, kind))
    },

    uploadStatus: ({ kind }: { kind: Kind }, api: Api) => statusOf(api.tasks[kind]),
  }
}
