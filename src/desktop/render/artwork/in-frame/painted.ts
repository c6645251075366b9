/** Does an element fill its place with something? Mere lines don't. Sent to the frame as text, like its neighbours. */
export function isPainted(element: Element): boolean {
  const { backgroundColor, backgroundImage, fill } = getComputedStyle(element)
  if (element.matches('rect,circle,ellipse,path,polygon,polyline')) return fill !== 'none'
  return element.matches('img,image') || backgroundImage !== 'none' || !/^rgba.*, 0\)$/.test(backgroundColor)
}
