/**
 * Finds the ids of a registry that a value names: as a whole text, as a key, or in a media address. The registry is any
 * record with the ids as its keys.
 */
export function references(value: unknown, registry: object, found = new Set<string>()): Set<string> {
  if (typeof value === 'string') {
    if (Object.hasOwn(registry, value)) found.add(value)
    const id = value.includes(PATH) && mediaId(value)
    if (id && Object.hasOwn(registry, id)) found.add(id)
  } else if (Array.isArray(value)) for (const element of value) references(element, registry, found)
  else if (value && typeof value === 'object')
    for (const [key, member] of Object.entries(value)) {
      if (Object.hasOwn(registry, key)) found.add(key)
      references(member, registry, found)
    }
  return found
}

const PATH = '/media/'

function mediaId(address: string): string | undefined {
  const [id] = address.slice(address.indexOf(PATH) + PATH.length).split(/[?#/]/, 1)
  try {
    return decodeURIComponent(id!)
  } catch {
    return undefined
  }
}
