// What others ask of this folder. A start is spared the program behind it, which is most of the back end.

/** A function that is read when it is first called. */
const onCall =
  <A extends unknown[], R>(read: () => Promise<(...args: A) => Promise<R>>) =>
  async (...args: A): Promise<R> =>
    (await read())(...args)

const composing = () => import('./compose.ts')
const plans = () => import('./planning/plan-operations.ts')
const previews = () => import('./previews/previews.ts')

export const compose = onCall(async () => (await composing()).compose)
export const preparePackaging = onCall(async () => (await composing()).preparePackaging)
export const composeVideo = onCall(async () => (await plans()).composeVideo)
export const renderDerived = onCall(async () => (await plans()).renderDerived)
export const retryPlanning = onCall(async () => (await plans()).retryPlanning)
export const recompose = onCall(async () => (await plans()).recompose)
export const editPackaging = onCall(async () => (await plans()).editPackaging)
export const editablePreview = onCall(async () => (await plans()).editablePreview)
export const finalizePackaging = onCall(async () => (await plans()).finalizePackaging)
export const previewStyle = onCall(async () => (await previews()).previewStyle)
export const previewOption = onCall(async () => (await previews()).previewOption)
