// Runs in an empty page of ours, which holds no code of the artwork: draws what the artwork's frame said it shows.

interface Kernel {
  memory: WebAssembly.Memory
  alloc(size: number): number
  fill(at: number, size: number, value: number): void
  planes(...numbers: number[]): void
  pack(...numbers: number[]): number
}

declare global {
  interface Window {
    easel: {
      /** Keeps pictures for the drawings that name them, each as small as it can be without a loss that shows. */
      keep(images: Record<string, string>): Promise<void>
      /** The planes of a picture, as far as they differ from those of the last one; nothing when all are the same. */
      draw(picture: string): Promise<string>
    }
  }
}

export async function openEasel(kernelFile: string, width: number, height: number): Promise<void> {
  const bytes = Uint8Array.from(atob(kernelFile), letter => letter.charCodeAt(0))
  const { instance } = await WebAssembly.instantiate(bytes, { env: { abort() {} } })
  const { memory, alloc, fill, planes, pack } = instance.exports as unknown as Kernel
  const canvasOf = (width: number, height: number) => {
    const canvas = Object.assign(document.createElement('canvas'), { width, height })
    return { canvas, context: canvas.getContext('2d', { willReadFrequently: true })! }
  }
  const { canvas, context } = canvasOf(width, height)
  const pitch = (width + 31) & ~31
  const size = pitch * height
  const pixels = alloc(4 * width * height)
  const packed = alloc(4.2 * size)
  let [now, last] = [alloc(2.75 * size), alloc(2.75 * size)]
  for (const at of [now, last]) fill(at, 2.75 * size, 0)
  let shown = ''

  const load = async (source: string) => {
    const image = new Image()
    const loaded = new Promise<boolean>(resolve => {
      image.onload = () => resolve(true)
      image.onerror = () => resolve(false)
    })
    image.src = source
    if (!(await loaded)) throw new Error('the artwork can not be written as a picture')
    return image
  }
  const images = new Map<string, string>()
  async function keep(pictures: Record<string, string>): Promise<void> {
    for (const [name, source] of Object.entries(pictures)) {
      const image = await load(source)
      const { canvas, context } = canvasOf(image.naturalWidth, image.naturalHeight)
      context.drawImage(image, 0, 0)
      const { data } = context.getImageData(0, 0, canvas.width, canvas.height)
      const isOpaque = data.every((value, i) => i % 4 !== 3 || value === 255)
      images.set(name, isOpaque ? canvas.toDataURL('image/jpeg', 0.93) : source)
    }
  }
  /** All that leaves the page does so as text, which is dear: deflated, it is an eighth as long. */
  async function textOf(bytes: Uint8Array): Promise<string> {
    const { readable, writable } = new CompressionStream('deflate-raw')
    const writer = writable.getWriter()
    writer.write(bytes.slice()) // no stream takes memory that is shared
    writer.close()
    const deflated = new Uint8Array(await new Response(readable).arrayBuffer())
    let text = ''
    for (let from = 0; from < deflated.length; from += 0x6000)
      text += btoa(String.fromCharCode(...deflated.subarray(from, from + 0x6000)))
    return text
  }
  async function drawNext(picture: string): Promise<string> {
    if (picture === shown) return ''
    const whole = picture.replace(/"asset:([^"]*)"/g, (_, name) => `"${images.get(name)}"`)
    const image = await load(`data:image/svg+xml;charset=utf-8,${encodeURIComponent(whole)}`)
    context.clearRect(0, 0, width, height)
    context.drawImage(image, 0, 0)
    const frame = new VideoFrame(canvas, { timestamp: 0, alpha: 'keep' })
    await frame.copyTo(new Uint8Array(memory.buffer, pixels, 4 * width * height))
    frame.close()
    const at = [0, 1.5, 1, 1.25, 2.5].map(part => now + size * part) // luma, alpha, blue, red, alpha at half the size
    planes(pixels, width, height, pitch, ...at)
    const changes = new Uint8Array(memory.buffer, packed, pack(now, last, 2.75 * size, packed))
    ;[now, last, shown] = [last, now, picture]
    return textOf(changes)
  }
  let drawn = Promise.resolve('')
  const draw = (picture: string): Promise<string> => {
    drawn = drawn.then(() => drawNext(picture)) // each tells what differs from the one before
    return drawn
  }
  window.easel = { keep, draw }
}
