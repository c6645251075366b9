// What is said, one thing below the other.
const rows = scene => {
  const room = open(scene)
  tell(room, room.whole)
}
