import { html, type TemplateResult } from 'lit-html'
import { kestoUI } from '../../kit/ui-components.ts'
import type { Route } from '../../state/shell-state.ts'
import { isReading, readingProblem } from './sync.ts'

/** What a screen shows before anything is known of what belongs there. */
export const unread = (name: string, route: Route): TemplateResult =>
  isReading()
    ? html`<div class="ui-empty" role="status"><p>正在读取${name}…</p><progress aria-label="正在读取${name}"></progress></div>`
    : kestoUI.empty({
        icon: 'circle-x',
        title: `${name}暂时无法读取`,
        description: readingProblem(),
        label: '重新读取',
        route,
      })
