/*
 * Draws the template picker: a tab for each group, the templates of the open group, and the name
 * of the chosen one. It keeps no state; the caller passes in what is chosen and handles the
 * presses through the action names made from `family`.
 */
import { html, type TemplateResult } from 'lit-html'
import { icon } from '../../page/kit/icon-runtime.ts'
import { tabs } from '../../page/kit/ui-components.ts'
import type { TemplateGroup } from './services.ts'

interface Chosen {
  templateId: string
  templateGroup: string
}

/** Six drawings, so that a group has no two alike. */
const DRAWINGS = ['clapperboard', 'film', 'image', 'audio-lines', 'type', 'layers'] as const

/** All ways to tell something, by what they are good for. Its buttons carry `<family>-group` and `<family>-template`. */
export function templateLibrary(
  groups: readonly TemplateGroup[],
  { templateId, templateGroup }: Chosen,
  family: string,
): TemplateResult {
  // Taken from all groups, because the chosen template may belong to another group than the open
  // one and its name is still shown.
  const all = groups.flatMap(({ children = [] }) => children)
  const holds = ({ children = [] }: TemplateGroup) => children.some(({ id }) => id === templateId)
  // The group picked by hand wins, then the one that holds the chosen template, then the first. A
  // caller that knows only a template thus still opens the right tab.
  const open = groups.find(({ id }) => id === templateGroup) ?? groups.find(holds) ?? groups[0]
  // With no groups at all, `open` is undefined and an empty list is drawn.
  const { children = [], description } = open ?? { id: '', name: '' }
  return html`<section class="template-panel"><div class="line"><h2>视频模板</h2><small>${all.length}种</small></div>${tabs(
    {
      name: '模板分类',
      items: groups.map(({ id, name }) => ({ id, name })),
      chosen: open?.id ?? '',
      data: id => ({ action: `${family}-group`, id }),
    },
  )}<small>${description || '选择表达方式，按工程素材自动组织镜头与文案'}</small>
    <ul class="templates">${children.map(
      ({ id, name, structure, visuals }, at) =>
        html`<li><button type="button" class="setting" data-action="${family}-template" data-id=${id} aria-pressed=${id === templateId}>${icon(DRAWINGS[at % DRAWINGS.length]!)}<span><b>${name}</b><small>${
          structure || '根据主题组织内容与画面'
        }</small><small>适合：${visuals || '工程中的人物、场景与细节素材'}</small></span>${icon('check')}</button></li>`,
    )}</ul><small role="status">${templateId ? `已选：${all.find(({ id }) => id === templateId)?.name}` : '请选择模板'}</small></section>`
}
