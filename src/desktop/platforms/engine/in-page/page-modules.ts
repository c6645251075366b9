// The modules of a page's own bundle. Names there change with every build, so they are known by words in their source.

// biome-ignore lint/suspicious/noExplicitAny: whatever the page made
export type PageObject = any
type Load = ((id: string) => PageObject) & { m: Record<string, unknown> }

/** The loader behind a page's list of chunks: whoever adds a chunk is given it. */
export function loaderOf(chunks: unknown[]): Load {
  let loader: Load | undefined
  const start = (load: Load) => {
    loader = load
  }
  chunks.push([[`kesto_api_${crypto.randomUUID()}`], {}, start])
  return loader!
}

/** The one module whose source holds all these words. */
export function moduleWith(load: Load, words: string[], changed: string): PageObject {
  const [id, ...others] = Object.keys(load.m).filter(key => {
    const source = String(load.m[key])
    return words.every(word => source.includes(word))
  })
  if (!id || others.length) throw new Error(changed)
  return load(id)
}
