import type { Sheet } from './brush.ts'

export interface Skin {
  light: string
  base: string
  shade: string
  deep: string
  blush: string
}

/** Light, main, dark and deepest colour of a garment. */
export type Cloth = [string, string, string, string]

/**
 * What makes one presenter: numbers for the parts that all faces share, and painters for what is theirs alone.
 * In head units: the face is about 200 wide, the eyes lie on y = 0, the chin near y = 150, light falls from the left.
 */
export interface Person {
  skin: Skin
  face: { temple: number; cheek: number; jaw: number; jawY: number; chin: number; length: number }
  blush: number
  eye: {
    x: number
    y: number
    width: number
    up: number
    down: number
    tilt: number
    radius: number
    lash: number
    crease: number
    iris: string
    lashColour?: string
  }
  brow: { x: number; y: number; width: number; thick: number; arch: number; colour: string }
  nose: { width: number; tip: number }
  mouth: { y: number; width: number; upper: number; lower: number; colour: string }
  sleeve: Cloth
  earsCovered: boolean
  /** Lines, stubble or a beard on the face. */
  marks?(face: Sheet): void
  /** The room in the pixels of a portrait 1080 wide; wide pictures see more of it to both sides. */
  paintRoom(room: Pick<Sheet, 'ctx' | 'scale'>): void
  paintBackHair?(s: Sheet): void
  paintFrontHair(s: Sheet): void
  /** Neck and clothes; the face throws its shadow on them. */
  paintBody(s: Sheet, face: Sheet): void
  /** Spectacles. */
  paintOver?(s: Sheet): void
}
