/*
 * Holds the texts of the service terms and the privacy policy, and opens one in a dialog when a
 * click falls on an element with `data-legal`, such as the links beside the consent box. The
 * attribute's value is the key into the table, except `website`, which is passed to the host. For
 * any other click the function answers false and does nothing.
 */
import { html } from 'lit-html'
import type { Taker } from '../../frame/dispatch.ts'
import { kesto } from '../../host/adapter.ts'
import { vcModal } from '../../kit/dialog.ts'

/**
 * The keys must match the `data-legal` values in the markup. Each section is a pair of heading and
 * paragraph, shown in this order.
 */
const DOCUMENTS = {
  service: {
    title: '岚音口播服务条款',
    sections: [
      [
        '适用范围',
        '本条款适用于你在本机安装和使用的岚音口播，以及它调用的文案、配音、口播视频、素材理解和发布服务。注册或登录账号并勾选同意后，条款对你生效。',
      ],
      [
        '口播创作',
        '你可以选择出镜形象和音色，用自己的文案生成配音、口播视频和成片。生成结果由模型产生，可能不准确，请在使用前核对内容。',
      ],
      [
        '积分与任务',
        '付费操作在开始前显示所需积分，按提交时的报价扣除。任务中断后会继续原任务，不会重复提交；结果无法确认时先核对原任务，明确失败的任务按规则返还积分。',
      ],
      [
        '素材与形象授权',
        '请只使用你拥有权利或已获授权的文字、图片、视频、音乐、声音和人物形象。使用他人的肖像或声音前，须取得本人明确同意。',
      ],
      [
        '成片确认与发布',
        '成片由你确认后才会保存或发布。发布到第三方平台时，你需要遵守该平台的规则，并按要求标明内容由人工智能生成。',
      ],
      [
        '本机工程与文件',
        '工程、素材和成片保存在你的电脑上。请自行备份重要文件；卸载应用或更换电脑不会自动转移这些文件。',
      ],
      [
        '帮助与联系',
        '使用、任务或订单问题，可以在“账号与设置”中联系官方客服。请提供应用版本、设备和任务编号，方便我们核对。',
      ],
    ],
  },
  privacy: {
    title: '岚音口播隐私政策',
    sections: [
      ['适用范围', '本政策说明岚音口播在你使用过程中处理哪些信息、用于什么目的，以及保存在哪里。'],
      ['本机保存', '工程、草稿、素材、出镜形象和成片保存在你的电脑上。登录凭据由系统的安全存储加密保存。'],
      [
        '云端生成与素材理解',
        '生成文案、配音、口播视频，或理解素材时，所需的文字、图片、音频和视频会发送到相应的云端服务，只用于完成这一次操作。',
      ],
      [
        '账号与调用记录',
        '账号服务保存你的邮箱、昵称、积分和订单，以及每次付费调用的时间、类型、用量和扣费，用于结算和核对。',
      ],
      [
        '平台账号',
        '你登录的发布平台在各自独立的浏览器环境中打开，登录状态只保存在本机。我们不会读取或上传你的平台密码。',
      ],
      [
        '管理与反馈',
        '你可以在应用中删除工程、素材、作品和平台账号，也可以随时退出登录。注销账号或查询个人信息，请联系官方客服。',
      ],
      ['联系与更新', '政策更新后会在这里显示新的修订日期。重要变化会在应用中提示，由你再次确认。'],
    ],
  },
}

/** Opens a document that the user is asked to agree to, or the maker's web site. Reading is not agreeing. */
export const openLegal: Taker = target => {
  // `closest` also accepts a click on something inside the link. Without such an ancestor `legal`
  // is undefined, which finds no document below.
  const { legal } = target.closest<HTMLElement>('[data-legal]')?.dataset ?? {}
  if (legal === 'website') return kesto.openOfficialWebsite()
  // The cast checks nothing; an unknown value simply yields undefined, hence the test that
  // follows.
  const document = DOCUMENTS[legal as keyof typeof DOCUMENTS]
  if (!document) return false
  vcModal(
    document.title,
    html`<small>修订日期：2026年11月15日</small>${document.sections.map(([title, text]) => html`<h3>${title}</h3><p>${text}</p>`)}`,
    undefined,
    { width: '640px', closeLabel: '关闭协议' },
  )
}
