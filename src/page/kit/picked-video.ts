/** Lets the user pick files; none when the choice was cancelled. */
export function pickFiles(accept: string): Promise<File[]> {
  const input = Object.assign(document.createElement('input'), { type: 'file', accept, multiple: true, hidden: true })
  document.body.append(input)
  return new Promise<File[]>(resolve => {
    input.onchange = () => resolve([...(input.files ?? [])])
    input.oncancel = () => resolve([])
    input.click()
  }).finally(() => input.remove())
}

/** What the browser itself can tell of a picked video. Its address holds until the page ends. */
export async function readVideo(file: File) {
  const url = URL.createObjectURL(file)
  const video = Object.assign(document.createElement('video'), { muted: true, preload: 'auto' })
  try {
    await new Promise((resolve, reject) => {
      video.onloadeddata = resolve
      video.onerror = () => reject(new Error('视频格式暂不支持'))
      setTimeout(() => reject(new Error('读取视频超时')), 10_000)
      video.src = url
    })
  } catch (error) {
    URL.revokeObjectURL(url)
    throw error
  }
  const { videoWidth: width, videoHeight: height, duration } = video
  const canvas = Object.assign(document.createElement('canvas'), {
    width: 180,
    height: Math.round((180 * height) / width),
  })
  canvas.getContext('2d')!.drawImage(video, 0, 0, canvas.width, canvas.height)
  const poster = canvas.toDataURL('image/jpeg', 0.8)
  return { url, poster, width, height, duration, metadata: { video: true, width, height, duration } }
}
