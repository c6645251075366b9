import { html, type TemplateResult } from 'lit-html'
import { type IconName, icon } from '../../kit/icon-runtime.ts'
import { shell } from '../../state/shell-state.ts'
import { vocaretLocal } from '../../state/store.ts'
import type { Asset } from '../../state/types.ts'

/** What the open project has of a kind. */
export const projectAssets = (kind: Asset['kind']): Asset[] =>
  (vocaretLocal.state.assets[shell.projectId] ?? []).filter(asset => asset.kind === kind)

export const titleOf = ({ title, name }: Pick<Asset, 'title' | 'name'>): string => title || name || ''

/** Stands in the tabs of things that belong to a project, while none is open. */
export const noProject = (picture: IconName, what: string): TemplateResult =>
  html`<div class="ui-empty scroll">${icon(picture)}<h2>先选择一个工程</h2><p>${what}会保存在当前工程中。</p>
  <button type="button" class="primary" data-vc="project-new">${icon('plus')}新建工程</button></div>`
