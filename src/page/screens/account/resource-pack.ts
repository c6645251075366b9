import { html } from 'lit-html'
import type { Taker } from '../../frame/dispatch.ts'
import { host } from '../../host/bridge.ts'
import { vcModal } from '../../kit/dialog.ts'
import { icon } from '../../kit/icon-runtime.ts'

/** What this device would need to run models itself. */
interface Device {
  checks?: { label: string; ok: boolean }[]
}

/** Tells why there is nothing to install: no device runs models itself yet. */
async function open(): Promise<void> {
  const { checks = [] } = (await host.localSnapshot()) as Device
  vcModal(
    '资源包',
    html`<div class="line"><h3>创作资源</h3><span class="status end">无需安装</span></div><p>当前设备无需安装此资源包。</p>
      <ul class="rows">${checks.map(
        ({ label, ok }) => html`<li>${icon(ok ? 'check' : 'x')}<span>${label}</span></li>`,
      )}</ul>`,
    html`<button type="button" data-vc-close>完成</button>`,
  )
}

export const openResourcePack: Taker = target => (target.closest('[data-vocaret-permanent]') ? open() : false)
