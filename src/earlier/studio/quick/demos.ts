/*
 * Turns a snapshot of the user's choices into a short video and keeps a record of each attempt in
 * memory. A record starts as running, is changed in place to success or failed, and is listed
 * under the project it was started in. The finished video is an object URL, which the dialog plays
 * and the export button saves.
 */
import { html } from 'lit-html'
import { status } from '../../../page/kit/notice.ts'
import { kestoErrors } from '../../../shared/errors/error-texts.ts'
import type { DemoVideo } from '../../demo/single-demo-renderer.ts'
import type { Studio } from '../core.ts'
import { openVideo } from '../video-dialog.ts'
import type { QuickCreationSnapshot } from './choices.ts'

// Demonstrations: the presenter's own video with a caption over it, without narration. The page makes them, and they last
// as long as it does, so that they never stand among the user's works.

export interface Demo {
  id: string
  projectId: string
  createdAt: number
  title: string
  status: 'running' | 'success' | 'failed'
  stage: string
  snapshot: QuickCreationSnapshot
  video?: DemoVideo
  error?: string
}

/**
 * Needs a finished record, since the address and the file extension come from its video. The link
 * is clicked without ever being added to the page.
 */
function download({ title, video }: Demo): void {
  const link = Object.assign(document.createElement('a'), {
    href: video!.url,
    download: `${title}（演示）.${video!.extension}`,
  })
  link.click()
}

export function vcResult(demo: Demo): void {
  const { title, video, snapshot } = demo
  const { label, width, height } = snapshot.outputFrame
  openVideo(
    '演示视频',
    {
      label: title,
      url: video!.url,
      width,
      height,
      about: html`<small class="end">${label}</small>`,
    },
    html`<small>用参考视频和字幕制作，没有配音与口型，不会保存到我的作品</small><button type="button" class="plain" data-vc-close>继续创作</button><button type="button" class="primary" @click=${() => download(demo)}>导出视频</button>`,
  )
}

export function createDemos(studio: Studio) {
  const all: Demo[] = []
  // Object URLs hold their data until they are revoked, so they stay valid for the list and are
  // released together when the page goes.
  addEventListener('pagehide', () => {
    for (const { video } of all) if (video) URL.revokeObjectURL(video.url)
  })
  return {
    of: (projectId: string) => all.filter(demo => demo.projectId === projectId),
    isMaking: () => all.some(demo => demo.status === 'running'),
    /** Ends in the demonstration's own record, whatever is open by then. */
    async make(sourceURL: string, snapshot: QuickCreationSnapshot): Promise<void> {
      // Taken before the first wait, so a change of project meanwhile doesn't move the record.
      const { projectId, signal } = studio
      const demo: Demo = {
        id: crypto.randomUUID(),
        projectId,
        createdAt: Date.now(),
        title: snapshot.title,
        snapshot,
        status: 'running',
        stage: '正在制作演示视频',
      }
      // Newest first, which is the order the list shows.
      all.unshift(demo)
      studio.show()
      try {
        // Loaded when first needed; a failed load ends in the same catch as a failed rendering.
        const { renderSingleDemo } = await import('../../demo/single-demo-renderer.ts')
        const video = await renderSingleDemo({ sourceURL, snapshot })
        Object.assign(demo, { video, status: 'success', stage: '演示视频已生成' })
        // Once the signal is aborted no dialog opens, but the record still holds the video.
        if (!signal.aborted) vcResult(demo)
      } catch (failure) {
        const error = kestoErrors.message(failure)
        Object.assign(demo, { error, status: 'failed', stage: '' })
        if (!signal.aborted) status(`生成未完成：${error}`)
      }
      studio.show()
    },
  }
}
