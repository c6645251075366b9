import { RATE } from '../../content/presenters/voice/wav.ts'

const LOWEST = 70 // Hz
const HIGHEST = 400

/** The usual pitch of a voice in Hz: the middle one of its clearly voiced moments. */
export function pitchOf(pcm: Int16Array): number {
  const size = Math.round(RATE * 0.04)
  const [shortest, longest] = [Math.floor(RATE / HIGHEST), Math.ceil(RATE / LOWEST)]
  const found: number[] = []
  for (let start = 0; start + size + longest < pcm.length; start += size * 2) {
    let best = 0
    let period = 0
    for (let lag = shortest; lag <= longest; lag += 2) {
      const likeness = correlation(pcm, start, size, lag)
      // Twice a period fits nearly as well, so the shorter one has the advantage.
      if (likeness > best + 0.03) [best, period] = [likeness, lag]
    }
    if (best > 0.8) found.push(RATE / period)
  }
  return found.sort((a, b) => a - b)[found.length >> 1] ?? 180
}

function correlation(pcm: Int16Array, start: number, size: number, lag: number): number {
  let [both, one, other] = [0, 1e4, 1e4]
  for (let i = start; i < start + size; i += 2) {
    const [a, b] = [pcm[i]!, pcm[i + lag]!]
    both += a * b
    one += a * a
    other += b * b
  }
  return both / Math.sqrt(one * other)
}
