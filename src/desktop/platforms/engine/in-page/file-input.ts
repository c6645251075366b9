import { all, only } from './elements.ts'

/** The input that is given a file. Looking into shadow roots, only a single one will do. */
export function fileInput({ selector, pierce }: { selector: string; pierce: boolean }): HTMLElement {
  const found = pierce ? only(scopes().flatMap(scope => all(selector, scope))) : document.querySelector(selector)
  if (found instanceof HTMLInputElement && found.type === 'file') return found
  throw new Error(
    pierce ? '发布页面上传控件未能唯一识别，请检查后继续' : '发布页面上传控件已变化，请在平台窗口完成这一步',
  )
}

/** The document and every open shadow root in it. */
export function scopes(from: ParentNode = document): ParentNode[] {
  const found = [from]
  // The list grows while it is gone through.
  for (const scope of found) found.push(...all('*', scope).flatMap(({ shadowRoot }) => shadowRoot ?? []))
  return found
}
