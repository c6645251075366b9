// A plain rabbit in all poses of the mascot's picture.

const SIDE = 100

function pose(row: number, frame: number): string {
  const angle = (frame * Math.PI) / 4
  const [dx, dy] = row === 2 ? [Math.sin(angle) * 6, -Math.cos(angle) * 6] : row === 3 ? [(frame - 2) * 4, 0] : [0, 0]
  const isShut = (row === 0 && frame >= 2 && frame <= 4) || (row === 3 && frame >= 4)
  const eye = (x: number) => `<ellipse cx="${x + dx}" cy="${58 + dy}" rx="4" ry="${isShut ? 1 : 6}" fill="#223"/>`
  const ear = (x: number) => `<ellipse cx="${x + dx / 2}" cy="24" rx="8" ry="22" fill="#b9c0c4"/>`
  return `<g transform="translate(${frame * SIDE} ${row * SIDE})">${ear(38)}${ear(62)}<circle cx="50" cy="62" r="30" fill="#cdd3d6"/>${eye(40)}${eye(60)}</g>`
}

export function poses(): string {
  const all = [0, 1, 2, 3].flatMap(row => Array.from({ length: 8 }, (_, frame) => pose(row, frame)))
  const picture = `<svg xmlns="http://www.w3.org/2000/svg" width="${8 * SIDE}" height="${4 * SIDE}">${all.join('')}</svg>`
  return `data:image/svg+xml,${encodeURIComponent(picture)}`
}
