import type { RenderPage } from '../render-host.ts'
import type { Play } from './page/stage.ts'
import type { Projector } from './projector.ts'
import type { Studio } from './studio.ts'

/** The frames of a video in their order, and how they come, in FFmpeg's words. */
export interface Reel {
  frames: AsyncIterable<Uint8Array>
  format: string[]
}

/** A way to make the frames of a document that stands open in one or more pages. */
export type Way = (
  play: Play,
  pages: RenderPage[],
  projector: Projector,
  openStudio: () => Promise<Studio>,
) => Promise<Reel>

/** The document can't be put together from layers: every frame has to be drawn whole. */
export class Unreadable extends Error {}
