/** How fast it is spoken: 1.2 takes a fifth longer. */
export interface Pace {
  durationFactor?: number
}

const TOKENS =
  /(?<word>[A-Za-z]+(?:['’-][A-Za-z]+)*)|(?<number>[0-9]+(?:[.,][0-9]+)*)|(?<pause>[，,、；;：:])|(?<stop>[。.!?！？…])|\S/gu

/** How many seconds a text takes to speak, before anybody has spoken it. */
export function spokenSeconds(text: string, { durationFactor = 1 }: Pace): number {
  if (!(durationFactor >= 0.5 && durationFactor <= 2)) throw new Error('配音语速无效')
  let seconds = 0
  for (const { groups = {} } of text.matchAll(TOKENS)) {
    const { word, number, pause, stop } = groups
    if (word) seconds += Math.max(0.34, word.length / 15)
    else if (number) seconds += Math.max(0.25, 0.16 * number.replace(/[.,]/g, '').length)
    else seconds += pause ? 0.12 : stop ? 0.24 : 0.25
  }
  return seconds * durationFactor
}
