import { renderSingleDemo } from '../../src/earlier/demo/single-demo-renderer.ts'

/** Makes a demonstration and answers its file as a data address. */
async function demo(wanted: Parameters<typeof renderSingleDemo>[0]) {
  const progress: number[] = []
  const { blob, extension } = await renderSingleDemo({ ...wanted, onProgress: percent => progress.push(percent) })
  const reader = new FileReader()
  reader.readAsDataURL(blob)
  await new Promise(resolve => (reader.onload = resolve))
  return { file: String(reader.result), extension, progress: [progress[0], Math.round(progress.at(-1)!)] }
}

declare global {
  var makeDemo: typeof demo
}

globalThis.makeDemo = demo
