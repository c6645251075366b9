// A picture of the user's own, looked at more and more closely, with what is said about it.
const picture = scene => {
  const room = open(scene)
  const { start, end, round, split, layer, whole } = room
  const film = scene.kind === 'video'
  const [art, words] = split(!film && scene.items.length < 3 ? 0.7 : 0.6)
  if (!film) {
    const { width = 4, height = 3 } = scene.size
    // It fills its place, unless that would cut off what matters, and all of it is nearly as large.
    const sides = [art.w / width, art.h / height]
    const left = Math.min(...sides) / Math.max(...sides)
    const scale = left > 0.5 && left < 0.74 ? Math.min(...sides) : Math.max(...sides)
    const [w, h] = [width * scale, height * scale]
    const frame = ground(layer, art, 'calm')
    frame.style.overflow = 'hidden'
    const image = stage.querySelector(`#${scene.id} img`)
    frame.appendChild(image)
    image.setAttribute('style', area({ x: (art.w - w) / 2, y: (art.h - h) / 2, w, h }))
    come(frame, round ? start : room.told[0] - 0.1, 'right')
    tl.fromTo(image, { scale: 1 }, { scale: 1.14, duration: end - start, ease: 'none' }, start)
    if (!round) go(frame, end - 0.3)
  }
  tell(room, film && round ? { ...whole, y: 0.62 * H, h: 0.22 * H } : words)
}
