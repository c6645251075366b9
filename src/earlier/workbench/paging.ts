// Long lists are shown a page at a time: what stands on the others is hidden, not left out.

function pageNavigation(label: string, mark: string, pages: number, current: number): HTMLElement {
  const navigation = document.createElement('nav')
  navigation.className = 'screen-pagination line'
  navigation.ariaLabel = label
  for (let page = 0; page < pages; page++) {
    const button = document.createElement('button')
    Object.assign(button, { type: 'button', className: 'plain', textContent: String(page + 1) })
    button.setAttribute(mark, String(page))
    button.setAttribute('aria-current', page === current ? 'page' : 'false')
    navigation.append(button)
  }
  return navigation
}

/**
 * An item's page is its index divided by the size and rounded down: with a size of 3, the seventh
 * item has index 6 and stands on page 2, counted from zero. Both outcomes are assigned, so a later
 * call shows again what an earlier one hid.
 */
function showPage(items: Element[], size: number, page: number) {
  for (const [at, item] of items.entries()) (item as HTMLElement).hidden = Math.floor(at / size) !== page
}

/** Pages the first table or grid of works; answers the page that is shown. */
export function paginateScreen(place: HTMLElement, size: number, page: number): number {
  const list = place.querySelector('tbody') ?? place.querySelector('.vc-works')
  const items = [...(list?.children ?? [])]
  const pages = Math.ceil(items.length / size)
  // One page or none needs no navigation: nothing is hidden, and the number comes back as it was
  // given.
  if (pages < 2) return page
  // The list may have become shorter since the page was chosen: page 4 of three pages becomes 2,
  // the last index.
  const shown = Math.max(0, Math.min(page, pages - 1))
  showPage(items, size, shown)
  place.append(pageNavigation('结果分页', 'data-list-page', pages, shown))
  return shown
}

const IN_DIALOG = 3

export function paginateDialog(dialog: HTMLElement) {
  const list = dialog.querySelector('.vc-list')
  const items = [...(list?.children ?? [])]
  if (!list || items.length <= IN_DIALOG) return
  const navigation = pageNavigation('检查项目分页', 'data-dialog-page', Math.ceil(items.length / IN_DIALOG), 0)
  list.after(navigation)
  showPage(items, IN_DIALOG, 0)
  navigation.addEventListener('click', ({ target }) => {
    const page = (target as HTMLElement).dataset.dialogPage
    // A click between the buttons lands on the navigation itself, which carries no page mark.
    if (page === undefined) return
    showPage(items, IN_DIALOG, Number(page))
    for (const button of navigation.children) button.setAttribute('aria-current', button === target ? 'page' : 'false')
  })
}
