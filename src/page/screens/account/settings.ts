import { html } from 'lit-html'
import { actionButton } from '../../kit/component-runtime.ts'
import { icon } from '../../kit/icon-runtime.ts'
import { status } from '../../kit/notice.ts'
import { shell } from '../../state/shell-state.ts'
import type { Chapter } from './chapters.ts'

// What the user can see and do about the application itself.

const storage =
  () => html`<div class="line"><h2>文件存储</h2><div class="end">${actionButton('data', '打开岚音口播数据目录')}</div></div>
  <p>岚音口播的工程、出镜形象、素材与生成文件保存在本机。</p><small>${shell.data.dataDirectory}</small>`

const resources =
  () => html`<div class="line"><h2>资源包</h2><button type="button" class="end" data-vocaret-permanent>${icon('package')}管理资源包</button></div>
  <p>管理文案、配音、口型与字幕所需资源，支持继续下载、检查与修复。</p>`

const about =
  () => html`<div class="line"><h2>岚音口播</h2><small>版本 ${shell.data.version} · 云帆星图</small><div class="end">${actionButton(
    'update-check',
    '检查更新',
  )}</div></div>
  <div class="line"><span>岚音口播的使用、生成任务或订单问题，可通过官方客服联系我们。</span><div class="end"><button type="button"
    class="plain" @click=${copySupportEmail}>复制邮箱</button><button type="button" data-official-contact>联系官方客服</button></div></div>
  <small>${shell.data.supportEmail}　反馈时请提供岚音口播版本、设备和任务或订单编号。</small>
  <p class="facts" aria-label="产品与协议"><button type="button" class="link" data-legal="website">云帆星图官网 ↗</button><button type="button"
    class="link" data-legal="service">岚音口播服务条款</button><button type="button" class="link" data-legal="privacy">岚音口播隐私政策</button></p>`

async function copySupportEmail() {
  const { supportEmail } = shell.data
  const isCopied = await navigator.clipboard.writeText(supportEmail).then(
    () => true,
    () => false,
  )
  if (isCopied) status('联系邮箱已复制', 'done')
  else status(`请复制联系邮箱：${supportEmail}`, 'note')
}

export const settings: Chapter[] = [
  { id: 'storage', name: '文件存储', view: storage },
  { id: 'resources', name: '资源包', view: resources },
  { id: 'about', name: '关于与更新', view: about },
]
