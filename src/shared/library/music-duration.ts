// How long a generated piece of music can be.

const TARGETS = [30, 60, 90, 120, 150, 180, 240, 300] // seconds
const USUAL_LIMIT = 120

/** What the music service says of itself. */
interface Capabilities {
  max_duration?: number
}

export function options(capabilities?: Capabilities): number[] {
  const told = capabilities?.max_duration
  const limit = told && Number.isInteger(told) && told > 0 ? told : USUAL_LIMIT
  return TARGETS.filter(seconds => seconds <= limit)
}

export const allowed = (seconds: number, capabilities?: Capabilities): boolean =>
  options(capabilities).includes(seconds)

export function label(seconds: number): string {
  const [minutes, rest] = [Math.floor(seconds / 60), seconds % 60]
  if (!minutes) return `${rest}秒`
  return rest ? `${minutes}分${rest}秒` : `${minutes}分钟`
}
