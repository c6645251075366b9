// Every control of the kit in every state, for the eye and for the tests: `tsx dev/build/build-page.ts test/page/gallery.ts`.
import { html, render } from 'lit-html'
import { color } from '../../src/page/kit/color-picker.ts'
import { kestoConfirm } from '../../src/page/kit/confirm.ts'
import { holdOpen, redraw, vcModal } from '../../src/page/kit/dialog.ts'
import { icon } from '../../src/page/kit/icon-runtime.ts'
import { openMenu } from '../../src/page/kit/menu.ts'
import { status } from '../../src/page/kit/notice.ts'
import { openPicker } from '../../src/page/kit/picker.ts'
import { kestoPreviewControls } from '../../src/page/kit/preview-controls.ts'
import { options, select } from '../../src/page/kit/select.ts'
import { startPage } from '../../src/page/kit/start.ts'
import { choice, enhanceUI, filled } from '../../src/page/kit/ui.ts'
import { field, kestoUI, slider, tabs } from '../../src/page/kit/ui-components.ts'
import { voicePlayer } from '../../src/page/kit/voice-player.ts'

/**
 * Ids follow the position in the list, v0 to v6, so reordering the names changes which voice
 * `shelf.voice` points to. The disabled voice is v3.
 */
const voices = ['清晨女声', '温和男声', '小满的声音', '方言女声', 'Amber', 'Anna', 'Ben'].map((name, index) => ({
  id: `v${index}`,
  name,
  disabled: name === '方言女声',
}))
/**
 * Classes that stand for pointer and keyboard states, which markup cannot set. They must match the
 * class names in `heldStates`, or the buttons stay unstyled under `#held`. The empty one is the
 * button at rest.
 */
const STATES = ['', 'is-hover', 'is-focus', 'is-down'] as const
/**
 * What the controls currently hold. Handlers write here and then redraw, because the templates
 * read their values from this object and nowhere else.
 */
const shelf = { voice: 'v1', filter: '全部', kind: '封面截取', script: '第一稿' }

/**
 * Draws six buttons per kind: four from `STATES`, then busy and disabled, which need no class
 * because real attributes express them.
 */
const inStates = (kind: string, label: unknown) => html`<div class="row">
  ${STATES.map(state => html`<button type="button" class="${kind} ${state}">${label}</button>`)}
  <button type="button" class=${kind} aria-busy="true">${label}</button>
  <button type="button" class=${kind} disabled>${label}</button>
</div>`

const part = (name: string, content: unknown) => html`<section><h2>${name}</h2><div>${content}</div></section>`

/**
 * `draw` is a constant declared further down, so this may only be called once the module has run
 * that far. Event handlers meet that, as they fire after the first drawing.
 */
const again = () => draw()

/**
 * Body and buttons are passed as functions so they can be rendered again with the current `shelf`.
 * Typing changes `shelf.script` and redraws the dialog alone, which updates the length shown
 * beside it; the page behind doesn't show the script. The handlers may use `dialog` although it is
 * still being assigned here, since they run only after `vcModal` has returned.
 */
function openDialog() {
  const dialog = vcModal(
    '口播文案',
    () =>
      html`<textarea rows="4" aria-label="放大编辑口播文案" .value=${shelf.script}
        @input=${(event: Event) => {
          shelf.script = (event.target as HTMLTextAreaElement).value
          redraw(dialog)
        }}></textarea><output id="length">${shelf.script.length} 字</output>
        <label class="field"><span>口播音色</span>${select(html`<select id="dialog-voice">${options(voices, 'v0')}</select>`)}</label>`,
    () => html`<button type="button" id="hold" @click=${() => holdOpen(dialog, true)}>开始</button>
      <button type="button" id="release" @click=${() => holdOpen(dialog, false)}>完成</button>
      <button type="button" class="primary" data-vc-close>应用文案</button>`,
  )
}

/**
 * Builds the whole page from `shelf` on each drawing, and lit-html then touches only the bindings
 * whose values changed. The inside of `#plain` has no bindings, so controls put there from outside
 * survive a redraw. Many values are fixed samples chosen for a look, such as the count 17/16 for a
 * field that is over its limit, while the tab counts are just the positions 0 to 3.
 */
const page = () => html`
  <header><h1>控件</h1></header>
  ${part(
    '按钮',
    html`${inStates('primary', '合成成片')}${inStates('', '编辑字幕')}${inStates('plain', '恢复上一稿')}${inStates('danger', '删除工程')}${inStates('plain icon-only', icon('play'))}
      <div class="row"><button type="button" class="primary kx-ai-action" id="paid">${icon('sparkles')}生成口播视频<span class="cost">· 94积分</span></button></div>`,
  )}
  ${part(
    '文字',
    html`<div class="columns">
      ${field('工程名称', html`<input id="name" required placeholder="例如：秋季产品介绍">`)}
      ${field('工程名称', html`<input aria-invalid="true" value="   ">`, { error: '工程名称需为1–80个可见字符' })}
      ${field('描述', html`<textarea rows="2">花买回家别急着插瓶。</textarea>`, { count: '17/16', over: true })}
    </div>`,
  )}
  ${part(
    '选择',
    html`<div class="columns">
      <label class="field"><span>口播音色</span>${select(
        html`<select id="voice" @change=${(event: Event) => {
          shelf.voice = (event.target as HTMLSelectElement).value
          again()
        }}>${options(voices, shelf.voice)}</select>`,
      )}</label>
      <label class="field"><span>素材</span>${select(html`<select id="several" multiple>${options(voices)}</select>`)}</label>
      <label class="field"><span>没有</span>${select(html`<select></select>`)}</label>
      <label class="field"><span>字幕颜色</span>${color(html`<input type="color" id="color" value="#ffe57a">`)}</label>
      <output id="voice-shown">${shelf.voice}</output>
      <div class="field" id="plain"><span>别处来的控件</span></div>
    </div>
    <div class="row">
      <label class="choice">${choice(html`<input type="checkbox" id="all">`)}全选</label>
      <label class="choice">${choice(html`<input type="checkbox" checked disabled>`)}全选</label>
      <label class="choice">${choice(html`<input type="checkbox" .indeterminate=${true}>`)}部分</label>
      <label class="choice">${choice(html`<input type="radio" name="a" checked>`, 'radio')}公开</label>
      <label class="choice">${choice(html`<input type="radio" name="a">`, 'radio')}私密</label>
      <label class="choice">${choice(html`<input type="checkbox" role="switch" checked>`, 'switch')}下载</label>
    </div>`,
  )}
  ${part(
    '标签',
    html`${tabs({
      name: '创作状态',
      items: ['全部', '草稿', '生成中', '已完成'].map((name, count) => ({
        id: name,
        name,
        count,
        disabled: name === '生成中',
      })),
      chosen: shelf.filter,
      choose: id => {
        shelf.filter = id
        again()
      },
    })}
    ${tabs({
      name: '封面来源',
      joined: true,
      items: ['封面截取', '上传封面'].map(name => ({ id: name, name })),
      chosen: shelf.kind,
      choose: id => {
        shelf.kind = id
        again()
      },
    })}`,
  )}
  ${part(
    '滑块与播放',
    html`<div class="columns">${slider({ name: '音效音量', value: 50 })}${kestoUI.volume('mix', '原声音量', 1.25)}${slider({ name: '音效音量', value: 20, disabled: true })}</div>
      <video id="film" hidden></video>
      <div class="player" id="bar">
        <button type="button" class="plain icon-only" aria-label="播放预览">${icon('play')}</button><time>0:18 / 0:47</time>
        <input type="range" aria-label="预览进度" value="38" ${filled()}>${kestoPreviewControls.markup()}
      </div>
      ${voicePlayer({ id: 'v0', name: '清晨女声', url: '' })}`,
  )}
  ${part(
    '状态',
    html`<div class="row">
        <span class="status" data-status="draft">草稿</span><span class="status" data-status="running">生成中 42%</span>
        <span class="status">已完成</span><span class="status" data-status="waiting">待验证码</span>
        <span class="status" data-status="failed">需处理</span><span class="chip">#养花技巧</span>
      </div>
      <div class="columns">
        <div class="task"><span>正在分段生成口播</span><output>62%</output><progress value="62" max="100"></progress><small>本次处理 1分24秒</small></div>
        <div class="task"><span>正在规划口播</span><progress></progress></div>
        <div class="task"><span>等待生成</span><progress class="waiting"></progress></div>
        <div class="task"><span class="error">口播生成未完成</span><progress class="failed" value="38" max="100"></progress></div>
      </div>`,
  )}
  ${part(
    '浮层',
    html`<div class="row">
      <button type="button" id="open-dialog" @click=${openDialog}>放大编辑</button>
      <button type="button" id="pick" @click=${pickVoice}>选择音色</button>
      <button type="button" id="ask" @click=${ask}>删除工程</button>
      <button type="button" class="plain icon-only" id="menu" aria-label="更多" aria-haspopup="menu" @click=${(
        event: Event,
      ) =>
        openMenu(event.currentTarget as HTMLElement, '任务操作', [
          { name: '重命名', icon: 'pencil', choose: () => status('重命名', 'done') },
          { name: '打开所在文件夹', icon: 'folder-open', disabled: true, choose: () => {} },
          { name: '移入回收站', icon: 'trash-in', danger: true, choose: () => status('移入回收站', 'done') },
        ])}>${icon('ellipsis')}</button>
      <button type="button" class="plain help" id="help" aria-label="口播质量说明" aria-expanded="false" data-help="标准质量需满足本地配置要求并完成资源包安装。">${icon('circle-help')}</button>
      <button type="button" id="notice" @click=${() => status('成片、封面、字幕和检查报告已导出', 'done')}>消息</button>
      <button type="button" id="trouble" @click=${() => status('操作失败：连接服务超时，请稍后重试')}>出错</button>
    </div>`,
  )}
  ${part(
    '空白',
    kestoUI.empty({
      icon: 'clapperboard',
      title: '开始第一条口播创作',
      description: '选择形象、准备文案，再生成口播视频。',
      label: '新建创作',
      action: 'creation-new',
    }),
  )}
`

/**
 * Must be defined before the first `draw`, because `page` reads it while building its click
 * handler. `openDialog` and `ask` are hoisted function declarations and have no such limit.
 */
const pickVoice = () =>
  openPicker({
    title: '选择口播音色',
    name: '口播音色',
    placeholder: '搜索音色',
    // Only the name is lowered, so `text` has to arrive in lower case: 'an' finds Anna, while 'An'
    // would find nothing. Empty text matches every voice, the disabled one included.
    find: text => voices.filter(({ name }) => name.toLowerCase().includes(text)),
    isChosen: ({ id }) => id === shelf.voice,
    // The same `shelf.voice` feeds the select and the output on the page, so one redraw brings
    // both in line with the picker.
    choose: ({ id }) => {
      shelf.voice = id
      again()
    },
    // `pick` sits in the button's opening tag rather than in an attribute, a place where lit-html
    // takes directives only, so it cannot be swapped for a plain value.
    row: ({ name }, pick) =>
      html`<button type="button" class="setting" ${pick}><span>${name}</span>${icon('check')}</button>`,
    none: '没有匹配的音色',
  })

/**
 * Asks two questions at once, the second without any options. `Promise.all` keeps the order of the
 * calls, not of the answers: responses 1 and 0 give '1,0' even if the second is settled first. The
 * attribute on the body appears only when both are settled, so it can be waited for. The first
 * message contains tag characters, which shows how the dialog treats them.
 */
async function ask() {
  const answers = await Promise.all([
    kestoConfirm({ title: '删除工程？', message: '<b>春季上新</b>', type: 'warning', buttons: ['取消', '删除工程'] }),
    kestoConfirm(null),
  ])
  document.body.dataset.answers = answers.map(({ response }) => response).join()
}

const place = startPage('控件')
const draw = () => render(page(), place)

const layout = `
  main { max-width: 1100px; margin: auto; padding: 32px 24px }
  section { display: grid; grid-template-columns: 120px minmax(0, 1fr); gap: 24px; padding-block: 32px; border-top: 1px solid var(--ui-line) }
  section > div { display: grid; gap: 24px; min-width: 0 }
  .row { display: flex; flex-wrap: wrap; align-items: center; gap: 16px }
  .columns { display: grid; grid-template-columns: repeat(auto-fit, minmax(220px, 1fr)); gap: 24px; align-items: start }
`

/** Shows states that last only as long as a hand does something. */
function heldStates() {
  // Turns `button:hover` into `button.is-hover`. A class weighs as much as a pseudo-class in the
  // cascade, so the copied rule wins and loses against the same rules as the original.
  const held = { ':hover': '.is-hover', ':focus-visible': '.is-focus', ':active': '.is-down' }
  // Reading `cssRules` throws for a sheet from another origin, so the page's styles must be inline
  // or from its own origin.
  const texts = [...document.styleSheets].flatMap(sheet => [...sheet.cssRules].map(rule => rule.cssText))
  return texts
    .filter(text => !text.startsWith('@'))
    .map(text => Object.entries(held).reduce((all, [state, name]) => all.replaceAll(state, name), text))
    .join('\n')
}

const style = new CSSStyleSheet()
// Adopted sheets come after the document's own in the cascade, so the layout and the copies win
// ties. The assignment replaces the whole list of adopted sheets.
document.adoptedStyleSheets = [style]
// The hash is read once, so switching to `#held` on an open page takes a reload. The copies must
// be gathered after the kit's styles are in the document.
style.replaceSync((location.hash === '#held' ? heldStates() : '') + layout)

// Rendering is synchronous, so the elements looked up below exist as soon as this returns. Moved
// further down, those lookups would give null.
draw()
// Adds bare controls as plain HTML, outside lit-html and without the kit's wrappers. They have to
// be in place before `enhanceUI` is called. The unclosed options are valid, as the parser closes
// them.
document
  .getElementById('plain')!
  .insertAdjacentHTML(
    'beforeend',
    '<select aria-label="别处的列表"><option>一<option>二</select><input type="checkbox"><input type="color" value="#abcdef">',
  )
enhanceUI()
kestoPreviewControls.mount(document.getElementById('bar')!, document.querySelector<HTMLVideoElement>('#film')!)
