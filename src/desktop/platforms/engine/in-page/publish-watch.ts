interface PublishWatch {
  id: string
  success: boolean
  observer: MutationObserver
}

declare global {
  var __kestoPublishWatch: PublishWatch | undefined
  var __kestoKuaishouPublishWatch: PublishWatch | undefined
}

/** Sees in a page what comes of the click that publishes. It is kept under this name for as long as the document lives. */
export const publishWatch = (name: '__kestoPublishWatch' | '__kestoKuaishouPublishWatch') => ({
  begin(id: string, isPublished: () => boolean): void {
    globalThis[name]?.observer.disconnect()
    const observer = new MutationObserver(() => {
      if (!isPublished()) return
      watch.success = true
      observer.disconnect()
    })
    const watch: PublishWatch = { id, success: false, observer }
    globalThis[name] = watch
    observer.observe(document.body, { childList: true, characterData: true, subtree: true })
  },

  /** The delivery whose post the page has confirmed. */
  publishedId: (): string => (globalThis[name]?.success ? globalThis[name].id : ''),
})
