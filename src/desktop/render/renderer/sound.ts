import type { Sound } from './page/stage.ts'

const RATE = 48_000

/** FFmpeg's arguments for one track in which every sound begins at its sample. */
export function mix(sounds: Sound[], seconds: number, file: (name: string) => string, output: string): string[] {
  const chains = sounds.map(({ start, duration, from, volume, fadeIn, fadeOut }, i) =>
    [
      `[${i}:a]aresample=${RATE}`,
      'aformat=channel_layouts=stereo:sample_fmts=fltp',
      `atrim=start=${from}:duration=${duration}`,
      'asetpts=PTS-STARTPTS',
      `volume=${volume}`,
      ...(fadeIn ? [`afade=t=in:d=${fadeIn}`] : []),
      ...(fadeOut ? [`afade=t=out:st=${Math.max(0, duration - fadeOut)}:d=${fadeOut}`] : []),
      `adelay=${Math.round(start * RATE)}S:all=1[s${i}]`,
    ].join(','),
  )
  const mixed = `${sounds.map((_, i) => `[s${i}]`).join('')}amix=inputs=${sounds.length}:duration=longest:normalize=0,apad`
  const source = sounds.length ? [...chains, mixed].join(';') : `anullsrc=r=${RATE}:cl=stereo`
  const inputs = sounds.flatMap(sound => ['-i', file(sound.file)])
  const graph = ['-filter_complex', `${source},atrim=duration=${seconds}[track]`, '-map', '[track]']
  return ['-v', 'error', '-y', ...inputs, ...graph, '-c:a', 'aac', '-b:a', '192k', '-f', 'mp4', output]
}
