import { all } from '../../engine/in-page/elements.ts'
import { scopes } from '../../engine/in-page/file-input.ts'
import { seen } from '../../engine/in-page/reading.ts'

// 视频号 shows its application for content in an open shadow root, so whoever looks for something looks there too.

export const present = (selector: string): HTMLElement[] => scopes().flatMap(scope => all(selector, scope))
export const shown = (selector: string): HTMLElement[] => scopes().flatMap(scope => seen(selector, scope))
