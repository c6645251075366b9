import { faceFinder, type Picture } from '../../../../shared/face/face-finder.ts'

// Looks for faces beside the page, so that nothing stands still meanwhile. No picture leaves this machine.

async function load() {
  const model = await fetch('face/detector.tflite')
  if (!model.ok) throw new Error(`${model.status}`)
  return faceFinder(new Uint8Array(await model.arrayBuffer()))
}

const finder = load()
finder.catch(() => {}) // told to whoever asks

/** Every question brings the port for its answer: how sure it is that a picture shows a face, and at first nothing. */
addEventListener('message', async ({ data: picture, ports: [port] }: MessageEvent<Picture | undefined>) => {
  try {
    const find = await finder
    port!.postMessage({ score: picture ? (await find(picture)).score : 0 })
  } catch {
    port!.postMessage({})
  }
})
