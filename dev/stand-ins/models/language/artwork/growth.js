// Stairs that grow from the edge, each longer than the one before.
const growth = scene => {
  const room = open(scene)
  tell(room, room.whole, { long: i => 0.6 + (0.4 * (i + 1)) / room.items.length })
}
