import { withoutTurns } from '../../../../shared/video/line-breaks.ts'
import type { ChatRequest } from '../../../../shared/video/storyboard-chunks.ts'
import type { SceneData } from '../scene-parts.ts'
import { floorOf, inPercent, leadingText, smallestText } from '../zones.ts'
import type { Canvas } from './design.ts'

// The same task in a few words, for a model that reads and writes little at a time.

const rules = ({ width, height }: Canvas): string[] => [
  '你是单个场景的动态图形程序员。只返回完整 JSON，键为 concept、html、css、js；只做这一个场景，代码简洁，总计最好少于6000字符，不要解释。',
  `舞台为 ${width}×${height} px（W×H），stage 是根节点，tl 是已暂停的 GSAP 主时间轴；所有时间都是视频的绝对秒数，场景只存在于 scene.start 到 scene.end。`,
  '最外层 div 的 id 为 scene.id，由宿主在场景开始和结束时显示、隐藏；里面的入场和退场用 tl.set、tl.to、tl.fromTo。不要播放、新建时间轴、CSS 动画、计时器、事件、随机数或无界循环；绝不设置 display 和 visibility。',
  '只表现给出的 heading 和 items 中的事实，每条文字单独看也完整、正确；每一项不得早于它的 itemStarts 出现。',
  '图不靠画得像：按数画长短不同的条、写着名字的色块，勾、叉和箭头；不要长而复杂的路径；配色严格取自 theme；没有装饰性进度条和倒计时；人物属于宿主，绝不旋转或倾斜。',
  '只用 div、span、p、img 和 SVG；图片只用 data-asset 加给出的 id，不写来源；css 不引用外部资源；js 只使用 stage、W、H、tl、gsap 和当前 DOM：没有网络、文件、父窗口、模块导入或动态代码。',
  `观众在手机上看：每一刻正在说的那句不小于 ${leadingText({ width, height })} px（字号 = 框宽 ÷ 每行字数），到它的 itemStarts 就整句出现，不逐字打出，色块和文字一起进来，不留空框；文字、图形和色块一直撑满字幕以上的画面。`,
  `文字和图标分区放置，文字至少 ${smallestText(width)} px，间距 ${Math.ceil(width * 0.02)} px，不重叠、不溢出；右下 ${inPercent.window} 是人物小窗，留空；底部 ${floorOf({ width, height })}–100% 属于字幕；最外层容器写明尺寸，背景透明。`,
]
const SHORTER = '上一次回答无效或过长：减少图形，缩短代码，JSON 字符串正确转义，括号全部闭合。'

export const sceneMessages = (data: SceneData, canvas: Canvas, attempt: 0 | 1): ChatRequest['messages'] => [
  { role: 'system', content: [...rules(canvas), ...(attempt ? [SHORTER] : [])].join('\n') },
  { role: 'user', content: withoutTurns(JSON.stringify(data)) },
]
