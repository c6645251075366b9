/** Smaller texts can't be read on a phone, in pixels. */
export const smallestText = (width: number): number => Math.ceil(0.035 * width)

/** When a scene is on, and how the presenter stands meanwhile. */
export interface Window {
  id: string
  start: number
  end: number
  presenter: 'full' | 'circle'
}

export const windowsOf = (scenes: Window[] = []): Window[] =>
  scenes.map(({ id, start, end, presenter }) => ({ id, start, end, presenter }))

export const windowAt = (windows: Window[], time: number): Window | undefined =>
  windows.find(({ start, end }) => start <= time && time < end)
