// Drawn stand-ins for a talk and for materials, as addresses that a picture element takes.

const address = (width: number, height: number, shapes: string) =>
  `data:image/svg+xml;charset=utf-8,${encodeURIComponent(
    `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}" viewBox="0 0 ${width} ${height}">${shapes}</svg>`,
  )}`

/** A person in the middle of a bright or a dark room, framed as presenters frame themselves. */
export function presenter(width: number, height: number, bright: boolean): string {
  const [wall, floor, coat, hair] = bright
    ? ['#f3efe6', '#d8cdbb', '#86a58b', '#4b372c']
    : ['#2c4a55', '#1c3038', '#34558b', '#221c1a']
  const size = Math.min(width * 1.1, height * 0.62)
  const person = `<g transform="translate(${width / 2} ${height - size * 1.05}) scale(${size / 100})">
    <path d="M-46 110C-46 62-38 52-14 47H14C38 52 46 62 46 110Z" fill="${coat}"/><path d="M-9 46H9L5 110H-5Z" fill="#f7f3ea"/>
    <path d="M-8 30H8V50Q0 57-8 50Z" fill="#dfae8f"/><path d="M-21 14C-21-12 21-12 21 14V36H-21Z" fill="${hair}"/>
    <ellipse cx="0" cy="18" rx="15" ry="19" fill="#f0c4a6"/><path d="M-16 14C-14-4 14-4 16 14C8 6-4 4-16 14Z" fill="${hair}"/>
    <circle cx="-6" cy="17" r="1.7" fill="#2a211d"/><circle cx="6" cy="17" r="1.7" fill="#2a211d"/><path d="M-5 27Q0 31 5 27" stroke="#b4554f" stroke-width="1.6" fill="none"/></g>`
  return address(
    width,
    height,
    `<defs><linearGradient id="g" x2="0" y2="1"><stop stop-color="${wall}"/><stop offset="1" stop-color="${floor}"/></linearGradient></defs>
    <rect width="100%" height="100%" fill="url(#g)"/><rect x="${width * 0.72}" y="${height * 0.42}" width="${width * 0.3}" height="${height * 0.012}" fill="#a9835c"/>${person}`,
  )
}

/** Materials of the shapes that users bring: a product on white, a screen, a tall photo. */
export const MATERIALS = {
  product: address(
    1200,
    1200,
    `<rect width="1200" height="1200" fill="#fff"/><rect x="330" y="300" width="440" height="560" rx="60" fill="#3f6b5c"/><path d="M770 420h90a90 90 0 0 1 90 90v90a90 90 0 0 1-90 90h-90" fill="none" stroke="#3f6b5c" stroke-width="52"/><rect x="330" y="440" width="440" height="150" fill="#e9d8a6"/>`,
  ),
  screen: address(
    1600,
    900,
    `<rect width="1600" height="900" fill="#f2f4f7"/><rect width="300" height="900" fill="#1f2a37"/><g fill="#fff"><rect x="350" y="60" width="560" height="340" rx="18"/><rect x="960" y="60" width="580" height="340" rx="18"/><rect x="350" y="450" width="1190" height="390" rx="18"/></g><path d="M400 760l180-120 170 60 200-170 190 90 300-190" fill="none" stroke="#3b82f6" stroke-width="14"/><rect x="400" y="110" width="220" height="34" fill="#9aa5b1"/><rect x="1010" y="110" width="180" height="34" fill="#9aa5b1"/>`,
  ),
  photo: address(
    900,
    1400,
    `<defs><linearGradient id="s" x2="0" y2="1"><stop stop-color="#f6b26b"/><stop offset="1" stop-color="#7a4b6d"/></linearGradient></defs><rect width="900" height="1400" fill="url(#s)"/><circle cx="620" cy="420" r="130" fill="#ffe9b8"/><path d="M0 1000l300-340 220 250 160-160 220 250v400H0Z" fill="#2f3b52"/>`,
  ),
}
