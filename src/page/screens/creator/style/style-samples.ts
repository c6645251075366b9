import { html } from 'lit-html'
import { styleMap } from 'lit-html/directives/style-map.js'
import { captionStyle } from '../../../../shared/video/caption-style.ts'
import { colorThemes } from '../../../../shared/video/color-themes.ts'
import type { SubtitleStyle } from '../../../../shared/video/subtitle-types.ts'
import { icon } from '../../../kit/icon-runtime.ts'

const SIDE = 360 // pixels of the frame that a line of this size belongs to

/** A line in the style that subtitles will have. */
export const captionSample = (style: Partial<SubtitleStyle>) =>
  html`<span class="caption-sample" style=${styleMap(captionStyle({}, style, SIDE, SIDE))}>让每个想法成为作品</span>`

const painted = (theme: string) => {
  const { background, panel, text, accent, texture } = colorThemes[theme] ?? colorThemes.sage!
  const colors = { '--background': background, '--panel': panel, '--text': text, '--accent': accent }
  return { colors: styleMap(colors), texture }
}

/** A miniature scene in the colours and the finish of a theme. */
export const themeSample = (theme: string) => {
  const { colors, texture } = painted(theme)
  return html`<span class="theme" data-texture=${texture} style=${colors}></span>`
}

export const largeThemeSample = (theme: string) => {
  const { colors, texture } = painted(theme)
  return html`<span class="theme large" data-texture=${texture} style=${colors}>
    <small>${theme === 'smart' ? '智能搭配' : '岚音口播'}${icon('user')}</small><b>让内容清晰表达</b>
    <span>准备素材</span>${icon('arrow-right')}<span>创作成片</span></span>`
}
