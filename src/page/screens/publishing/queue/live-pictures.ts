import { html, nothing, type TemplateResult } from 'lit-html'
import type { DeliveryView } from '../../../../shared/publishing/delivery.ts'
import { statusRule } from '../../../../shared/publishing/status.ts'
import { render } from '../../../frame/render.ts'
import { kesto } from '../../../host/adapter.ts'
import { icon } from '../../../kit/icon-runtime.ts'
import { poll } from '../../../kit/poller.ts'
import { fresh } from '../../../kit/scope.ts'
import { shell } from '../../../state/shell-state.ts'
import { session } from '../scope.ts'
import { start } from './start.ts'

// What happens in the windows in which deliveries work, as small pictures.

const EVERY = 2500

interface Picture {
  image: string
  /** The window itself is shown. */
  expanded: boolean
  muted: boolean
}

const pictures = new Map<string, Picture>()

const canWatch = ({ status }: DeliveryView): boolean => statusRule(status)?.watch === true

async function look(shown: DeliveryView[]): Promise<void> {
  const ids = new Set(shown.filter(canWatch).map(({ id }) => id))
  for (const id of pictures.keys()) if (!ids.has(id)) pictures.delete(id)
  for (const id of ids) {
    const { image, expanded = false, muted = true } = await fresh(kesto.publishPreview(id), session)
    if (shell.route !== 'publishQueue' || document.hidden) return
    if (!image) continue
    pictures.set(id, { image, expanded, muted })
    render()
  }
}

/** For as long as the page lives; only deliveries that are on the screen are looked at. */
export const startLivePictures = (shown: () => DeliveryView[]) =>
  poll(() => look(shown()), { every: EVERY, slowest: EVERY, needed: () => shell.route === 'publishQueue' })

async function toggle(id: string): Promise<void> {
  const picture = pictures.get(id)
  await (picture?.expanded ? kesto.collapsePublish(id) : kesto.expandPublish(id))
  if (picture) picture.expanded = !picture.expanded
  render()
}

async function toggleSound(id: string): Promise<void> {
  const { muted } = await kesto.togglePublishSound(id)
  const picture = pictures.get(id)
  if (picture) picture.muted = muted
  render()
}

/** While the user has the window of a delivery before them, it can be heard. */
export function soundSwitch({ id }: DeliveryView): TemplateResult | typeof nothing {
  const { expanded, muted = true } = pictures.get(id) ?? {}
  if (!expanded) return nothing
  const name = muted ? '打开发布画面声音' : '关闭发布画面声音'
  return html`<button type="button" class="plain icon-only" title=${name} aria-label=${name} aria-pressed=${!muted}
    @click=${() => start(toggleSound(id))}>${icon(muted ? 'volume-x' : 'volume-2')}</button>`
}

/** Opens the window of a delivery and puts it away again. */
export function livePicture(delivery: DeliveryView): TemplateResult {
  if (!canWatch(delivery)) return html`<span class="live"></span>`
  const { id } = delivery
  const { image, expanded } = pictures.get(id) ?? {}
  const name = expanded ? '收起发布画面' : '放大发布画面'
  const drop = () => {
    pictures.delete(id)
    render()
  }
  return html`<button type="button" class="live" title=${name} aria-label=${name} aria-pressed=${expanded ?? nothing}
    @click=${() => start(toggle(id))}>${image ? html`<img src=${image} alt="发布实时画面" @error=${drop}>` : '···'}</button>`
}
