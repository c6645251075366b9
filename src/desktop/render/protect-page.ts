import type { Session } from '../browser/connection.ts'

// Documents hold frames with code that a language model wrote: what such a frame asks for never leaves the page.

/** Sent before a page makes its first request. */
export function protectPage(page: Session): Promise<unknown> {
  const { targetId, openerId } = page.target
  if (openerId) return page.send('Page.close')
  page.on('Page.javascriptDialogOpening', () => page.send('Page.handleJavaScriptDialog', { accept: false }))
  page.on('Fetch.requestPaused', ({ requestId, frameId, request }) => {
    if (frameId === targetId || /^(data|about):/.test(request.url)) page.send('Fetch.continueRequest', { requestId })
    else page.send('Fetch.failRequest', { requestId, errorReason: 'BlockedByClient' })
  })
  return page.send('Fetch.enable', {})
}
